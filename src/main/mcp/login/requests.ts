import * as z from 'zod'
import { abortableFetch } from '../../base/abortableFetch.ts'
import { readBody } from '../../base/readBody.ts'
import { withTimeLimit } from '../../base/timeLimit.ts'

/** A login that failed for a reason that the user can do something about. */
export class OAuthError extends Error {}

/** An authorization server that refuses. */
export class OAuthRefusal extends OAuthError {
  readonly status: number

  constructor(status: number) {
    super('OAuth server request failed. Check the server settings and try logging in again.')
    this.status = status
  }
}

interface OAuthRequest {
  readonly headers?: Readonly<Record<string, string>>
  /** Makes it a POST. */
  readonly body?: string | URLSearchParams
  readonly signal?: AbortSignal
}

const REQUEST_LIMIT_MS = 20_000
const MAX_ANSWER_BYTES = 1_048_576
const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]']

/** An address that tokens may go to: encrypted, or on this computer. */
export const remoteUrl = z.string().refine((text) => {
  if (!URL.canParse(text) || text.includes('#')) return false
  const { protocol, hostname, username, password } = new URL(text)
  if (username !== '' || password !== '') return false
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname))
})

/** Asks once, follows no redirect, and leaves the body only to `read`. */
export async function request<T>(
  url: string,
  { headers = {}, body, signal }: OAuthRequest,
  read: (response: Response) => Promise<T>,
): Promise<T> {
  const address = remoteUrl.parse(url)
  return withTimeLimit(REQUEST_LIMIT_MS, signal, async (limited) => {
    const post = body === undefined ? {} : { method: 'POST', body }
    const response = await abortableFetch(address, { ...post, headers, redirect: 'error', signal: limited })
    try {
      return await read(response)
    } finally {
      // An event stream would go on for ever.
      if (!response.bodyUsed) await response.body?.cancel()
    }
  })
}

/** The answer as the schema has it. */
export function requestJson<T>(url: string, schema: z.ZodType<T>, options: OAuthRequest = {}): Promise<T> {
  return request(url, options, async (response) => {
    if (!response.ok) throw new OAuthRefusal(response.status)
    const text = await readBody(response, MAX_ANSWER_BYTES)
    // Many write null for what they leave out.
    return schema.parse(JSON.parse(text, (_, value: unknown) => value ?? undefined))
  })
}
