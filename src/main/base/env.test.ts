/*
 * Checks how PATH is taken from a login shell, and which variables and cache folders agents and
 * terminals get. Small scripts play the user's shell through SHELL. The tested code reads and
 * changes process.env itself, so its content is copied before each test and put back afterwards.
 */
import { chmodSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import { agentEnv, agentNpmCache, hasCdPath, loadShellPath, stripPackageManagerEnv, terminalEnv } from './env.ts'
import { privateTempRoot } from './privateTemp.ts'

let before: NodeJS.ProcessEnv
beforeEach(() => (before = { ...process.env }))
afterEach(() => {
  // Without this, variables that a test has added would survive, as assigning the copy only sets
  // names.
  for (const name of Object.keys(process.env)) delete process.env[name]
  Object.assign(process.env, before)
})

const extra = `/opt/homebrew/bin:/usr/local/bin:${join(homedir(), '.local/bin')}`

/**
 * The script is called with -ilc and the command, so eval "$2" runs the printf that reports PATH
 * and CDPATH. "/kept" in a result shows that the shell's own PATH was not taken.
 */
function useShell(script: string): void {
  const shell = join(mkdtempSync(join(tmpdir(), 'env-')), 'shell')
  writeFileSync(shell, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  process.env['SHELL'] = shell
  process.env['PATH'] = '/kept'
}

test('takes PATH from between the markers, after any greeting', async () => {
  // The relative folders and the second /one go, which leaves /one:/two.
  useShell('echo Welcome; PATH=/one::./node_modules/.bin:/two:/one:bin; eval "$2"')
  await loadShellPath()
  expect(process.env['PATH']).toBe(`/one:/two:${extra}`)
  expect(hasCdPath()).toBe(false)
  useShell('CDPATH=/three; eval "$2"')
  await loadShellPath()
  expect(hasCdPath()).toBe(true)
  expect(process.env['CDPATH']).toBeUndefined()
})

test('leaves the session alone that a Mac keeps for the terminal we were started from', async () => {
  // PATH becomes /one only if the variable reaches the shell; otherwise /kept would be reported.
  useShell('[ "$SHELL_SESSIONS_DISABLE" = 1 ] && PATH=/one; eval "$2"')
  await loadShellPath()
  expect(process.env['PATH']).toBe(`/one:${extra}`)
  expect(terminalEnv()).not.toHaveProperty('SHELL_SESSIONS_DISABLE')
})

test('does not wait for a job that the shell leaves in the background', async () => {
  useShell('PATH=/one:$PATH; while [ -e "$0" ]; do sleep 0.05; done & eval "$2"')
  // The background loop needs sleep, which /kept would not provide.
  process.env['PATH'] = '/usr/bin:/bin'
  await loadShellPath(PATIENCE.timeout)
  expect(process.env['PATH']).toBe(`/one:/usr/bin:/bin:${extra}`)
  // Ends the loop, which runs as long as the script's file exists.
  rmSync(process.env['SHELL']!)
})

// The first reports a PATH, but its exit status of 1 discards it; the second ends only through
// SIGKILL after the 500 ms.
test.each([
  ['fails', 'eval "$2"; exit 1'],
  ['hangs and ignores the polite signal', 'trap "" TERM; while :; do :; done'],
])('keeps PATH when the shell %s', async (_what, script) => {
  useShell(script)
  await loadShellPath(500)
  expect(process.env['PATH']).toBe(`/kept:${extra}`)
})

test('drops what a package manager adds, in any spelling, and keeps the user’s settings', () => {
  const kept = { npm_config_registry: 'r', NPM_CONFIG_CAFILE: 'c', PATH: 'p' }
  // The last name is lowercased and its hyphen becomes an underscore, so it matches
  // frozen_lockfile too.
  const env = {
    ...kept,
    INIT_CWD: '/',
    NPM_LIFECYCLE_EVENT: 'start',
    npm_package_name: 'x',
    pnpm_config_frozen_lockfile: 'true',
    'NPM_CONFIG_FROZEN-LOCKFILE': 'true',
  }
  expect(stripPackageManagerEnv(env)).toEqual(kept)
})

test.skipIf(process.platform === 'darwin')('agents run no programs from a cache in which others can write', () => {
  process.env['TMPDIR'] = makeFolder()
  const own = agentNpmCache()
  expect(statSync(own).mode & 0o777).toBe(0o700)
  // Others may now write to it (0o777 & 0o022 is not 0), so the private folder is used instead.
  chmodSync(own, 0o777)
  expect(agentNpmCache()).toBe(join(privateTempRoot(), 'kivo-npm-cache'))
  rmSync(own, { recursive: true })
  symlinkSync(makeFolder(), own)
  expect(agentNpmCache()).toBe(join(privateTempRoot(), 'kivo-npm-cache'))
})

test('agents see no provider key, terminals see the user’s environment', () => {
  Object.assign(process.env, {
    OPENAI_API_KEY: 'k',
    CODEX_ACCESS_TOKEN: 't',
    CLAUDECODE: '1',
    KIVO_RT_X: '1',
    KIVO_USER_DATA: '/d',
  })
  delete process.env['npm_config_cache']
  // An empty value does not count as a chosen cache, so agents still get their own.
  process.env['NPM_CONFIG_CACHE'] = ''
  const agent = agentEnv()
  expect(agent).not.toHaveProperty('OPENAI_API_KEY')
  expect(agent).not.toHaveProperty('CODEX_ACCESS_TOKEN')
  expect(agent).not.toHaveProperty('CLAUDECODE')
  expect(agent['npm_config_cache']).toContain(join(tmpdir(), 'kivo-npm-cache'))
  const terminal = terminalEnv()
  expect(terminal).toMatchObject({ OPENAI_API_KEY: 'k', KIVO_USER_DATA: '/d', TERM: 'xterm-256color' })
  expect(terminal).not.toHaveProperty('CLAUDECODE')
  expect(terminal).not.toHaveProperty('KIVO_RT_X')
})
