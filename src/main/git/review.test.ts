import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder, makeRepo, makeWorktree } from '../../../tests/support/repos.ts'
import { reviewGit, reviewGitToFile, reviewGitUpTo, reviewRange } from './review.ts'

test('a review range runs from the fork to the task’s last commit', async () => {
  const repo = makeRepo()
  const baseCommit = repo.git('rev-parse', 'HEAD')
  const tree = makeWorktree(repo)
  const headCommit = tree.commit('Task', { a: '1' })
  tree.git('checkout', '--quiet', '--detach')
  repo.commit('Main', { b: '1' })
  expect(await reviewRange(repo.path, tree.path)).toEqual({ baseCommit, headCommit })
})

test('readers take paths literally and keep no more than asked', async () => {
  const repo = makeRepo({ 'é*': 'äöü', éa: '' })
  expect(await reviewGit(repo.path, ['ls-files', '--', 'é*'])).toBe('é*\n')
  expect(await reviewGitUpTo(repo.path, ['show', 'HEAD:é*'], 3)).toEqual({ exceeds: false, output: 'äöü' })
  expect(await reviewGitUpTo(repo.path, ['show', 'HEAD:é*'], 2)).toEqual({ exceeds: true, totalChars: 3 })
  const file = join(makeFolder(), 'packet')
  writeFileSync(file, 'header\n')
  await reviewGitToFile(repo.path, ['show', 'HEAD:é*'], file)
  expect(readFileSync(file, 'utf8')).toBe('header\näöü')
})

test('a git that fails is told with its status', async () => {
  const repo = makeRepo()
  const message = /^Read-only review Git failed \(128\): fatal: /
  await expect(reviewGit(repo.path, ['show', 'none'])).rejects.toThrow(message)
  await expect(reviewGitUpTo(repo.path, ['show', 'none'], 1)).rejects.toThrow(message)
  await expect(reviewGitToFile(repo.path, ['show', 'none'], join(repo.path, 'out'))).rejects.toThrow(message)
  await expect(reviewGit(join(repo.path, 'none'), ['status'])).rejects.toThrow('ENOENT')
})
