/*
 * Plays the OAuth login of a tool server against a running app, with an authorization service and
 * a keychain started for this test. The first login is cancelled, the second is finished by
 * visiting the address that the app wanted to open, and the third is left hanging while the app
 * quits. The list of opened addresses grows over the whole test, so each login waits for a count
 * one higher than the last.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { McpServerConfig } from '../../src/shared/mcp.ts'
import { startApp } from '../support/app.ts'
import { startKeychain } from '../support/keychain.ts'
import { playAuthorization } from '../support/mcp/authorization.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder } from '../support/repos.ts'

test('the user logs in to a tool server in their own browser', async () => {
  const [service, home] = [await playAuthorization(), makeFolder()]
  const app = await startApp({ home, env: { DBUS_SESSION_BUS_ADDRESS: await startKeychain() } })
  const server: McpServerConfig = {
    name: 'tools',
    transport: 'http',
    url: service.url,
    auth: { kind: 'oauth' },
    enabledByDefault: true,
  }
  const { id } = await app.kivo((kivo, config) => kivo.mcp.save(config), server)
  const login = (): Promise<void> => app.kivo((kivo, saved) => kivo.mcp.login(saved), id)
  const status = async (): Promise<unknown> => (await app.kivo((kivo) => kivo.mcp.list()))[0]!.authStatus

  // The catch is attached at once, so the rejection that cancelLogin brings about becomes a
  // message to compare and is never left unhandled.
  const cancelled = login().catch((error: Error) => error.message)
  await vi.waitUntil(() => app.opened().length === 1, PATIENCE)
  await app.kivo((kivo, saved) => kivo.mcp.cancelLogin(saved), id)
  expect(await cancelled).toContain('OAuth login cancelled or timed out.')
  expect(await status()).toBe('needs_login')

  const finished = login()
  await vi.waitUntil(() => app.opened().length === 2, PATIENCE)
  expect(await service.visit(app.opened()[1]!)).toBe('Connected to kIVO. You may close this tab.')
  await finished
  expect(await status()).toBe('ok')
  const answer = await app.kivo((kivo, saved) => kivo.mcp.test(saved), id)
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining('(HTTP 401)') })

  const data = join(home, 'data')
  const files = readdirSync(data, { withFileTypes: true }).filter((entry) => entry.isFile())
  // Latin-1 turns each byte into one character, so binary files can be searched for ASCII text
  // too. Finding 'mcpSecrets' first shows that the right files were read; otherwise the search for
  // tokens could pass on nothing.
  const texts = files.map(({ name }) => readFileSync(join(data, name), 'latin1')).join('')
  expect(texts).toContain('mcpSecrets')
  expect(texts).not.toMatch(/access-1|refresh-1|client-secret/)

  // A login that nobody will finish holds up no quit.
  login().catch(() => undefined)
  await vi.waitUntil(() => app.opened().length === 3, PATIENCE)
  expect(await app.quit()).toBe(0)
  await service.close()
})
