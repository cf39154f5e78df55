import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { ASSISTANT_TOOL_NAMES, type AssistantToolName, isAssistantToolName } from '../../../shared/assistantTools.ts'
import { errorText } from '../../../shared/texts.ts'
import { operationContext } from '../../base/operationContext.ts'
import type { AssistantToolResult } from '../../toolServers/assistant/context.ts'
import {
  AssistantToolError,
  type AssistantToolErrorCode,
  type AssistantToolLease,
  type AssistantToolSession,
} from '../turns/assistantTools.ts'

/** Carries out one call of a tool. */
export type AssistantToolDispatcher = (
  session: AssistantToolSession,
  tool: AssistantToolName,
  input: unknown,
) => Promise<object>

interface Lease {
  readonly session: AssistantToolSession
  readonly tools: readonly AssistantToolName[]
}

interface BridgeLimits {
  readonly requestMs: number
  readonly headersMs: number
}

const LIMITS: BridgeLimits = { requestMs: 60_000, headersMs: 10_000 }
const MAX_HEADERS = 32
const MAX_BODY = 262_144

const KNOWN_CODES: readonly string[] = [
  'unauthorized',
  'revoked',
  'invalid_request',
  'not_found',
  'forbidden',
  'busy',
  'limit',
  'conflict',
  'internal',
] satisfies readonly AssistantToolErrorCode[]

/**
 * The way back into the core for the tool server, which runs as a child of the agent: one POST on the loopback interface
 * for each call. Only who holds a live lease is heard, and each step of a call asks anew whether lease and turn still are.
 */
export class AssistantToolsBridge {
  readonly #dispatch: AssistantToolDispatcher
  readonly #limits: BridgeLimits
  readonly #leases = new Map<string, Lease>()
  readonly #requests = new Set<Promise<void>>()
  #listening: Promise<{ readonly server: Server; readonly port: number }> | undefined

  constructor(dispatch: AssistantToolDispatcher, limits: BridgeLimits = LIMITS) {
    this.#dispatch = dispatch
    this.#limits = limits
  }

