/*
 * Runs loginToServer and resolveHeaders against a played authorization service and a test
 * database. Before each test the service starts anew and the list of pages is emptied; the browser
 * is a function that visits the address it gets and notes the page that comes back. The first
 * group follows a login to its end or its failure, the second the renewal of tokens through the
 * headers a server would get.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { useDatabase } from '../../../../tests/support/database.ts'
import {
  type Manner,
  playAuthorization,
  type PlayedAuthorization,
} from '../../../../tests/support/mcp/authorization.ts'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import type { McpAuth } from '../../../shared/mcp.ts'
import { sql } from '../../db/open.ts'
import { resolveHeaders } from '../inject.ts'
import { getServer, listServerViews, saveServer } from '../registry.ts'
import { configureMcpStorage, removeSecret } from '../secrets.ts'
import { cancelLogin, configureMcpLogin, loginToServer } from './login.ts'

useDatabase()

let service: PlayedAuthorization
let pages: string[]
beforeEach(async () => {
  // Reversed bytes are enough here: what is stored no longer reads as the token, and reversing
  // once more brings it back.
  configureMcpStorage({
    isEncryptionAvailable: () => true,
    encryptString: (text) => Buffer.from(text).reverse(),
    decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
  })
  service = await playAuthorization()
  pages = []
  // The login awaits this function, so the page is noted before the code is traded for tokens.
  configureMcpLogin(async (page) => void pages.push(await service.visit(page)))
})
afterEach(() => {
  // One test fakes the date, which must not reach into the next one.
  vi.useRealTimers()
  return service.close()
})

function addServer(auth: McpAuth = { kind: 'oauth' }, name = 'tools'): string {
  return saveServer({ name, transport: 'http', url: service.url, auth, enabledByDefault: true }).id
}

/**
 * Looks at the first server of the list. A test with a second one has to pick its view itself.
 */
const status = (): unknown => listServerViews()[0]!.authStatus
const headers = (id: string): Promise<unknown> => resolveHeaders(getServer(id))

describe('a login', () => {
  test('finds its way from the address alone, and leaves its tokens encrypted', async () => {
    const id = addServer()
    await loginToServer(id)
    expect(pages).toEqual(['Connected to kIVO. You may close this tab.'])
    // The whole list is compared, so a repeated registration or a second token request would fail
    // here as well.
    expect(service.calls).toEqual([
      'GET /mcp',
      'GET /.well-known/oauth-protected-resource/mcp',
      'GET /.well-known/oauth-authorization-server',
      'POST /register',
      'GET /authorize',
      'POST /token',
    ])
    expect(await headers(id)).toEqual({ Authorization: 'Bearer access-1' })
    // Reads the raw rows, for a token in plain text would be wrong in whichever setting it stood.
    const stored = JSON.stringify(sql('SELECT * FROM app_settings').all())
    expect(stored).not.toMatch(/access-1|refresh-1|client-secret/)
    removeSecret(id)
    expect(await headers(id)).toBeNull()
  })

  test('goes by what the user has set', async () => {
    const opened: URL[] = []
    configureMcpLogin(async (page) => {
      opened.push(new URL(page))
      await service.visit(page)
    })
    await loginToServer(addServer({ kind: 'oauth', clientId: 'mine', scopes: 'all' }))
    // The login sets no `tenant` of its own. It comes with the endpoint's address and has to
    // survive when the other parameters are added.
    expect(Object.fromEntries(opened[0]!.searchParams)).toMatchObject({ client_id: 'mine', scope: 'all', tenant: '1' })
    expect(service.calls).not.toContain('POST /register')
  })

  test('takes null for what a server leaves out', async () => {
    const id = addServer()
    // requestJson turns null into a missing field while parsing, and so the optional fields of the
    // schemas accept it.
    service.behave({
      resource: { scopes_supported: null },
      metadata: { code_challenge_methods_supported: null },
      client: { client_secret: null },
      tokens: { expires_in: null, refresh_token: null },
    })
    await loginToServer(id)
    expect(await headers(id)).toEqual({ Authorization: 'Bearer access-1' })
  })

  const DESCRIPTIONS = ['/.well-known/oauth-protected-resource/mcp', '/.well-known/oauth-authorization-server']
  // The third value is the text of the page in the browser. Without it the login has to fail
  // before a page opens; an empty one means that a page opens but its text does not matter, as
  // with the token request that fails after the callback.
  test.each<[string, Manner, string?]>([
    ['Could not discover OAuth metadata for this MCP server.', { missing: [DESCRIPTIONS[0]!] }],
    ['OAuth resource metadata does not match the MCP URL.', { resource: { resource: 'https://other.example/mcp' } }],
    ['Could not discover an OAuth authorization server supporting PKCE S256.', { missing: [DESCRIPTIONS[1]!] }],
    ['Could not discover an OAuth authorization server supporting PKCE S256.', { endless: DESCRIPTIONS[1]! }],
    [
      'Could not discover an OAuth authorization server supporting PKCE S256.',
      { metadata: { code_challenge_methods_supported: ['plain'] } },
    ],
    [
      'Could not discover an OAuth authorization server supporting PKCE S256.',
      { metadata: { token_endpoint: 'http://elsewhere.example/token' } },
    ],
    ['This server requires a client ID.', { metadata: { registration_endpoint: undefined } }],
    ['OAuth state did not match. Please retry.', { callback: { state: 'x' } }, 'Invalid OAuth state.'],
    ['OAuth issuer did not match. Please retry.', { callback: { iss: 'x' } }, 'Invalid OAuth issuer.'],
    ['OAuth authorization was declined.', { callback: { error: 'access_denied' } }, 'Authorization was declined.'],
    ['OAuth server request failed. Check the server settings and try logging in again.', { tokenStatus: 500 }, ''],
  ])('fails with "%s" when it is so: %o', async (message, manner, page) => {
    const id = addServer()
    service.behave(manner)
    await expect(loginToServer(id)).rejects.toThrow(message)
    expect(pages).toHaveLength(page === undefined ? 0 : 1)
    expect(pages[0] ?? '').toContain(page ?? '')
    // Tokens are stored in the last step, so a login that fails leaves nothing that could pass for
    // one.
    expect(status()).toBe('needs_login')
  })

  test('ends when the user cancels, starts another one, waits too long or changes the server', async () => {
    const id = addServer()
    // Resolves without visiting the page, so the login goes on waiting for its callback.
    const opened = vi.fn<(page: string) => Promise<void>>().mockResolvedValue(undefined)
    configureMcpLogin(opened)
    // Turns the failure into its message at once. The first login ends while the test still waits
    // for the second, and would otherwise count as an unhandled rejection.
    const outcome = (limitMs?: number): Promise<unknown> =>
      loginToServer(id, limitMs).catch((error: Error) => error.message)
    const first = outcome()
    // The second login must meet one that already waits for the user, not one that is still
    // looking for its server.
    await vi.waitUntil(() => opened.mock.calls.length === 1, PATIENCE)
    const second = outcome()
    await vi.waitUntil(() => opened.mock.calls.length === 2, PATIENCE)
    cancelLogin(id)
    const ended = 'OAuth login cancelled or timed out.'
    // Three ways to one message: the first is ended by the start of the second, the second by
    // cancelLogin, the third by its limit of 100 ms.
    expect([await first, await second, await outcome(100)]).toEqual([ended, ended, ended])

    configureMcpLogin(async (page) => {
      // Address and authentication stay the same. The login compares the whole stored server, so
      // even this switch ends it.
      saveServer({ ...getServer(id), allowAgent: true })
      await service.visit(page)
    })
    expect(await outcome()).toBe('MCP settings changed during login. Please retry.')
    // Neither an abort nor an OAuthError, so the user gets the general sentence instead of "No
    // browser".
    configureMcpLogin(() => Promise.reject(new Error('No browser')))
    expect(await outcome()).toBe('OAuth login failed. Check the server settings and try again.')
  })
})

