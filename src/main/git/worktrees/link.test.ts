import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeRepo, makeWorktree } from '../../../../tests/support/repos.ts'
import { resolveGitDir } from '../run.ts'
import { relinkWorktree } from './link.ts'

test.each<[string, (index: string) => void]>([
  ['cut off', (index) => writeFileSync(index, 'DIRC')],
  ['full of zeros', (index) => writeFileSync(index, Buffer.alloc(200))],
  ['gone', (index) => rmSync(index)],
])('an index that is %s is built anew, and a merge goes on', async (_, damage) => {
  const repo = makeRepo({ '.gitignore': 'log\n', a: '1\n' })
  const worktree = makeWorktree(repo, 'kivo/task')
  worktree.write({ log: 'tracked all the same' })
  worktree.git('add', '--force', 'log')
  worktree.commit('Task', { a: '2\n' })
  repo.commit('Main', { a: '3\n' })
  expect(() => worktree.git('merge', 'main')).toThrow()
  const merging = worktree.git('rev-parse', 'MERGE_HEAD')
  damage(join(resolveGitDir(worktree.path), 'index'))

  await relinkWorktree(repo.path, worktree.path, 'kivo/task')
  expect(worktree.git('status', '--porcelain')).toBe(' M a')
  expect(worktree.git('rev-parse', 'MERGE_HEAD')).toBe(merging)
  expect(worktree.read('a')).toContain('<<<<<<< HEAD')
})
