/*
 * Checks which private folders the Claude guard denies to the sandbox, using real folders under a
 * stubbed TMPDIR, and which ones it finds in the environment of a tool server.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { kivoPrivateSandboxDenies, mcpPrivateDirs } from './guard.ts'

afterEach(() => vi.unstubAllEnvs())

it('denies private temporary data, but not the folder the run works in', () => {
  const temp = mkdtempSync(join(tmpdir(), 'claude-guard-'))
  vi.stubEnv('TMPDIR', temp)
  // `kivo-mine` holds the run's root, so it can't be denied as a whole: its entries are looked at
  // one by one, which spares `project` and denies `notes`.
  const folders = ['kivo-other/data', 'kivo-mine/project/src', 'kivo-mine/notes', 'kivo-npm-cache', 'scratch']
  for (const path of folders) mkdirSync(join(temp, path), { recursive: true })
  const denied = kivoPrivateSandboxDenies(
    {
      contextFile: join(temp, 'kivo-guard', 'context.json'),
      script: '/hook',
      execPath: '/node',
      codexRules: '',
      codexHook: false,
      sandboxDenyWrite: [],
      sandboxAllowWrite: [],
      roots: [join(temp, 'kivo-mine/project')],
      cleanup: () => undefined,
    },
    [join(temp, 'kivo-mcp'), join(temp, 'elsewhere')],
  )
  // The real /tmp is searched too, so only paths below this test's folder are compared.
  const own = denied.filter((path) => path.startsWith(temp)).map((path) => path.slice(temp.length + 1))
  rmSync(temp, { recursive: true })
  expect(own.filter((name) => !name.startsWith('kivo-private-')).sort()).toEqual([
    'kivo-guard',
    'kivo-mcp',
    'kivo-mine/notes',
    'kivo-other',
  ])
})

it('finds the private folders that tool servers are given', () => {
  const env = {
    FILE: '/t/kivo-tools-1/context.json',
    FOLDER: '/t/kivo-out-2',
    AGAIN: '/t/kivo-out-2/x',
    OTHER: '/usr/bin',
  }
  // A value counts by its own name or its parent's: FILE gives its folder, and AGAIN gives the
  // same folder as FOLDER, which is listed once.
  expect(mcpPrivateDirs([{ name: 'a', transport: 'stdio', env, headers: {} }])).toEqual([
    '/t/kivo-tools-1',
    '/t/kivo-out-2',
  ])
})
