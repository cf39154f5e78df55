import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { askKeychainAgain } from './claudeKeychain.ts'
import { claudeCredentials } from './claudeLogin.ts'

beforeEach(askKeychainAgain)
afterEach(() => vi.unstubAllEnvs())

const LOGIN = '{"claudeAiOauth":{"accessToken":"t","organization":"Müller"}}'
const login = { accessToken: 't', organization: 'Müller' }
const UNCERTAIN = { login: null, uncertain: true }

/** Answers to who wants the secret of an item; how an item looks anybody may see. */
function makeKeychain(secret: string): string {
  const folder = makeFolder({
    item: 'modified today',
    prompts: '',
    security: `#!/bin/sh\ncd "$(dirname "$0")"\n[ "$4" = -w ] || exec cat item\necho >> prompts\n${secret}\n`,
  })
  chmodSync(join(folder, 'security'), 0o755)
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  return folder
}

test.each([
  ['a login', `echo '${LOGIN.replace('ü', 'u')}'`, { login: { ...login, organization: 'Muller' }, uncertain: false }],
  ['a login with an umlaut', `echo ${Buffer.from(LOGIN).toString('hex')}`, { login, uncertain: false }],
  ['no login', 'exit 44', { login: null, uncertain: false }],
  ['a keychain that stays locked', 'exit 36', UNCERTAIN],
  ['a user who refuses', 'exit 128', UNCERTAIN],
])('a Mac’s keychain with %s', async (_what, secret, expected) => {
  expect(await claudeCredentials(makeKeychain(secret), 'darwin')).toEqual(expected)
})

test('a Mac’s keychain prompts once by itself, and again only when the user presses or the login has changed', async () => {
  const folder = makeKeychain(`[ -e locked ] && exit 128\necho '${LOGIN}'`)
  const read = (account = folder) => claudeCredentials(account, 'darwin')
  const prompts = (): number => readFileSync(join(folder, 'prompts'), 'utf8').length

  writeFileSync(join(folder, 'locked'), '')
  expect(await Promise.all([read(), read(makeFolder())])).toEqual([UNCERTAIN, UNCERTAIN])
  rmSync(join(folder, 'locked'))
  expect(await read()).toEqual(UNCERTAIN)
  expect(prompts()).toBe(1)

  expect(askKeychainAgain()).toBe(true)
  expect(await read()).toEqual({ login, uncertain: false })
  writeFileSync(join(folder, 'locked'), '')
  expect(await read()).toEqual({ login, uncertain: false })
  expect(prompts()).toBe(2)

  writeFileSync(join(folder, 'item'), 'modified tomorrow')
  expect(await read()).toEqual(UNCERTAIN)
  expect(prompts()).toBe(3)
})
