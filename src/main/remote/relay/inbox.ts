import { setImmediate as nextTurn } from 'node:timers/promises'
import { LIMITS } from './protocol.ts'

// What may wait: after a pause of this computer, all that its phones may have sent meanwhile comes at once.
const MAX_FRAMES = LIMITS.phones * LIMITS.messagesPerMinute
/** Two large transfers. On the wire their bytes take nearly twice as many characters. */
const MAX_CHARS = 2 * LIMITS.concurrentTransfers * LIMITS.transferBytes

/** For so long frames are handled one after the other before all else has its turn. */
const TURN_MS = 8

interface Arrival<Frame> {
  readonly frame: Frame
  readonly size: number
}

/** Has frames handled one at a time and in order, however long each takes. */
export class Inbox<Frame> {
  private readonly handle: (frame: Frame) => Promise<void>
  private readonly failed: (error: unknown) => void
  private waiting: Arrival<Frame>[] = []
  private size = 0
  private busy = false

  constructor(handle: (frame: Frame) => Promise<void>, failed: (error: unknown) => void) {
    this.handle = handle
    this.failed = failed
  }

  /** False when more waits than may. All of it is dropped then. */
  add(frame: Frame, size: number): boolean {
    this.waiting.push({ frame, size })
    this.size += size
    if (this.waiting.length > MAX_FRAMES || this.size > MAX_CHARS) {
      this.waiting = []
      this.size = 0
      return false
    }
    if (!this.busy) this.work().catch(this.failed)
    return true
  }

  private async work(): Promise<void> {
    this.busy = true
    let turnEnds = performance.now() + TURN_MS
    for (let arrival = this.waiting.shift(); arrival; arrival = this.waiting.shift()) {
      this.size -= arrival.size
      await this.handle(arrival.frame).catch(this.failed)
      if (performance.now() < turnEnds) continue
      await nextTurn()
      turnEnds = performance.now() + TURN_MS
    }
    this.busy = false
  }
}
