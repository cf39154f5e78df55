/** What may wait. An honest relay comes nowhere near. */
const MAX_FRAMES = 1000
const MAX_CHARS = 4 * 2 ** 20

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
    if (!this.busy) this.next()
    return true
  }

  private next(): void {
    const arrival = this.waiting.shift()
    this.busy = arrival !== undefined
    if (!arrival) return
    this.size -= arrival.size
    // The window has its turn between any two frames.
    const goOn = (): void => void setImmediate(() => this.next())
    this.handle(arrival.frame).then(goOn, (error: unknown) => {
      this.failed(error)
      goOn()
    })
  }
}
