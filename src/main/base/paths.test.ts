/*
 * Exercises the path helpers on one real folder tree, built as the module loads and shared by the
 * tests, which only read it. Its links lead inside the root, outside of it, to nothing and to
 * themselves.
 */
import { symlinkSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { canonicalPath, entryAt, projectPath, targetAt } from './paths.ts'

const folder = makeFolder({ 'root/real/.keep': '', 'root/file': '', 'outside/.keep': '' })
symlinkSync('real', join(folder, 'root/link'))
symlinkSync('../outside', join(folder, 'root/out'))
symlinkSync('nowhere', join(folder, 'root/dangling'))
symlinkSync('circle', join(folder, 'root/circle'))

test('a canonical path follows links as far as the path exists', () => {
  expect(canonicalPath(join(folder, 'root/link/a/b/'))).toBe(join(folder, 'root/real/a/b'))
  expect(canonicalPath(relative(process.cwd(), join(folder, 'root/out')))).toBe(join(folder, 'outside'))
  expect(canonicalPath('/')).toBe('/')
  // The dangling link itself exists for `lstat`, so the walk upwards stops there and resolving it
  // fails.
  expect(() => canonicalPath(join(folder, 'root/dangling/a'))).toThrow('ENOENT')
  expect(() => canonicalPath(join(folder, 'root/file/a'))).toThrow('ENOTDIR')
})

test.each(['gone', 'gone/a', 'file/a', 'dangling/a', 'circle/a'])(
  'nothing is at %s, and to ask is no error',
  (path) => {
    expect(entryAt(join(folder, 'root', path))).toBeUndefined()
    expect(targetAt(join(folder, 'root', path))).toBeUndefined()
  },
)

// `link/a` comes back unresolved, and `..x` merely begins like a parent folder.
test.each(['.', 'new/deep', 'link/a', '..x'])('%s stays inside and keeps its own name', (path) => {
  expect(projectPath(join(folder, 'root'), path)).toBe(join(folder, 'root', path))
})

// By their texts `out` and `out/new` lie inside: only the comparison of real paths refuses them.
test.each(['', '/etc', 'a/../b', 'a\\..\\b', 'out', 'out/new'])('%j is refused', (path) => {
  const root = join(folder, 'root')
  expect(() => projectPath(root, path)).toThrow(
    `Resolve repository path failed in ${root} for ${path}: path must stay inside the project folder.`,
  )
})

test('a missing root is told as such', () => {
  expect(() => projectPath(join(folder, 'gone'), 'a')).toThrow(
    `The project folder ${join(folder, 'gone')} does not exist.`,
  )
})
