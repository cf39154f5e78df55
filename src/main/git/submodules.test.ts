import { chmodSync, existsSync, readdirSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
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
import { checks } from '../../../tests/support/beside.ts'
import { fakeGit } from '../../../tests/support/fakeGit.ts'
import { gitState } from '../chat/approvals/gitState.ts'
import { captureReviewContext, validateReviewContext } from '../review/reviewContext.ts'
import { applyToMain } from './landing/landing.ts'
import { mergeMainIntoWorktree } from './landing/mergeMain.ts'
import { discard, fileDiff, stage, unstage } from './repoActions.ts'
import { repoStatus } from './repos.ts'
import { fillSubmodules, unsavedSubmodules } from './submodules.ts'
import { diffSummary } from './taskDiff.ts'
import { commitAll } from './commitAll.ts'
import { besideRepository } from './worktrees/besideRepository.ts'

function withSubmodule(): TestRepo {
  const repo = makeRepo({ a: '1' })
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo({ f: '1' }).path, 'lib')
  repo.commit('Submodule')
  return repo
}

/** Puts a repository there whose settings name programs. Gives the folder in which each of them leaves a trace. */
function plantRepository(folder: string): { readonly lib: TestRepo; readonly traces: string } {
  const traces = makeFolder()
  const lib = makeEmptyRepo(folder)
  lib.commit('Made up', { f: '1', '.gitattributes': '* filter=any' })
  lib.git('update-index', '--fsmonitor')
  lib.git('config', 'core.fsmonitor', `touch ${traces}/fsmonitor; false`)
  lib.git('config', 'filter.any.clean', `touch ${traces}/filter; cat`)
  const hook = join(lib.path, '.git/hooks/post-index-change')
  writeFileSync(hook, `#!/bin/sh\ntouch ${traces}/hook\n`)
  chmodSync(hook, 0o755)
  return { lib, traces }
}

test('no settings are followed that an agent has put in place of a submodule', async () => {
  process.env['KIVO_USER_DATA'] = makeFolder()
  const repo = withSubmodule()
  const task = makeWorktree(repo)
  const { lib, traces } = plantRepository(join(task.path, 'lib'))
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
  task.git('add', 'a')
  task.write({ a: '2' })
  expect(await commitAll(task.path, 'Nothing')).toBe(true)
  expect(readdirSync(traces)).toEqual([])
})

test('nor when it appears there just before git looks', async () => {
  process.env['KIVO_USER_DATA'] = makeFolder()
  const task = makeWorktree(withSubmodule())
  const { lib, traces } = plantRepository(makeFolder())
  writeFileSync(join(lib.path, '.git/HEAD'), `${task.git('rev-parse', ':lib')}\n`)
  fakeGit(`case "$*" in *" add "*) cp -R '${lib.path}/.' '${task.path}/lib';; esac; exec "$GIT" "$@"`)
  task.write({ a: '2' })
  expect(await commitAll(task.path, 'Work')).toBe(true)
  expect(existsSync(join(task.path, 'lib/.git'))).toBe(true)
  expect(readdirSync(traces)).toEqual([])
})

test('nor when the user works in the project folder, or a task lands there', async () => {
  process.env['KIVO_USER_DATA'] = makeFolder()
  const repo = withSubmodule()
  const task = makeWorktree(repo)
  repo.git('submodule', '--quiet', 'deinit', '-f', 'lib')
  const { lib, traces } = plantRepository(join(repo.path, 'lib'))
  const change = (text: string): void => {
    repo.write({ a: text, new: text, 'lib/f': text })
    utimesSync(join(lib.path, 'f'), 1, 1)
  }

  change('2')
  expect((await repoStatus(repo.path)).files.map(({ path }) => path)).toEqual(['a', 'lib', 'new'])
  expect(await fileDiff(repo.path, { file: 'lib', staged: false, untracked: false })).toContain('+Subproject commit')
  await gitState(repo.path)
  for (const files of [['a', 'lib'], 'all'] as const) {
    await stage(repo.path, files)
    expect(repo.git('ls-files', '--stage', 'lib')).toContain(lib.git('rev-parse', 'HEAD'))
    await unstage(repo.path, 'all')
  }
  expect(await discard(repo.path, ['a'])).toMatchObject({ ok: true })

  const branch = 'kivo/work-abcde'
  const land = (strategy: 'merge' | 'squash'): ReturnType<typeof applyToMain> =>
    applyToMain({ repo: repo.path, worktree: task.path, branch, title: 'T', taskId: 't', strategy, stash: true })
  for (const strategy of ['merge', 'squash'] as const) {
    task.write({ [strategy]: '1' })
    change(strategy)
    expect(await land(strategy)).toMatchObject({ ok: true })
    expect([repo.read(strategy), repo.read('a'), repo.read('new')]).toEqual(['1', strategy, strategy])
  }
  const planted = plantRepository(join(task.path, 'lib'))
  task.write({ '.gitmodules': null })
  expect(await land('merge')).toMatchObject({ ok: false, message: expect.stringMatching(/\blib\b/) as string })
  expect([traces, planted.traces].flatMap((folder) => readdirSync(folder))).toEqual([])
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

test('a worktree gets the submodules that the user has filled, without any network, and no commit links back', async () => {
  const repo = withSubmodule()
  const address = repo.git('config', 'submodule.lib.url')
  for (const name of ['out', 'ahead']) {
    repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo({ f: '1' }).path, name)
  }
  repo.git('update-index', '--cacheinfo', `160000,${'1'.repeat(40)},ahead`)
  repo.git('commit', '--quiet', '-m', 'More')
  repo.git('submodule', '--quiet', 'deinit', 'out')
  renameSync(address, `${address}-gone`)
  const settings = repo.read('.git/config')
  const task = makeWorktree(repo)
  await fillSubmodules(repo.path, task.path)
  expect(['lib', 'out', 'ahead'].map((name) => readdirSync(join(task.path, name)))).toEqual([['.git', 'f'], [], []])
  expect(openRepo(join(task.path, 'lib')).git('remote', 'get-url', 'origin')).toBe(address)
  expect(repo.read('.git/config')).toBe(settings)

  await besideRepository(checks(task.path), () => Promise.resolve(task.write({ 'lib/built': '', 'lib/f': '2' })))
  expect(await unsavedSubmodules(task.path)).toEqual([])
  const lib = openRepo(join(repo.path, 'lib'))
  task.write({ 'lib/lib.o': 'built' })
  expect(await unsavedSubmodules(task.path)).toEqual(['lib'])
  lib.write({ 'lib.o': 'built by the user' })
  expect(await unsavedSubmodules(task.path)).toEqual([])
  lib.write({ 'lib.o': null })
  task.write({ 'lib/lib.o': null })
  const newer = lib.commit('Newer', { f: '2' })
  repo.git('add', 'lib')
  repo.git('commit', '--quiet', '-m', 'Take the newer one')
  expect(await mergeMainIntoWorktree(repo.path, task.path)).toEqual([])
  task.write({ a: 'task' })
  expect(await commitAll(task.path, 'Work')).toBe(true)
  expect(task.git('diff', '--name-only', 'main')).toBe('a')
  await fillSubmodules(repo.path, task.path)
  expect(openRepo(join(task.path, 'lib')).git('rev-parse', 'HEAD')).toBe(newer)
  expect(await unsavedSubmodules(task.path)).toEqual([])
})
