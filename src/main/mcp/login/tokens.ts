import { isDeepStrictEqual } from 'node:util'
import * as z from 'zod'
import { getServer } from '../registry.ts'
import { getSecret, type McpSecret, setSecret } from '../secrets.ts'
import { OAuthRefusal, requestJson } from './requests.ts'

const tokenSchema = z.object({
  access_token: z.string().regex(/^[^\r\n\0]+$/),
  token_type: z.string().regex(/^bearer$/i),
  refresh_token: z.string().min(1).optional(),
  expires_in: z.number().positive().optional(),
})

type Tokens = Pick<McpSecret, 'refreshToken' | 'expiresAt'> & { readonly accessToken: string }

/** A token is renewed so long before its end, for a run goes on with the one it started with. */
const RENEW_BEFORE_MS = 300_000

const checking = new Map<string, Promise<string | null>>()

/** A token for the server's next run, renewed when it is about to end. Null: the user has to log in. */
export function getValidAccessToken(id: string): Promise<string | null> {
  const running = checking.get(id)
  if (running) return running
  const check = validToken(id).finally(() => checking.delete(id))
  checking.set(id, check)
  return check
}

async function validToken(id: string): Promise<string | null> {
  const secret = getSecret(id)
  const { accessToken, needsLogin, expiresAt = Infinity } = secret ?? {}
  if (!secret || !accessToken || needsLogin) return null
  if (expiresAt - Date.now() > RENEW_BEFORE_MS) return accessToken
  const whileItLasts = (): string | null => (expiresAt > Date.now() ? accessToken : null)

  const { refreshToken, tokenEndpoint, clientId } = secret
  if (!refreshToken || !tokenEndpoint || !clientId) {
    if (whileItLasts() === null) forgetLogin(id, secret)
    return whileItLasts()
  }
  try {
    const tokens = await requestTokens(tokenEndpoint, {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: clientId,
      resource: secret.resource ?? getServer(id).url,
      client_secret: secret.clientSecret,
    })
    if (!isCurrent(id, secret)) return null
    const { expiresAt: _ended, ...kept } = secret
    setSecret(id, { ...kept, ...tokens, needsLogin: false })
    return tokens.accessToken
  } catch (error) {
    // Only who gives the tokens can say that the login is over. A dead network says nothing.
    const isOver = error instanceof OAuthRefusal && [400, 401].includes(error.status)
    if (!isOver) return isCurrent(id, secret) ? whileItLasts() : null
    forgetLogin(id, secret)
    return null
  }
}

function forgetLogin(id: string, secret: McpSecret): void {
  if (!isCurrent(id, secret)) return
  const { accessToken: _ended, ...kept } = secret
  try {
    setSecret(id, { ...kept, needsLogin: true })
  } catch (error) {
    console.warn('Could not note that an MCP server needs a login', error)
  }
}

/** Nobody has logged in or out meanwhile, or changed the server. */
function isCurrent(id: string, secret: McpSecret): boolean {
  try {
    return isDeepStrictEqual(getSecret(id), secret) && getServer(id).auth.kind === 'oauth'
  } catch {
    return false
  }
}

/** Asks an authorization server for tokens. Fields without a value are left out. */
export async function requestTokens(
  endpoint: string,
  fields: Readonly<Record<string, string | undefined>>,
  signal?: AbortSignal,
): Promise<Tokens> {
  const given = Object.entries(fields).filter((field): field is [string, string] => field[1] !== undefined)
  const answer = await requestJson(endpoint, tokenSchema, {
    body: new URLSearchParams(given),
    ...(signal ? { signal } : {}),
  })
  return {
    accessToken: answer.access_token,
    ...(answer.refresh_token === undefined ? {} : { refreshToken: answer.refresh_token }),
    ...(answer.expires_in === undefined ? {} : { expiresAt: Date.now() + answer.expires_in * 1000 }),
  }
}
