import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { claudeCredentials } from './claudeLogin.ts'

afterEach(() => vi.unstubAllEnvs())

const LOGIN = '{"claudeAiOauth":{"accessToken":"t","organization":"Müller"}}'
const login = { accessToken: 't', organization: 'Müller' }

test.each([
  ['a login', `echo '${LOGIN.replace('ü', 'u')}'`, { login: { ...login, organization: 'Muller' }, uncertain: false }],
  ['a login with an umlaut', `echo ${Buffer.from(LOGIN).toString('hex')}`, { login, uncertain: false }],
  ['no login', 'exit 44', { login: null, uncertain: false }],
  ['a keychain that stays locked', 'exit 36', { login: null, uncertain: true }],
  ['a user who refuses', 'exit 128', { login: null, uncertain: true }],
])('a Mac’s keychain with %s', async (_what, security, expected) => {
  const folder = makeFolder()
  writeFileSync(join(folder, 'security'), `#!/bin/sh\n${security}\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  expect(await claudeCredentials(folder, 'darwin')).toEqual(expected)
})
