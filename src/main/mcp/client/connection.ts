import { version } from '../../../../package.json'
import { asRecord, type JsonRecord } from '../../../shared/json.ts'
import { TEST_TOOLS_CALL_TIMEOUT_MS, TEST_TOOLS_SERVER } from '../builtIn.ts'

const PROTOCOL_VERSION = '2025-06-18'
const INIT_TIMEOUT_MS = 15_000
const CALL_TIMEOUT_MS = 60_000
const MAX_PAGES = 100

/** The most that a server may answer at once, in bytes. */
export const MAX_ANSWER_BYTES = 16_777_216

export interface McpLimits {
  /** For each answer until the tools are known. */
  readonly initTimeoutMs?: number | undefined
}

/** Our side of a conversation with an MCP server. What the server asks for by itself is never answered. */
export abstract class McpConnection {
  /** What the server says of its tools as a whole. */
  instructions: string | undefined

  protected readonly name: string
  /** Begins the sentences about failures. */
  protected readonly label: string
  protected protocolVersion = PROTOCOL_VERSION
  readonly #initTimeoutMs: number

  constructor(name: string, kind: string, { initTimeoutMs = INIT_TIMEOUT_MS }: McpLimits) {
    this.name = name
    this.label = `${kind} "${name}"`
    this.#initTimeoutMs = initTimeoutMs
  }

  /** Resolves with the result. Rejects with what the server says is wrong, and when it takes too long. */
  protected abstract request(
    method: string,
    params: JsonRecord,
    limitMs: number,
    signal: AbortSignal | undefined,
  ): Promise<unknown>

  protected abstract notify(method: string, limitMs: number, signal: AbortSignal | undefined): Promise<void>

  abstract close(): Promise<void>

  /** Comes first. Gives what the server says of itself. */
  async initialize(signal?: AbortSignal): Promise<JsonRecord> {
    const params = {
      protocolVersion: this.protocolVersion,
      capabilities: {},
      clientInfo: { name: 'kIVO', version },
    }
    const answer = asRecord(await this.request('initialize', params, this.#initTimeoutMs, signal))
    const { protocolVersion, instructions } = answer
    if (typeof protocolVersion === 'string') {
      // It goes into the headers of every later request.
      if (!/^[\w.-]{1,100}$/.test(protocolVersion)) throw new Error(`${this.label} named an invalid protocol version.`)
      this.protocolVersion = protocolVersion
    }
    if (typeof instructions === 'string') this.instructions = instructions.trim() || undefined
    await this.notify('notifications/initialized', this.#initTimeoutMs, signal)
    return answer
  }

  /** All tools as the server describes them; what an entry holds is the server's word alone. */
  async listTools(signal?: AbortSignal): Promise<readonly unknown[]> {
    const found: unknown[] = []
    let cursor: string | undefined
    for (let page = 0; page < MAX_PAGES; page++) {
      const params = cursor === undefined ? {} : { cursor }
      const { tools, nextCursor } = asRecord(await this.request('tools/list', params, this.#initTimeoutMs, signal))
      if (!Array.isArray(tools)) throw new Error(`${this.label} returned invalid tools/list.`)
      found.push(...(tools as unknown[]))
      if (nextCursor === undefined || nextCursor === null || nextCursor === '') return found
      if (typeof nextCursor !== 'string' || nextCursor === cursor) {
        throw new Error(`${this.label} returned invalid tools cursor.`)
      }
      cursor = nextCursor
    }
    throw new Error(`${this.label} exceeded maximum tools/list pages.`)
  }

  callTool(name: string, args: JsonRecord, signal?: AbortSignal): Promise<unknown> {
    const limitMs = this.name === TEST_TOOLS_SERVER ? TEST_TOOLS_CALL_TIMEOUT_MS : CALL_TIMEOUT_MS
    return this.request('tools/call', { name, arguments: args }, limitMs, signal)
  }
}

/** Whether a message answers the request with this id. What the server asks has ids of its own, which can be the same. */
export function isAnswer(message: JsonRecord, id: unknown): boolean {
  return message['id'] === id && !('method' in message)
}

/** The result of an answer. Throws what the server says is wrong. */
export function resultOf(answer: JsonRecord): unknown {
  const { error, result } = answer
  if (error === undefined || error === null) return result
  const { message } = asRecord(error)
  throw new Error(typeof message === 'string' ? message : 'MCP error')
}
