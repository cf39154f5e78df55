export interface ReadRequest {
  /** Nobody has asked for it: it shows no progress and tells of no failure. */
  readonly silent?: boolean
  /** Search the project folder for repositories first. */
  readonly rescan?: boolean
}

/**
 * Never lets two reads overlap. However many are asked for during one, a single silent read follows it, and searches
 * if one of them wanted that. The promise ends when what was asked for has been read.
 */
export function oneReadAtATime(
  read: (request: ReadRequest) => Promise<void>,
): (request?: ReadRequest) => Promise<void> {
  let reading: Promise<void> | null = null
  let next: ReadRequest | null = null

  const readOn = async (first: ReadRequest): Promise<void> => {
    let request: ReadRequest | null = first
    while (request) {
      await read(request)
      request = next
      next = null
    }
    reading = null
  }
  return (request = {}) => {
    if (reading) next = { silent: true, rescan: (request.rescan || next?.rescan) ?? false }
    else reading = readOn(request)
    return reading
  }
}
