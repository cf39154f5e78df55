import { spawnSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { makeFolder } from './support/repos.ts'

const module = pathToFileURL(join(import.meta.dirname, '../scripts/tools.mjs')).href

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
  const programs = { 'xcode-select': select, git }
  const folder = makeFolder(
    Object.fromEntries(Object.entries(programs).map(([name, does]) => [name, `#!/bin/sh\n${does}\n`])),
  )
  for (const name of Object.keys(programs)) chmodSync(join(folder, name), 0o755)
  const script = `
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    import(${JSON.stringify(module)}).then(({ needTools }) => needTools('build'))`
  const { status, stderr } = spawnSync(process.execPath, ['-e', script], { env: { PATH: folder }, encoding: 'utf8' })
  expect(status).toBe(1)
  expect(stderr).toContain(advice)
  expect(stderr.includes('xcode-select')).toBe(advice.includes('xcode-select'))
})
