/*
 * Takes one worktree through a series of borrowings from a main checkout whose PHP packages change
 * in between. The steps build on each other: each starts from the `vendor` folder that the one
 * before has left.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, lstatSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeRepo, makeWorktree } from '../../../../tests/support/repos.ts'
import { borrowAllDependencies } from './repositoryPackages.ts'

test('a worktree gets copies of the PHP packages, until somebody installs others there', async () => {
  const main = makeRepo({ '.gitignore': 'vendor/\n', 'api/composer.json': '{}' })
  const worktree = makeWorktree(main)
  // Writes the same text as package list and as package, so the file read later tells whose
  // version is there.
  const install = (repo: typeof main, version: string): void =>
    repo.write({ 'api/vendor/composer/installed.json': version, 'api/vendor/acme/money.php': version })
  const borrowed = async (): Promise<string | null> => {
    // Gives the loan back at once. The file is read only after that, so the copies have to outlast
    // the return.
    await (
      await borrowAllDependencies(worktree.path, main.path, 60_000)
    )()
    return worktree.read('api/vendor/acme/money.php')
  }
  install(main, 'one')
  expect(await borrowed()).toBe('one')
  // `lstatSync` doesn't follow links, so a linked package would fail here.
  expect(lstatSync(join(worktree.path, 'api/vendor/acme')).isDirectory()).toBe(true)
  install(main, 'two')
  expect(await borrowed()).toBe('two')

  // Nothing is left of a copy that fails: it may have filled the disk.
  const pipe = join(main.path, 'api/vendor/pipe')
  // A named pipe among the packages makes the copying fail.
  execFileSync('mkfifo', [pipe])
  install(main, 'three')
  expect(await borrowed()).toBeNull()
  expect(existsSync(join(worktree.path, 'api/vendor'))).toBe(false)
  rmSync(pipe)
  install(main, 'two')
  expect(await borrowed()).toBe('two')

  // A copy that was cut short.
  worktree.write({ 'api/vendor/composer/installed.json': null, 'api/vendor/acme/money.php': 'tw' })
  expect(await borrowed()).toBe('two')
  // Both files now differ from the main checkout's "two", and borrowing has to leave them alone.
  install(worktree, 'the task’s own')
  expect(await borrowed()).toBe('the task’s own')
  expect(worktree.git('status', '--porcelain')).toBe('')
})