  /** Listens once; a failed attempt can be repeated. */
  async start(): Promise<number> {
    const listening = (this.#listening ??= this.#listen())
    try {
      return (await listening).port
    } catch (error) {
      if (this.#listening === listening) this.#listening = undefined
      throw error
    }
  }

  async lease(
    session: AssistantToolSession,
    tools: readonly AssistantToolName[] = ASSISTANT_TOOL_NAMES,
  ): Promise<AssistantToolLease> {
    session.authorize()
    if (session.mode !== 'agent') throw new AssistantToolError('forbidden', 'Agent mode is required')
    const port = await this.start()
    session.authorize()
    const token = randomBytes(32).toString('hex')
    this.#leases.set(token, { session, tools: [...tools] })
    return { url: `http://127.0.0.1:${port}`, token, revoke: () => void this.#leases.delete(token) }
  }

  /** Resolves when no request is under way, later ones included. */
  async drain(): Promise<void> {
    while (this.#requests.size > 0) await Promise.allSettled(this.#requests)
  }

  /** Ends all leases and waits for what is under way. The bridge can start again afterwards. */
  async close(): Promise<void> {
    this.#leases.clear()
    const listening = this.#listening
    const server = (await listening?.catch(() => undefined))?.server
    server?.closeIdleConnections()
    await this.drain()
    if (this.#listening === listening) this.#listening = undefined
    if (!server?.listening) return
    const closed = once(server, 'close')
    server.close()
    server.closeAllConnections()
    await closed
  }

  async #listen(): Promise<{ readonly server: Server; readonly port: number }> {
    const { requestMs, headersMs } = this.#limits
    const server = createServer({
      requestTimeout: requestMs,
      headersTimeout: headersMs,
      // Node looks for late requests in these intervals only.
      connectionsCheckingInterval: Math.min(1000, headersMs),
      // The answer to a request without a host is ours, too.
      requireHostHeader: false,
    })
    server.on('request', (request, response) => this.#accept(request, response))
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    server.on('error', (error) => console.error('The bridge of the chat agent has failed', error))
    server.unref()
    return { server, port: (server.address() as AddressInfo).port }
  }

  #accept(request: IncomingMessage, response: ServerResponse): void {
    const handling = this.#handle(request, response)
      .catch((error: unknown) => {
        console.error('A request of the chat agent could not be answered', error)
        request.destroy()
      })
      .finally(() => this.#requests.delete(handling))
    this.#requests.add(handling)
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const token = bearerToken(request)
    const lease = this.#leases.get(token)
    const refuse = (status: number, code: AssistantToolErrorCode, message: string): void => {
      answer(response, status, failure(code, message))
      request.resume()
    }
    if (!lease || !isOwnRequest(request)) {
      return refuse(401, 'unauthorized', 'Bridge credential unavailable or revoked')
    }
    const tool = /^\/v1\/tools\/([a-z_]+)$/.exec(request.url ?? '')?.[1] ?? ''
    if (request.method !== 'POST' || !isAssistantToolName(tool)) {
      return refuse(404, 'not_found', 'Only POST /v1/tools/{name} is supported')
    }
    if (!lease.tools.includes(tool)) return refuse(403, 'forbidden', 'Tool is not allowed in this turn')
    if (!isPlainJson(request)) return refuse(400, 'invalid_request', 'Expected uncompressed application/json')
    const tooLarge = (): void => refuse(413, 'invalid_request', 'Request exceeds 256 KiB')
    if (Number(request.headers['content-length'] ?? 0) > MAX_BODY) return tooLarge()

    let over = false
    response.once('close', () => (over = true))
    const authorize = (): void => {
      if (over || this.#leases.get(token) !== lease) {
        throw new AssistantToolError('revoked', 'Request or lease is no longer active')
      }
      lease.session.authorize()
    }
    const timer = setTimeout(() => {
      over = true
      const text = 'Tool request timed out. Inspect state; do not automatically retry mutations.'
      answer(response, 200, failure('revoked', text), () => request.destroy())
    }, this.#limits.requestMs).unref()
    try {
      authorize()
      const body = await readBody(request)
      if (body === undefined) return tooLarge()
      const input = parse(body)
      if (input === undefined) return refuse(400, 'invalid_request', 'Malformed JSON')
      authorize()
      const session = { ...lease.session, authorize }
      const result = await operationContext.run({ authorize }, () => this.#dispatch(session, tool, input.value))
      answer(response, 200, { ok: true, result })
    } catch (error) {
      answer(response, 200, bridgeFailure(error))
    } finally {
      clearTimeout(timer)
    }
  }
}

/** What the agent is told of a failure. Texts that are not meant for it may hold anything, so they stay here. */
export function bridgeFailure(error: unknown): AssistantToolResult {
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  if (typeof code === 'string' && KNOWN_CODES.includes(code)) {
    return failure(code as AssistantToolErrorCode, errorText(error) || 'Tool failed')
  }
  return failure('internal', 'Tool failed. Its outcome may be uncertain; inspect state before taking further action.')
}

function failure(code: AssistantToolErrorCode, message: string): AssistantToolResult {
  return { ok: false, error: { code, message } }
}

/** A request is answered once: what comes later, or after the client has gone, is dropped. */
function answer(response: ServerResponse, status: number, body: AssistantToolResult, sent?: () => void): void {
  if (response.headersSent || response.destroyed) return
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
  response.end(JSON.stringify(body), sent)
}

function bearerToken({ headers }: IncomingMessage): string {
  return /^Bearer ([0-9a-f]{64})$/.exec(headers.authorization ?? '')?.[1] ?? ''
}

/** Sent by our server, not by a web page, and without two answers to one question. */
function isOwnRequest({ rawHeaders, headers, socket }: IncomingMessage): boolean {
  // Only the raw list tells of headers that stand there twice.
  const names = rawHeaders.filter((_, index) => index % 2 === 0).map((name) => name.toLowerCase())
  const once = ['host', 'authorization', 'content-type'].every(
    (name) => names.indexOf(name) === names.lastIndexOf(name),
  )
  return (
    once && names.length <= MAX_HEADERS && !names.includes('origin') && headers.host === `127.0.0.1:${socket.localPort}`
  )
}

function isPlainJson({ headers }: IncomingMessage): boolean {
  const type = headers['content-type']?.split(';')[0]?.trim().toLowerCase()
  return type === 'application/json' && headers['content-encoding'] === undefined
}

/** Nothing when it is too large; the rest is left unread. */
async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
  const pieces: Buffer[] = []
  let size = 0
  // Ending the loop must not end the connection: the answer goes over it.
  for await (const piece of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += piece.length
    if (size > MAX_BODY) return undefined
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

function parse(body: Buffer): { readonly value: unknown } | undefined {
  try {
    return { value: JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body)) as unknown }
  } catch {
    return undefined
  }
}
