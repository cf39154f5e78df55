import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { writeSetting } from '../db/settings.ts'
import { initDb } from '../db/open.ts'
import { addAccount, listAccounts, loginAccount, onSubscriptionsChanged, removeAccount } from './service.ts'
import {
  accountEnv,
  activeAccountId,
  configureSubscriptions,
  createAccount,
  deleteAccount,
  renameAccount,
  setActiveAccount,
  storedAccounts,
} from './store.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { STAND_INS } from '../../../tests/support/temporaryFolder.ts'

let folder: string

const token = (claims: object): string => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`

/** A codex that waits for a key, then stores a login; its logout deletes it. */
const CODEX = `#!/bin/sh
case "$1" in
  login) echo "Press a key"; read -r key; cp "${'$'}TOKENS" "$CODEX_HOME/auth.json" ;;
  logout) rm -f "$CODEX_HOME/auth.json"; echo "$CODEX_HOME" >> "$JOURNAL" ;;
esac
`

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'accounts-'))
  initDb(join(folder, 'data'))
  configureSubscriptions(join(folder, 'data/subscriptions'))
  mkdirSync(join(folder, 'bin'))
  writeFileSync(join(folder, 'bin/codex'), CODEX)
  chmodSync(join(folder, 'bin/codex'), 0o755)
  mkdirSync(join(folder, 'home'))
  writeFileSync(join(folder, 'home/config.toml'), 'model = "x"')
  const claims = { email: 'a@b.c', 'https://names.example/auth': { chatgpt_plan_type: 'pro' } }
  writeFileSync(join(folder, 'tokens'), JSON.stringify({ tokens: { access_token: 't', id_token: token(claims) } }))
  Object.assign(process.env, {
    PATH: `${join(folder, 'bin')}:${STAND_INS}:/usr/bin:/bin`,
    CODEX_HOME: join(folder, 'home'),
    CLAUDE_CONFIG_DIR: join(folder, 'home'),
    TOKENS: join(folder, 'tokens'),
    JOURNAL: join(folder, 'journal'),
  })
})

test('an account is added, logged in, used and removed', async () => {
  let changes = 0
  const end = onSubscriptionsChanged(() => changes++)
  const { account, login } = await addAccount('codex', ' Work\n')
  expect(account).toMatchObject({ label: 'Work', status: 'logged-out', active: false, isDefault: false })
  expect(readFileSync(join(account.configDir!, 'config.toml'), 'utf8')).toBe('model = "x"')
  expect(statSync(account.configDir!).mode & 0o777).toBe(0o700)

  await vi.waitUntil(() => loginAccount(account.id).buffer.includes('Press a key'), PATIENCE)
  const { writeTerminal } = await import('../terminal/terminals.ts')
  writeTerminal(login.terminalId, '\r')
  await vi.waitUntil(() => changes === 2, PATIENCE)
  renameAccount(account.id, ' ')
  const [, added] = (await listAccounts()).codex
  expect(added).toMatchObject({ label: 'a@b.c', email: 'a@b.c', plan: 'pro', status: 'ok' })

  setActiveAccount('codex', account.id)
  expect(accountEnv('codex')).toEqual({ CODEX_HOME: account.configDir })
  expect(accountEnv('codex', 'codex-default')).toEqual({})

  expect((await removeAccount(account.id)).codex).toHaveLength(1)
  expect(existsSync(account.configDir!)).toBe(false)
  expect(readFileSync(join(folder, 'journal'), 'utf8')).toBe(`${account.configDir}\n`)
  expect(activeAccountId('codex')).toBe('codex-default')
  end()
})

test('an account whose folder is not ours is forgotten, and the folder left alone', async () => {
  const foreign = join(folder, 'home')
  const entry = { id: 'x', provider: 'codex', label: null, configDir: foreign, addedAt: 0 }
  writeSetting('subscriptions.accounts', { accounts: [entry], active: {} })
  await removeAccount('x')
  expect(storedAccounts()).toEqual([])
  expect(existsSync(join(foreign, 'config.toml'))).toBe(true)
  expect(existsSync(join(folder, 'journal'))).toBe(false)
})

test('without its tool on PATH no account is added', async () => {
  process.env['PATH'] = '/nowhere'
  await expect(addAccount('codex')).rejects.toThrow(
    'Codex CLI (`codex`) was not found on PATH. Install it, then try again.',
  )
  await expect(addAccount('gemini')).rejects.toThrow('supports a single system login')
  expect(storedAccounts()).toEqual([])
})

test('only complete records are read back', () => {
  const good = { id: 'a', provider: 'claude', label: 7, configDir: '/x/a', extra: 1 }
  writeSetting('subscriptions.accounts', {
    accounts: [good, { ...good, id: 'b', configDir: '' }, { ...good, id: 'c', provider: 'other' }, 5],
    active: { claude: 'b', codex: 'a' },
  })
  expect(storedAccounts()).toEqual([{ id: 'a', provider: 'claude', label: null, configDir: '/x/a', addedAt: 0 }])
  expect([activeAccountId('claude'), activeAccountId('codex')]).toEqual(['claude-default', 'codex-default'])
})

test('the account of a resumed session is kept while it exists', () => {
  const [one, two] = [createAccount('claude', null), createAccount('claude', 'x'.repeat(100))]
  expect(two.label).toHaveLength(60)
  setActiveAccount('claude', two.id)
  expect(accountEnv('claude', one.id)).toEqual({ CLAUDE_CONFIG_DIR: one.configDir })
  deleteAccount(one.id)
  expect(accountEnv('claude', one.id)).toEqual({ CLAUDE_CONFIG_DIR: two.configDir })
  expect(accountEnv('gemini', one.id)).toEqual({})
  expect(() => setActiveAccount('codex', two.id)).toThrow('This account no longer exists.')
  expect(() => renameAccount('claude-default', 'x')).toThrow('The default account cannot be renamed.')
})
