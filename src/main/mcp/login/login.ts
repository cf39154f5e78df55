/*
 * Logs the user in to a remote MCP server by OAuth, with an authorization code and PKCE, and
 * stores the tokens as the server's secret. The callback listener starts first, then come
 * discovery, registration if the settings name no client, the browser page and the trade of the
 * code. One abort signal per login, fired by its time limit, by cancelLogin or by a newer login
 * for the same server, reaches the listener and the requests. configureMcpLogin has to come before
 * the first login.
 */
import { createHash, randomBytes } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import * as z from 'zod'
import { getServer, type StoredMcpServer } from '../registry.ts'
import { requireSecureStorage, setSecret } from '../secrets.ts'
import { listenForCallback } from './callback.ts'
import { discover, type OAuthDiscovery } from './discovery.ts'
import { OAuthError, requestJson } from './requests.ts'
import { requestTokens } from './tokens.ts'

/**
 * Covers the login as a whole, from discovery to the tokens, not just the wait for the user.
 */
const LOGIN_LIMIT_MS = 300_000

const clientSchema = z.object({ client_id: z.string().min(1), client_secret: z.string().optional() })

interface OAuthClient {
  readonly clientId: string
  readonly clientSecret?: string
}

/** By server: at most one each. */
const pending = new Map<string, AbortController>()

/**
 * Rejects instead of doing nothing, so a login without a browser fails at once and does not wait
 * out its limit.
 */
let openBrowser = (_url: string): Promise<void> => Promise.reject(new Error('OAuth is not initialized.'))

/** Names what shows a page in the user's browser. */
export function configureMcpLogin(open: (url: string) => Promise<void>): void {
  openBrowser = open
}

/** Lets the user log in to a server in their browser and keeps what comes of it. Fails with a sentence for the user. */
export async function loginToServer(id: string, limitMs = LOGIN_LIMIT_MS): Promise<void> {
  const server = getServer(id)
  const { auth, url } = server
  if (auth.kind !== 'oauth' || url === undefined) throw new Error('This MCP server does not use OAuth.')
  // Asked before the browser opens, for a login whose tokens cannot be stored would be wasted on
  // the user.
  requireSecureStorage()

  cancelLogin(id)
  const abort = new AbortController()
  pending.set(id, abort)
  const timer = setTimeout(() => abort.abort(), limitMs)
  try {
    await performLogin(server, url, auth, abort.signal)
  } catch (error) {
    // Comes first, because an abort shows up as whatever error the interrupted step throws, and
    // that could be an OAuthError with a misleading sentence.
    if (abort.signal.aborted) throw new Error('OAuth login cancelled or timed out.', { cause: error })
    if (error instanceof OAuthError) throw error
    throw new Error('OAuth login failed. Check the server settings and try again.', { cause: error })
  } finally {
    clearTimeout(timer)
    // A newer login may have put its own controller here. Deleting that one would leave
    // cancelLogin unable to end it.
    if (pending.get(id) === abort) pending.delete(id)
  }
}

/** Ends the login that waits for the user, if there is one. */
export function cancelLogin(id: string): void {
  pending.get(id)?.abort()
  pending.delete(id)
}

export function cancelAllLogins(): void {
  // A Map allows entries to be deleted while its keys are being walked.
  for (const id of pending.keys()) cancelLogin(id)
}

async function performLogin(
  server: StoredMcpServer,
  url: string,
  { clientId, scopes }: { readonly clientId?: string; readonly scopes?: string },
  signal: AbortSignal,
): Promise<void> {
  const state = randomText()
  // Has to listen before anything else, since registration, page and token request all name its
  // address.
  const callback = await listenForCallback(state, signal)
  try {
    const { redirectUri } = callback
    const found = await discover(url, signal)
    const { metadata, resource } = found
    // Set before the page opens, so no answer can arrive while the expected issuer is unknown.
    callback.expectIssuer(metadata.issuer)
    const client = clientId === undefined ? await register(metadata, redirectUri, signal) : { clientId }

    // The page carries just its hash. The verifier itself goes out with the code and proves that
    // both requests come from the same login.
    const verifier = randomText()
    const page = new URL(metadata.authorization_endpoint)
    // Scopes left empty in the settings count as not set, and those found by discovery are used.
    const scope = scopes || found.scopes
    for (const [name, value] of Object.entries({
      response_type: 'code',
      client_id: client.clientId,
      redirect_uri: redirectUri,
      state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      resource,
      ...(scope ? { scope } : {}),
    })) {
      // Replaces a parameter of the same name and leaves the others that the endpoint's address
      // already has.
      page.searchParams.set(name, value)
    }
    // No page should open for a login that ended during discovery or registration.
    signal.throwIfAborted()
    await openBrowser(page.href)

    // The code is awaited among the fields, so the request goes out once the callback has
    // delivered it. A missing client secret is dropped by requestTokens.
    const tokens = await requestTokens(
      metadata.token_endpoint,
      {
        grant_type: 'authorization_code',
        code: await callback.code,
        redirect_uri: redirectUri,
        client_id: client.clientId,
        code_verifier: verifier,
        resource,
        client_secret: client.clientSecret,
      },
      signal,
    )
    // From here to setSecret nothing is awaited, so neither a cancel nor a change of settings can
    // come in between.
    signal.throwIfAborted()
    if (!isDeepStrictEqual(getServer(server.id), server)) {
      throw new OAuthError('MCP settings changed during login. Please retry.')
    }
    // Client, endpoint and resource are kept beside the tokens because a later renewal asks with
    // them.
    setSecret(server.id, { ...client, redirectUri, tokenEndpoint: metadata.token_endpoint, resource, ...tokens })
  } finally {
    callback.close()
  }
}

async function register(
  { registration_endpoint: endpoint }: OAuthDiscovery['metadata'],
  redirectUri: string,
  signal: AbortSignal,
): Promise<OAuthClient> {
  if (endpoint === undefined) {
    throw new OAuthError('This server requires a client ID.')
  }
  // Asks for a client without a secret. If the server hands one out all the same, it is kept and
  // sent along with the token requests.
  const { client_id: clientId, client_secret: clientSecret } = await requestJson(endpoint, clientSchema, {
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({
      client_name: 'kIVO',
      redirect_uris: [redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    }),
    signal,
  })
  return { clientId, ...(clientSecret ? { clientSecret } : {}) }
}

/** Nobody can guess it. */
function randomText(): string {
  return randomBytes(32).toString('base64url')
}
