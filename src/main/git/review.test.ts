/*
 * Exercises the readers for reviews against small repositories built for each test. The readers
 * share one path: git is started with literal pathspecs, its output goes to a string, a bounded
 * string or a file, and an exit code other than 0 becomes a rejection. The tests check the commit
 * range, the exact text that comes back, the error message, and what happens when the process is
 * ended halfway.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { isAlive } from '../../../tests/support/processes.ts'
import { makeFolder, makeRepo, makeWorktree } from '../../../tests/support/repos.ts'
import { stopAllProcesses } from '../base/processes.ts'
import { reviewGit, reviewGitToFile, reviewGitUpTo, reviewRange } from './review.ts'

test('a review range runs from a task’s base to its last commit', async () => {
  const repo = makeRepo()
  const baseCommit = repo.git('rev-parse', 'HEAD')
  const tree = makeWorktree(repo)
  const headCommit = tree.commit('Task', { a: '1' })
  tree.git('checkout', '--quiet', '--detach')
  // Main moves on after the branch has left it, so the base must be the fork point and not main's
  // present head.
  repo.commit('Main', { b: '1' })
  expect(await reviewRange(repo.path, tree.path)).toEqual({ baseCommit, headCommit })
})

test('readers take paths literally and keep no more than asked', async () => {
  // As a pattern, `é*` would match both names; taken literally it matches one.
  const repo = makeRepo({ 'é*': 'äöü', éa: '' })
  expect(await reviewGit(repo.path, ['ls-files', '--', 'é*'])).toBe('é*\n')
  // The limit counts characters: `äöü` is 3 of them but 6 bytes, so 3 still fits and 2 does not.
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
  await expect(reviewGit(join(repo.path, 'none'), ['status'])).rejects.toThrow('does not exist')
})

test('quit ends a git that still reads, and does not take what it gave for the whole', async () => {
  const repo = makeRepo()
  const started = join(makeFolder(), 'started')
  const reading = reviewGit(repo.path, ['-c', `alias.slow=!echo half; echo $$ > '${started}'; sleep 600`, 'slow'])
  // The expectation is attached before the stop, so the rejection already has a handler when it
  // comes.
  const ended = expect(reading).rejects.toThrow(/^Read-only review Git failed/)
  // The shell creates the file before it writes the process id, so existence alone is not enough.
  await vi.waitUntil(() => existsSync(started) && readFileSync(started, 'utf8') !== '', PATIENCE)
  await stopAllProcesses(20_000)
  await ended
  expect(isAlive(Number(readFileSync(started, 'utf8')))).toBe(false)
})
