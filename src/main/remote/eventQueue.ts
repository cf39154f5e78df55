/** More than this reaches a phone sooner in one answer, when it asks for what it has missed. */
const MAX_WAITING = 20

interface EventQueue<Event> {
  readonly add: (event: Event) => void
  readonly clear: () => void
}

/**
 * Hands events over one at a time, so that the answers to a phone never stand behind many of them. When too many wait, or
 * any have had to wait for room on the line, all but the newest are left out. `send` must not fail.
 */
export function createEventQueue<Event>(
  waitForRoom: () => Promise<boolean>,
  send: (event: Event) => Promise<unknown>,
  leaveOut: (event: Event) => void,
): EventQueue<Event> {
  const waiting: Event[] = []
  let sending = false

  const leaveOutOld = (): void => waiting.splice(0, waiting.length - 1).forEach(leaveOut)
  const work = async (): Promise<void> => {
    sending = true
    try {
      while (waiting.length > 0) {
        if (await waitForRoom()) leaveOutOld()
        const next = waiting.shift()
        if (next !== undefined) await send(next)
      }
    } finally {
      sending = false
    }
  }
  return {
    add: (event) => {
      waiting.push(event)
      if (waiting.length > MAX_WAITING) leaveOutOld()
      if (!sending) work().catch((error: unknown) => console.error('A phone could not be told of an event', error))
    },
    clear: () => void (waiting.length = 0),
  }
}
