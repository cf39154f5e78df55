/** The relay passes on no more than so many pushes. */
const INTERVAL_MS = 5200

/** What connections to the relay hand on to the next one. */
export interface Pushes {
  /** When the last one left, on the clock that nobody can set: the pace is kept over all connections and phones. */
  lastSent: number
  /** The newest hint for each phone, the longest in line first. */
  readonly waiting: Map<string, string>
}

interface PushLine {
  readonly isConnected: () => boolean
  /** Wakes the phone. The relay and the phone's maker see nothing but the hint. */
  readonly push: (phoneId: string, hint: string) => Promise<unknown>
}

interface PushQueue {
  /** A newer hint takes the place in line that the phone has already. */
  readonly enqueue: (phoneId: string, hint: string) => void
  /** Called when the line is there again. */
  readonly resume: () => void
  readonly stop: () => void
}

export function createPushQueue(
  { isConnected, push }: PushLine,
  isAllowed: (phoneId: string) => boolean,
  pushes: Pushes,
): PushQueue {
  const { waiting } = pushes
  let timer: NodeJS.Timeout | undefined
  let stopped = false

  const schedule = (): void => {
    if (timer || stopped || waiting.size === 0) return
    timer = setTimeout(sendNext, Math.max(0, pushes.lastSent + INTERVAL_MS - performance.now()))
  }
  const sendNext = (): void => {
    timer = undefined
    const [next] = waiting
    if (!next || !isConnected()) return
    const [phoneId, hint] = next
    waiting.delete(phoneId)
    if (isAllowed(phoneId)) {
      pushes.lastSent = performance.now()
      push(phoneId, hint).catch(() => {
        // Lost with the line. What the relay refuses the phone sees when it is opened the next time.
        if (!isConnected() && !waiting.has(phoneId)) waiting.set(phoneId, hint)
      })
    }
    schedule()
  }
  return {
    enqueue: (phoneId, hint) => {
      waiting.set(phoneId, hint)
      schedule()
    },
    resume: schedule,
    stop: () => {
      stopped = true
      clearTimeout(timer)
    },
  }
}
