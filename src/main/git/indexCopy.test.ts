/*
 * Has `withFilesOf` take thousands of paths from a tree built with `git mktree`, in a real
 * repository.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { makeRepo } from '../../../tests/support/repos.ts'
import { withFilesOf } from './indexCopy.ts'

test('takes more files from another tree than a command line has room for', async () => {
  const { path, git } = makeRepo({ a: '1', b: '1' })
  const blob = git('rev-parse', 'HEAD:a')
  // Together about 3 MB of names.
  const names = Array.from({ length: 15_000 }, (_, n) => `${'x'.repeat(200)}${n}`)
  const input = names.map((name) => `100644 blob ${blob}\t${name}\n`).join('')
  const other = execFileSync('git', ['mktree'], { cwd: path, input, encoding: 'utf8' }).trim()
  const tree = await withFilesOf(path, 'HEAD', other, ['a', ...names])
  // `other` lacks `b`, which wasn't asked for and so stays as in HEAD: one file, one line.
  expect(git('diff', '--shortstat', other, tree)).toBe(' 1 file changed, 1 insertion(+)')
})
