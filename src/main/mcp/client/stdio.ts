/*
 * Runs an MCP server as a child process and exchanges lines of JSON with it. A request leaves a
 * waiter under its id, writes its line and waits; output is cut into lines, and an answer settles
 * the waiter with the same id. Closing, the end of the process and an oversized line all lead to
 * `#shut`, which fails the requests still waiting.
 */
import { isRecord, parseJson, type JsonRecord } from '../../../shared/json.ts'
import { within } from '../../../shared/within.ts'
import { agentEnv } from '../../base/env.ts'
import { startProcess, type RunningProcess } from '../../base/processes.ts'
import type { ResolvedMcpServer } from '../inject.ts'
import { isAnswer, MAX_ANSWER_BYTES, McpConnection, type McpLimits, resultOf } from './connection.ts'

interface Waiter {
  readonly resolve: (answer: JsonRecord) => void
  readonly reject: (error: Error) => void
}

const GRACE_MS = 250
/** Whoever closes the run may remove its files afterwards: by then a browser that the server had opened is gone, too. */
const CLOSE_LIMIT_MS = 3000
/**
 * Lines are cut as bytes, before decoding. In UTF-8 the byte 10 never occurs inside a longer
 * character, so no character is torn apart.
 */
const LINE_FEED = 10

/** A server that we start: each message is one line of JSON. */
export class StdioMcpConnection extends McpConnection {
  readonly #process: RunningProcess
  /**
   * Each request removes its own entry when it settles, whatever the outcome.
   */
  readonly #waiting = new Map<number, Waiter>()
  #nextId = 1
  /** Of a line without its end. */
  #pieces: Buffer[] = []
  /**
   * Total length of `#pieces`, kept so that the limit can be checked without adding them up for
   * each chunk.
   */
  #size = 0
  #isClosed = false
  /**
   * Set by the first stop. Later calls of `close` wait for that same promise.
   */
  #end: Promise<void> | undefined

  constructor(server: ResolvedMcpServer, cwd?: string, limits: McpLimits = {}) {
    super(server.name, 'MCP server', limits)
    const { command, args = [], env } = server
    if (!command) throw new Error(`MCP stdio server "${server.name}" is missing a command.`)
    this.#process = startProcess(command, args, {
      ...(cwd === undefined ? {} : { cwd }),
      env: { ...agentEnv(), ...env },
      openInput: true,
      onStdout: (chunk) => {
        this.#read(chunk)
        this.#letOthersRun()
      },
      graceMs: GRACE_MS,
      trailingOutputMs: GRACE_MS,
      endDescendants: true,
    })
    this.#process.end
      .then(({ failure }) => {
        // Completes a last line that the server printed without a line end, so its answer still
        // counts before the waiting requests are failed.
        this.#read(Buffer.of(LINE_FEED))
        this.#shut(failure ? `failed: ${failure.message}` : 'exited.')
      })
      .catch((error: unknown) => console.error('Could not note the end of an MCP server', error))
  }

  close(): Promise<void> {
    // Goes first so that waiting requests fail at once with "closed." rather than later with the
    // exit of the process.
    this.#shut('closed.')
    this.#end ??= this.#stop()
    return this.#end
  }

  protected async request(
    method: string,
    params: JsonRecord,
    limitMs: number,
    signal: AbortSignal | undefined,
  ): Promise<unknown> {
    if (this.#isClosed) throw new Error(`${this.label} is closed.`)
    // A signal that has already fired sends no further event, so the listener below would miss it.
    if (signal?.aborted) throw new Error('MCP request aborted.')
    const id = this.#nextId++
    let end: (message: string) => void
    // The executor runs at once, so `end` is set and the waiter is registered before anything is
    // written.
    const answer = new Promise<JsonRecord>((resolve, reject) => {
      end = (message) => reject(new Error(message))
      this.#waiting.set(id, { resolve, reject })
    })
    const abort = (): void => end('MCP request aborted.')
    const timer = setTimeout(() => end(`${this.label} timed out on ${method}.`), limitMs)
    signal?.addEventListener('abort', abort, { once: true })
    // A write error is held back for 500 ms (2 × 250), so that the end of the process can reject
    // first with its own reason. Once the promise is settled, the late call changes nothing.
    this.#write({ id, method, params }, (error) => {
      // Most often the server has ended, which says more.
      setTimeout(() => end(error.message), 2 * GRACE_MS).unref()
    })
    try {
      return resultOf(await answer)
    } finally {
      // An answer that comes after this finds no waiter and is dropped in `#take`.
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      this.#waiting.delete(id)
    }
  }

  protected async notify(method: string): Promise<void> {
    if (!this.#isClosed) this.#write({ method })
  }

  #write(message: JsonRecord, onError?: (error: Error) => void): void {
    // `JSON.stringify` escapes line breaks inside strings, so the only real one is the end of the
    // message.
    this.#process.input?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`, (error) => {
      if (error) onError?.(error)
    })
  }

  /** A server may print without end, and would be read for half a second at a time. */
  #letOthersRun(): void {
    this.#process.holdOutput(true)
    setImmediate(() => this.#process.holdOutput(false))
  }

  #read(chunk: Buffer): void {
    if (this.#isClosed) return
    let rest = chunk
    // With `{"id"` kept from before, the chunk `:1}\n{` yields the line `{"id":1}` and leaves `{`
    // as the new remainder, of size 1.
    for (let end = rest.indexOf(LINE_FEED); end !== -1; end = rest.indexOf(LINE_FEED)) {
      const line = Buffer.concat([...this.#pieces, rest.subarray(0, end)])
      this.#pieces = []
      this.#size = 0
      rest = rest.subarray(end + 1)
      this.#take(line.toString())
    }
    this.#pieces.push(rest)
    this.#size += rest.length
    if (this.#size <= MAX_ANSWER_BYTES) return
    this.#shut('response exceeded size limit.')
    // Nobody waits for this stop here; a later `close` does.
    this.#end ??= this.#stop()
  }

  #take(line: string): void {
    const message = parseJson(line)
    if (!isRecord(message)) return
    const { id } = message
    if (typeof id === 'number' && isAnswer(message, id)) this.#waiting.get(id)?.resolve(message)
  }

  /** From now on every request fails, those that wait with this reason. */
  #shut(reason: string): void {
    // The first reason stands: a process that ends after `close` does not change it.
    if (this.#isClosed) return
    this.#isClosed = true
    this.#pieces = []
    for (const { reject } of this.#waiting.values()) reject(new Error(`${this.label} ${reason}`))
  }

  async #stop(): Promise<void> {
    this.#process.input?.end()
    this.#process.stop()
    await within(CLOSE_LIMIT_MS, this.#process.end)
  }
}
