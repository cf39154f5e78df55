import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { withTimeLimit } from '../base/timeLimit.ts'

/** Every call to the service starts here. */
const OPENROUTER_API = 'https://openrouter.ai/api/v1'

/** After so long a silence the system asks whether the other end is still there. */
const SILENCE_MS = 60_000

interface ServiceCall {
  readonly method?: 'GET' | 'POST'
  readonly key?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: string
  /** Without it a silent service is waited for as long as it takes, and as long as the connection stands. */
  readonly signal?: AbortSignal
}

/** The service was not reached, as without a network: nothing was sent, and nothing can have to be paid. */
export class UnreachedError extends Error {}

/**
 * Calls the service and gives its answer as soon as that begins. Whoever doesn't read the body destroys it.
 * Not `fetch`: that one gives up after five minutes of silence, which a model that thinks can well take.
 */
export function callService(path: string, call: ServiceCall = {}): Promise<IncomingMessage> {
  const { method = 'GET', key, headers, body, signal } = call
  return new Promise((resolve, reject) => {
    const sent = request(`${OPENROUTER_API}${path}`, {
      method,
      headers: {
        // Agents work for minutes between two requests. A connection that was kept may be gone just when the next one
        // needs it, and nobody could tell whether that was heard and has to be paid.
        connection: 'close',
        ...(key === undefined ? {} : { authorization: `Bearer ${key}` }),
        ...(body === undefined ? {} : { 'content-length': Buffer.byteLength(body) }),
        ...headers,
      },
      timeout: 0,
      ...(signal ? { signal } : {}),
    })
    // A network that is gone, as after a sleep, tells nobody: the call would wait for ever.
    sent.setSocketKeepAlive(true, SILENCE_MS)
    let isReached = false
    sent.on('socket', (socket) => {
      isReached = !socket.connecting
      socket.once('connect', () => (isReached = true))
    })
    sent.on('error', (cause) => reject(isReached ? cause : new UnreachedError(cause.message, { cause })))
    sent.on('response', (response) => {
      // Whoever reads the body hears of its failure; nobody else has to.
      response.on('error', () => undefined)
      const status = statusOf(response)
      if (status < 300 || status >= 400) return resolve(response)
      // Elsewhere the key would be in the wrong hands.
      response.destroy()
      reject(new Error(`OpenRouter answered with a redirect (HTTP ${status})`))
    })
    sent.end(body)
  })
}

export function statusOf({ statusCode = 0 }: IncomingMessage): number {
  return statusCode
}

export function isSuccess(response: IncomingMessage): boolean {
  const status = statusOf(response)
  return status >= 200 && status < 300
}

/** The whole body. Fails when the connection breaks before its end. */
export async function readText(response: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  for await (const chunk of response) chunks.push(chunk as Buffer)
  return new TextDecoder().decode(Buffer.concat(chunks))
}

/** The answer to a plain question as JSON. Fails when the service refuses or takes too long, body included. */
export async function askService(path: string, limitMs: number, call: ServiceCall = {}): Promise<unknown> {
  return withTimeLimit(limitMs, call.signal, async (signal) => {
    const response = await callService(path, { ...call, signal })
    if (isSuccess(response)) return JSON.parse(await readText(response)) as unknown
    response.destroy()
    throw new Error(`OpenRouter answered with HTTP ${statusOf(response)}`)
  })
}
