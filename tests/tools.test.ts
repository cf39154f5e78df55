import { spawnSync, type SpawnSyncReturns } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { makeFolder } from './support/repos.ts'

const module = pathToFileURL(join(import.meta.dirname, '../scripts/tools.mjs')).href

/** What is said before a build on a system that has only these programs. */
function buildWith(platform: string, programs: Readonly<Record<string, string>>): SpawnSyncReturns<string> {
  const folder = makeFolder(
    Object.fromEntries(Object.entries(programs).map(([name, does]) => [name, `#!/bin/sh\n${does}\n`])),
  )
  for (const name of Object.keys(programs)) chmodSync(join(folder, name), 0o755)
  const script = `
    Object.defineProperty(process, 'platform', { value: '${platform}' })
    import(${JSON.stringify(module)}).then(({ needTools }) => needTools('build'))`
  return spawnSync(process.execPath, ['-e', script], { env: { PATH: folder }, encoding: 'utf8' })
}

test.each([
  ['no tools', 'exit 1', 'exit 2', 'xcode-select --install'],
  ['old tools', 'exit 0', 'echo git version 2.37.1', 'Software Update'],
  [
    'an unread licence',
    'exit 0',
    'echo You have not agreed to the Xcode license >&2; exit 69',
    'not agreed to the Xcode',
  ],
])('a Mac with %s is told what helps', (_what, select, git, advice) => {
  const { status, stderr } = buildWith('darwin', { 'xcode-select': select, git })
  expect(status).toBe(1)
  expect(stderr).toContain(advice)
  expect(stderr.includes('xcode-select')).toBe(advice.includes('xcode-select'))
})

test('who has the newest git of an old system is told where to find a newer one', () => {
  const { stderr } = buildWith('linux', { git: 'echo git version 2.34.1', 'apt-get': 'exit 0' })
  expect(stderr).toContain('apt-get install -y git')
  expect(stderr).toContain('kIVO needs git 2.38 or newer, and this is git version 2.34.1.')
})
