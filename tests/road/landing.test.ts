import { chmodSync, readdirSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createTask, updateTask } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { ApplyResult } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { type Files, makeRepo, makeWorktree, type TestRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/** Applies what a task has made of the newest commit. */
async function land(repo: TestRepo, projectId: string, title: string, files: Files): Promise<ApplyResult> {
  const branch = `kivo/${title}`
  const tree = makeWorktree(repo, branch)
  tree.commit('Task', files)
  const { id } = createTask({ projectId, title, description: 'Do it.' })
  updateTask(id, { repo: '.', worktreePath: tree.path, branch, column: 'review', runState: 'waiting' })
  return tasks.apply(id, { stash: true })
}

test('all tasks land beside a server that writes a tracked list anew whenever a source file comes', async () => {
  const listOf = (names: readonly string[]): string => names.map((name) => `${name}\nof src\n\n`).join('')
  const start = ['b', 'd', 'f', 'h', 'j', 'l', 'n']
  const repo = makeRepo({ ...Object.fromEntries(start.map((name) => [`src/${name}`, ''])), list: listOf(start) })
  const write = (): void => writeFileSync(join(repo.path, 'list'), listOf(readdirSync(join(repo.path, 'src')).sort()))
  const server = watch(join(repo.path, 'src'), write)
  onTestFinished(() => server.close())
  repo.write({ 'src/m': '' })
  await vi.waitFor(() => expect(repo.read('list')).toContain('m\n'), PATIENCE)

  const { id } = core.project(repo.path)
  for (const name of ['a', 'e', 'i']) {
    const list = listOf([...repo.git('ls-tree', '--name-only', 'HEAD:src').split('\n'), name].sort())
    expect(await land(repo, id, `list-${name}`, { [`src/${name}`]: '', list })).toMatchObject({ ok: true })
    expect(await land(repo, id, `other-${name}`, { other: name })).toMatchObject({ ok: true })
  }
  const whole = listOf(['a', 'b', 'd', 'e', 'f', 'h', 'i', 'j', 'l', 'm', 'n'])
  await vi.waitFor(() => expect(repo.read('list')).toBe(whole), PATIENCE)
  expect(repo.git('status', '--porcelain')).toBe(' M list\n?? src/m')
  expect(repo.git('stash', 'list')).toBe('')
})

test('of two who apply a task at once, the second learns that it has landed', async () => {
  const repo = makeRepo()
  const { path: worktreePath, commit } = makeWorktree(repo, 'kivo/once')
  commit('Task', { new: '1\n' })
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Once', description: 'Do it.' })
  updateTask(id, { repo: '.', worktreePath, branch: 'kivo/once', column: 'review', runState: 'waiting' })
  const told = { ok: false, reason: 'error', message: 'This task has already been applied.' }
  expect(await Promise.all([tasks.apply(id), tasks.apply(id)])).toMatchObject([{ ok: true }, told])
})

test('what the user was told of and has resolved stays as it is', async () => {
  const repo = makeRepo({ a: '1\n' })
  const { id } = core.project(repo.path)
  repo.write({ a: 'mine\n' })
  const told = {
    message: expect.stringContaining('with your own changes in a, or do it in an editor. The stash keeps a copy.'),
  }
  expect(await land(repo, id, 'first', { a: '2\n' })).toMatchObject(told)
  repo.commit('Merged by hand', { a: 'both\n' })
  expect(await land(repo, id, 'second', { b: '1\n' })).toMatchObject({ ok: true })
  expect([repo.read('a'), repo.git('status', '--porcelain')]).toEqual(['both\n', ''])
  expect(repo.git('stash', 'list').split('\n')).toHaveLength(1)
})

test('a merge that a hook refuses leaves nothing behind, also where the hook has set the user’s changes aside', async () => {
  const lines = Array.from({ length: 9 }, (_, at) => `${at}\n`)
  const repo = makeRepo({ a: lines.join('') })
  // As pre-commit does it before any check.
  const hook = 'git diff > .git/mine; git checkout -- .; git apply .git/mine; exit 1'
  repo.write({ '.git/hooks/pre-merge-commit': `#!/bin/sh\n${hook}\n`, a: `${lines.join('')}mine\n` })
  chmodSync(join(repo.path, '.git/hooks/pre-merge-commit'), 0o755)
  const { id } = core.project(repo.path, { applyStrategy: 'merge' })
  expect(await land(repo, id, 'refused', { a: `task\n${lines.join('')}`, b: '' })).toMatchObject({ ok: false })
  expect([repo.read('a'), repo.git('status', '--porcelain')]).toEqual([`${lines.join('')}mine\n`, ' M a'])
})
