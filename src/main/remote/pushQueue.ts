/** The relay passes on no more than so many pushes. */
const INTERVAL_MS = 5200

/**
 * When the last push left, on the clock that nobody can set. Connections come and go; the pace is kept over all of them
 * and all phones.
 */
export interface PushPace {
  lastSent: number
}

interface PushQueue {
  /** A newer hint takes the place in line that the phone has already. */
  readonly enqueue: (phoneId: string, hint: string) => void
  readonly remove: (phoneId: string) => void
  readonly stop: () => void
}

export function createPushQueue(
  send: (phoneId: string, hint: string) => Promise<unknown>,
  isAllowed: (phoneId: string) => boolean,
  pace: PushPace,
): PushQueue {
  const pending = new Map<string, string>()
  let timer: NodeJS.Timeout | undefined
  let stopped = false

  const schedule = (): void => {
    if (timer || stopped || pending.size === 0) return
    timer = setTimeout(sendNext, Math.max(0, pace.lastSent + INTERVAL_MS - performance.now()))
  }
  const sendNext = (): void => {
    timer = undefined
    const [next] = pending
    if (!next) return
    const [phoneId, hint] = next
    pending.delete(phoneId)
    if (isAllowed(phoneId)) {
      pace.lastSent = performance.now()
      // The phone sees it when it is opened the next time.
      send(phoneId, hint).catch(() => undefined)
    }
    schedule()
  }
  return {
    enqueue: (phoneId, hint) => {
      if (stopped) return
      pending.set(phoneId, hint)
      schedule()
    },
    remove: (phoneId) => void pending.delete(phoneId),
    stop: () => {
      stopped = true
      clearTimeout(timer)
      pending.clear()
    },
  }
}
