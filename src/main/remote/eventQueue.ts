/** More than this reaches a phone sooner in one answer, when it asks for what it has missed. */
const MAX_WAITING = 20

interface EventQueue<Event> {
  readonly add: (event: Event) => void
  readonly clear: () => void
}

/**
 * Hands events over one at a time, so that the answers to a phone never stand behind many of them. When too many wait,
 * all but the newest are left out. `send` must not fail.
 */
export function createEventQueue<Event>(
  send: (event: Event) => Promise<unknown>,
  leaveOut: (event: Event) => void,
): EventQueue<Event> {
  const waiting: Event[] = []
  let sending = false

  const sendNext = (): void => {
    const next = waiting.shift()
    sending = next !== undefined
    if (next !== undefined) send(next).then(sendNext, sendNext)
  }
  return {
    add: (event) => {
      waiting.push(event)
      if (waiting.length > MAX_WAITING) waiting.splice(0, MAX_WAITING).forEach(leaveOut)
      if (!sending) sendNext()
    },
    clear: () => void (waiting.length = 0),
  }
}
