/*
 * Sends commands to the browser and matches each answer to the promise that waits for it, while
 * events go straight to the listener given at construction. A command gets a rising id and an
 * entry in a shared map; the answer with that id settles the promise and removes the entry. When
 * the input closes, whatever still waits is rejected, and later commands fail at once.
 */
import type { Readable, Writable } from 'node:stream'

export interface BrowserEvent {
  readonly method: string
  readonly params: unknown
  /** The page or worker that the event comes from; absent for the browser itself. */
  readonly sessionId?: string
}

interface Answer {
  readonly id?: number
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

interface Waiting {
  readonly method: string
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
}

/** The browser's debugging protocol over two pipes. A message is JSON and ends in a NUL byte. */
export class BrowserPipe {
  readonly #output: Writable
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0
  #closed = false

  constructor(output: Writable, input: Readable, onEvent: (event: BrowserEvent) => void) {
    this.#output = output
    let rest: Buffer[] = []
    input.on('data', (chunk: Buffer) => {
      let from = 0
      // One chunk may hold several messages or only part of one. If {"a" arrives first and :1}, a
      // NUL and { come next, the first chunk waits in rest, the second completes {"a":1} and
      // leaves { for later. Joining the bytes before decoding keeps a character whole that two
      // chunks split.
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
        const message = Buffer.concat([...rest, chunk.subarray(from, end)]).toString('utf8')
        rest = []
        from = end + 1
        this.#receive(JSON.parse(message) as Answer & BrowserEvent, onEvent)
      }
      if (from < chunk.length) rest.push(chunk.subarray(from))
    })
    // The browser's end is learnt from its process.
    input.on('error', () => undefined)
    output.on('error', () => undefined)
    input.on('close', () => this.#close())
  }

  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (this.#closed) return Promise.reject(new Error(`${method}: the browser has ended`))
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      this.#waiting.set(id, { method, resolve: resolve as (result: unknown) => void, reject })
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  #receive(message: Answer & BrowserEvent, onEvent: (event: BrowserEvent) => void): void {
    if (message.id === undefined) {
      onEvent(message)
      return
    }
    // An answer whose id is not in the map is dropped silently.
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`))
    else waiting?.resolve(message.result)
  }

  #close(): void {
    this.#closed = true
    for (const { method, reject } of this.#waiting.values()) reject(new Error(`${method}: the browser has ended`))
    this.#waiting.clear()
  }
}
