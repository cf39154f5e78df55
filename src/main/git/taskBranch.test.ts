import { expect, test } from 'vitest'
import { makeRepo, makeWorktree } from '../../../tests/support/repos.ts'
import { returnToBranch } from './taskBranch.ts'

test.each([
  ['a branch of its own', ['checkout', '-b', 'mine'], 'mine'],
  ['no branch', ['checkout', '--detach'], 'HEAD'],
  ['a branch with other commits', ['checkout', 'develop'], undefined],
  ['a branch that began elsewhere', ['checkout', '-b', 'mine', 'develop'], undefined],
])('work on %s', async (_place, leave, left) => {
  const repo = makeRepo()
  repo.git('checkout', '-b', 'develop')
  repo.commit('Not for this task', { 'develop.txt': 'x\n' })
  repo.git('checkout', 'main')
  const worktree = makeWorktree(repo, 'kivo/task')
  worktree.git(...leave)
  worktree.commit('Work', { 'work.txt': 'x\n' })
  worktree.write({ 'more.txt': 'x\n' })

  expect(await returnToBranch(worktree.path, 'kivo/task')).toBe(left)
  const landed = left === undefined ? 'Initial commit' : 'Work\nInitial commit'
  expect(repo.git('log', '--format=%s', 'kivo/task')).toBe(landed)
  expect(worktree.git('status', '--porcelain')).toBe('?? more.txt')
})
