/*
 * Talks JSON-RPC to an MCP server by HTTP POST. Requests and notifications both go through
 * `#post`, which adds the headers, applies the time limit, turns a bad status into an error and
 * hands the response to a reader. The session id is the state that messages share: a successful
 * response may set it, later messages send it back, and `close` gives it up.
 */
import { isRecord, parseJson, type JsonRecord } from '../../../shared/json.ts'
import { abortableFetch } from '../../base/abortableFetch.ts'
import { readBody } from '../../base/readBody.ts'
import { SseDecoder } from '../../base/sse.ts'
import { withTimeLimit } from '../../base/timeLimit.ts'
import type { ResolvedMcpServer } from '../inject.ts'
import { isAnswer, MAX_ANSWER_BYTES, McpConnection, type McpLimits, resultOf } from './connection.ts'

const CLOSE_LIMIT_MS = 2000

/** A server that refuses with an HTTP status. */
export class McpStatusError extends Error {
  /**
   * Kept as a number so that a caller can tell a refusal such as 401 from other failures without
   * parsing the message.
   */
  readonly status: number

  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** A server behind an address: each message is a request of its own. Redirects fail, for they would pass on credentials. */
export class HttpMcpConnection extends McpConnection {
  readonly #url: string
  readonly #headers: Readonly<Record<string, string>>
  readonly #fetch: typeof fetch
  /**
   * Null until a successful response carries an id. While it is null, `close` has nothing to end
   * and sends nothing.
   */
  #sessionId: string | null = null
  #nextId = 1

  constructor({ name, url, headers }: ResolvedMcpServer, limits: McpLimits = {}, fetcher = abortableFetch) {
    super(name, 'MCP HTTP server', limits)
    if (!url) throw new Error(`MCP HTTP server "${name}" is missing a URL.`)
    this.#url = url
    this.#headers = headers
    this.#fetch = fetcher
  }

  /** Ends the session, where the server has given one. Never rejects. */
  async close(): Promise<void> {
    if (this.#sessionId === null) return
    // Built before the field is cleared, since `#headersWith` reads the id from it. Clearing it
    // before the wait lets a second `close` return at once.
    const headers = this.#headersWith({})
    this.#sessionId = null
    // A limit of its own, because the caller's may already have run out when the connection is
    // closed.
    const signal = AbortSignal.timeout(CLOSE_LIMIT_MS)
    await this.#fetch(this.#url, { method: 'DELETE', redirect: 'error', headers, signal })
      .then(({ body }) => body?.cancel())
      .catch(() => undefined)
  }

  protected request(
    method: string,
    params: JsonRecord,
    limitMs: number,
    signal: AbortSignal | undefined,
  ): Promise<unknown> {
    const id = this.#nextId++
    return this.#post({ id, method, params }, limitMs, signal, async (response) => {
      // A stream yields only an answer with this id, but a plain body comes back as parsed, so the
      // check below is what catches a wrong id there.
      const answer = await readHttpRpcBody(response, id)
      if (!isRecord(answer) || !isAnswer(answer, id)) {
        throw new Error(`${this.label} returned invalid JSON-RPC response.`)
      }
      return resultOf(answer)
    })
  }

  protected notify(method: string, limitMs: number, signal: AbortSignal | undefined): Promise<void> {
    // A notification has no id and expects no answer. The body is cancelled unread, while a bad
    // status still fails in `#post`.
    return this.#post({ method }, limitMs, signal, async ({ body }) => body?.cancel())
  }

  /** The time limit holds for reading the answer, too. */
  #post<T>(
    message: JsonRecord,
    limitMs: number,
    callersSignal: AbortSignal | undefined,
    read: (response: Response) => Promise<T>,
  ): Promise<T> {
    const post = async (signal: AbortSignal): Promise<T> => {
      const response = await this.#fetch(this.#url, {
        method: 'POST',
        redirect: 'error',
        headers: this.#headersWith({
          'content-type': 'application/json',
          accept: 'application/json, text/event-stream',
        }),
        body: JSON.stringify({ jsonrpc: '2.0', ...message }),
        signal,
      })
      // A redirect does not get this far: with `redirect: 'error'` the fetch itself rejects, so a
      // 302 gives no `McpStatusError`.
      if (!response.ok) {
        await response.body?.cancel()
        throw new McpStatusError(`${this.label} returned HTTP ${response.status}.`, response.status)
      }
      // Comes after the status check, so a refused message leaves the session as it was. A
      // response without the header keeps the known id.
      this.#sessionId = response.headers.get('mcp-session-id') ?? this.#sessionId
      return read(response)
    }
    return withTimeLimit(limitMs, callersSignal, post, `${this.label} timed out on ${String(message['method'])}.`)
  }

  /** Ours win over those of the user. */
  #headersWith(more: Readonly<Record<string, string>>): Headers {
    // Header names ignore case, so `set` below replaces a user's "Content-Type" instead of adding
    // a second value.
    const headers = new Headers(this.#headers)
    const session = this.#sessionId === null ? {} : { 'mcp-session-id': this.#sessionId }
    for (const [name, value] of Object.entries({
      ...more,
      'mcp-protocol-version': this.protocolVersion,
      ...session,
    })) {
      headers.set(name, value)
    }
    return headers
  }
}

/** The answer to one request: the whole body, or one event of a stream that may tell other things besides. */
async function readHttpRpcBody(response: Response, id: number): Promise<unknown> {
  if (!response.headers.get('content-type')?.includes('text/event-stream')) {
    return JSON.parse(await readBody(response, MAX_ANSWER_BYTES))
  }
  if (!response.body) throw new Error('Empty MCP SSE response.')
  let answer: JsonRecord | undefined
  // Runs for each event. The first answer with our id is kept, and other messages on the stream
  // are passed over.
  const frames = new SseDecoder((data) => {
    const message = parseJson(data)
    if (answer === undefined && isRecord(message) && isAnswer(message, id)) answer = message
  })
  const decoder = new TextDecoder()
  // Leaving the loop ends the stream, which some servers never do.
  for await (const bytes of response.body) {
    // With `stream: true` a character whose bytes are split between two chunks is held back until
    // the rest arrives.
    frames.push(decoder.decode(bytes as Uint8Array, { stream: true }))
    if (answer) return answer
  }
  // Flushes what the decoder still holds. This last push can still bring the answer, hence one
  // more check.
  frames.push(decoder.decode(), true)
  if (!answer) throw new Error('MCP stream ended without a matching response.')
  return answer
}
