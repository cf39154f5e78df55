/*
 * Runs the preparation of repositories against real folders and git. The tests cover a new folder
 * that is prepared twice at once, places that must be refused with their contents kept, and what
 * counts as a fresh repository.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeEmptyRepo, makeFolder, makeRepo, makeWorktree, openRepo } from '../../../../tests/support/repos.ts'
import { isFreshRepo, prepareRepository, RepositoryPreparationError } from './newRepositories.ts'

test('a new folder becomes a repository with one empty commit, once', async () => {
  // The folder already holds a .DS_Store, which must not make it count as full.
  const folder = makeFolder({ 'apps/new/.DS_Store': '' })
  // Both calls want the same folder. Whichever comes second finds the repository and its commit,
  // so the log below shows one commit and not two.
  const [path] = await Promise.all([prepareRepository(folder, 'apps/new'), prepareRepository(folder, 'apps/new')])
  const repo = openRepo(join(folder, 'apps/new'))
  expect(path).toBe(repo.path)
  expect(repo.git('log', '--format=%s %D')).toBe('Initial commit HEAD -> main')
  expect(await isFreshRepo(path)).toBe(true)
  // Uses the same subject on purpose: the number of commits and the file must give it away, not
  // the message.
  repo.commit('Initial commit', { 'a.txt': '' })
  expect(await isFreshRepo(path)).toBe(false)
  // The project folder is no repository, so git fails there and the answer is false instead of an
  // error.
  expect(await isFreshRepo(folder)).toBe(false)
})

test('a place that holds anything else is left alone, and the user is asked', async () => {
  const folder = makeFolder({ 'full/a.txt': '', file: '', 'broken/.git': 'nothing' })
  makeEmptyRepo(join(folder, 'repo')).write({ 'a.txt': 'kept' })
  makeEmptyRepo(join(folder, 'outer'))
  const refusals = [
    ['full', 'Target folder contains files; choose another name'],
    ['file', 'Target path is not a directory; choose another name.'],
    ['broken', 'Target has invalid Git metadata'],
    ['repo', 'Repository has no commits but contains files or staged changes.'],
    ['outer/inner', `Parent ${join(folder, 'outer')} is already a repository`],
    ['a b', 'choose a new folder inside the project.'],
  ] as const
  for (const [path, message] of refusals) {
    const refused = prepareRepository(folder, path)
    await expect(refused).rejects.toBeInstanceOf(RepositoryPreparationError)
    await expect(refused).rejects.toThrow(`Prepare repository failed in ${join(folder, path)}: ${message}`)
  }
  // Refused while the path is resolved, before any lock is taken or folder made.
  await expect(prepareRepository(folder, '../out')).rejects.toThrow('path must stay inside the project folder')
  expect(openRepo(join(folder, 'repo')).read('a.txt')).toBe('kept')
  expect(existsSync(join(folder, 'outer/inner'))).toBe(false)
})

test('a worktree is no fresh repository just because it is new', async () => {
  expect(await isFreshRepo(makeWorktree(makeRepo()).path)).toBe(false)
})
