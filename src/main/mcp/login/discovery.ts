/*
 * Finds the OAuth authorization server for an MCP address. It asks the server without a token,
 * reads the description of the resource that the reply or a well-known path leads to, and then
 * fetches the metadata of the issuer named there. Addresses are tried in order, and a candidate
 * that fails or does not fit gives way to the next.
 */
import * as z from 'zod'
import { OAuthError, remoteUrl, request, requestJson } from './requests.ts'

/**
 * At least one authorization server is required, which `discover` relies on when it takes the
 * first.
 */
const resourceSchema = z.object({
  authorization_servers: z.array(remoteUrl).min(1),
  resource: remoteUrl.optional(),
  scopes_supported: z.array(z.string()).optional(),
})

const metadataSchema = z.object({
  issuer: remoteUrl,
  authorization_endpoint: remoteUrl,
  token_endpoint: remoteUrl,
  registration_endpoint: remoteUrl.optional(),
  code_challenge_methods_supported: z.array(z.string()).optional(),
})

export interface OAuthDiscovery {
  readonly metadata: z.infer<typeof metadataSchema>
  /** What the tokens are to be good for, as the server itself writes it. */
  readonly resource: string
  /**
   * Separated by spaces. Left out when neither the challenge nor the description names any.
   */
  readonly scopes?: string
}

/** Finds out who gives tokens for a server, and how to ask. */
export async function discover(url: string, signal: AbortSignal): Promise<OAuthDiscovery> {
  const resource = new URL(url)
  resource.hash = ''
  const challenge = await challengeOf(url, signal)
  const named = /resource_metadata\s*=\s*"([^"]*)"/i.exec(challenge)?.[1]
  // For the path `/mcp` the well-known address ending in `/mcp` is tried first, then the bare one.
  // For `/` both are the same and `firstOf` asks once.
  const path = resource.pathname === '/' ? '' : resource.pathname
  const wellKnown = `${resource.origin}/.well-known/oauth-protected-resource`
  // An address named in the challenge is the only one tried; the well-known ones are no fallback
  // for it.
  const description = await firstOf(named === undefined ? [`${wellKnown}${path}`, wellKnown] : [named], signal, (at) =>
    requestJson(at, resourceSchema, { signal }),
  )
  if (!description) throw new OAuthError('Could not discover OAuth metadata for this MCP server.')
  // One slash at the end makes no difference. A description that names no resource is accepted.
  if (description.resource !== undefined && withoutSlash(description.resource) !== withoutSlash(resource.href)) {
    throw new OAuthError('OAuth resource metadata does not match the MCP URL.')
  }

  const issuer = description.authorization_servers[0]!
  const metadata = await firstOf(metadataAddresses(issuer), signal, async (at) => {
    const found = await requestJson(at, metadataSchema, { signal })
    // A server that lists no methods is taken to support S256; one whose list lacks it is passed
    // over.
    const methods = found.code_challenge_methods_supported ?? ['S256']
    return found.issuer === issuer && methods.includes('S256') ? found : undefined
  })
  if (!metadata) throw new OAuthError('Could not discover an OAuth authorization server supporting PKCE S256.')
  // The scope in the challenge wins. The start of the pattern keeps it from matching the tail of a
  // longer parameter name.
  const scopes = /(?:^|[\s,])scope\s*=\s*"([^"]*)"/i.exec(challenge)?.[1] ?? description.scopes_supported?.join(' ')
  return { metadata, resource: description.resource ?? resource.href, ...(scopes === undefined ? {} : { scopes }) }
}

/** What the server says to one who comes without a token. */
function challengeOf(url: string, signal: AbortSignal): Promise<string> {
  const headers = { accept: 'application/json, text/event-stream' }
  return request(url, { headers, signal }, async (response) => {
    // Any other status, or a 401 without the header, gives an empty text in which neither pattern
    // finds anything.
    return (response.status === 401 && response.headers.get('www-authenticate')) || ''
  })
}

function metadataAddresses(issuer: string): readonly string[] {
  const { origin, pathname } = new URL(issuer)
  const path = withoutSlash(pathname)
  // For an issuer with the path `/a`, the first two put `/a` after the well-known part and the
  // last puts it before. Without a path the last two coincide.
  return [
    `${origin}/.well-known/oauth-authorization-server${path}`,
    `${origin}/.well-known/openid-configuration${path}`,
    `${withoutSlash(issuer)}/.well-known/openid-configuration`,
  ]
}

/** The first that answers as it should. */
async function firstOf<T>(
  addresses: readonly string[],
  signal: AbortSignal,
  ask: (address: string) => Promise<T | undefined>,
): Promise<T | undefined> {
  for (const address of new Set(addresses)) {
    const found = await ask(address).catch(() => undefined)
    // The catch above also swallows an abort, which would otherwise look like one more address
    // without an answer.
    signal.throwIfAborted()
    if (found !== undefined) return found
  }
  return undefined
}

function withoutSlash(text: string): string {
  return text.replace(/\/$/, '')
}