describe('a token that is about to end', () => {
  // The first token request is the login's own trade of the code, hence the one less.
  const renewals = (): number => service.calls.filter((call) => call === 'POST /token').length - 1

  test('is renewed once for all who ask, as often as it takes', async () => {
    const id = addServer()
    // 200 s is less than the 300 s before the end at which tokens are renewed, so this one is due
    // as soon as it is there.
    service.behave({ expiresIn: 200 })
    await loginToServer(id)
    const renewed = { Authorization: 'Bearer access-2' }
    // Both calls come while one check is running and share its promise, so one request serves
    // them.
    expect(await Promise.all([headers(id), headers(id)])).toEqual([renewed, renewed])
    expect(renewals()).toBe(1)
    // The second token also lasted 200 s, so the next call renews it. The third lasts 3600 s, and
    // the call after that leaves it alone.
    service.behave({ expiresIn: 3600 })
    await headers(id)
    expect(await headers(id)).toEqual({ Authorization: 'Bearer access-3' })
    expect(renewals()).toBe(2)
  })

  test('serves while it lasts when nobody can renew it, and is asked for again later', async () => {
    const id = addServer()
    service.behave({ expiresIn: 200 })
    await loginToServer(id)
    // 503 is neither 400 nor 401, so it does not end the login, and the old token still has most
    // of its 200 s.
    service.behave({ tokenStatus: 503 })
    expect(await headers(id)).toEqual({ Authorization: 'Bearer access-1' })
    // Fakes the date alone, for the requests still need real timers. One second past the end the
    // token no longer serves, yet the status is `expired` and not `needs_login`, since the refresh
    // token is kept.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 201_000 })
    expect([await headers(id), status()]).toEqual([null, 'expired'])
    service.behave({})
    expect([await headers(id), status()]).toEqual([{ Authorization: 'Bearer access-2' }, 'ok'])
  })

  test('asks for a login only when its renewal is refused', async () => {
    const id = addServer()
    service.behave({ expiresIn: 200 })
    await loginToServer(id)
    // A closed service is a network failure, not a refusal, so the token goes on serving.
    await service.close()
    expect([await headers(id), status()]).toEqual([{ Authorization: 'Bearer access-1' }, 'ok'])

    // Takes the place of the closed one, so that addServer uses its address and afterEach closes
    // it.
    service = await playAuthorization()
    const other = addServer({ kind: 'oauth' }, 'other')
    service.behave({ expiresIn: 200 })
    await loginToServer(other)
    // 400 is a refusal: the access token is dropped although it has not ended yet, and the server
    // is marked as needing a login.
    service.behave({ tokenStatus: 400 })
    expect([await headers(other), listServerViews()[1]!.authStatus]).toEqual([null, 'needs_login'])
  })
})
