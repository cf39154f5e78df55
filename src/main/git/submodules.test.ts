import { chmodSync, existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  makeEmptyRepo,
  makeFolder,
  makeRepo,
  makeWorktree,
  openRepo,
  type TestRepo,
} from '../../../tests/support/repos.ts'
import { captureReviewContext, validateReviewContext } from '../review/reviewContext.ts'
import { unsavedSubmodules } from './submodules.ts'
import { diffSummary } from './taskDiff.ts'
import { commitAll } from './worktrees.ts'

function withSubmodule(): TestRepo {
  const repo = makeRepo({ a: '1' })
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo({ f: '1' }).path, 'lib')
  repo.commit('Submodule')
  return repo
}

test('no settings are followed that an agent has put in place of a submodule', async () => {
  process.env['KIVO_USER_DATA'] = makeFolder()
  const repo = withSubmodule()
  const task = makeWorktree(repo)
  const traces = makeFolder()
  const lib = makeEmptyRepo(join(task.path, 'lib'))
  lib.commit('Made up', { f: '1', '.gitattributes': '* filter=any' })
  lib.git('update-index', '--fsmonitor')
  lib.git('config', 'core.fsmonitor', `touch ${traces}/fsmonitor; false`)
  lib.git('config', 'filter.any.clean', `touch ${traces}/filter; cat`)
  const hook = join(lib.path, '.git/hooks/post-index-change')
  writeFileSync(hook, `#!/bin/sh\ntouch ${traces}/hook\n`)
  chmodSync(hook, 0o755)
  const change = (text: string): void => {
    task.write({ a: text, 'lib/f': text })
    // Git looks into files that may have changed.
    utimesSync(join(lib.path, 'f'), 1, 1)
  }

  change('2')
  expect(await commitAll(task.path, 'Work')).toBe(true)
  expect(task.git('ls-tree', 'HEAD', 'lib')).toContain(lib.git('rev-parse', 'HEAD'))
  const review = await captureReviewContext(repo.path, task.path, undefined, [])
  await validateReviewContext(review)
  change('3')
  expect((await diffSummary(repo.path, task.path)).files.map(({ path }) => path)).toEqual(['a', 'lib'])
  expect(await commitAll(task.path, 'More')).toBe(true)
  expect(await unsavedSubmodules(task.path)).toEqual(['lib'])
  expect(readdirSync(traces)).toEqual([])
})

test('a commit takes in what a submodule has come to, and files in place of it', async () => {
  const task = makeWorktree(withSubmodule())
  task.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init')
  const lib = openRepo(join(task.path, 'lib'))
  lib.commit('Further', { f: '2' })
  expect(await commitAll(task.path, 'Further')).toBe(true)
  expect(task.git('ls-tree', 'HEAD', 'lib')).toContain(lib.git('rev-parse', 'HEAD'))
  task.git('rm', '--quiet', '-rf', 'lib')
  task.write({ 'lib/own': '1' })
  expect(existsSync(join(task.path, 'lib/.git'))).toBe(false)
  expect(await commitAll(task.path, 'Own')).toBe(true)
  expect(task.git('ls-tree', '-r', '--name-only', 'HEAD')).toContain('lib/own')
})
