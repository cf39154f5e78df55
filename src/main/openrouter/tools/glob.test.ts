/*
 * Checks which paths globMatcher accepts, and that a dozen stars don't slow it down.
 */
import { expect, test } from 'vitest'
import { globMatcher } from './glob.ts'

test.each<[pattern: string, fits: readonly string[], fitsNot: readonly string[]]>([
  ['*.ts', ['a.ts', '.ts'], ['a.tsx', 'src/a.ts', 'a-ts']],
  ['src/**/*.ts', ['src/a.ts', 'src/x/y/a.ts'], ['a.ts', 'src/a.js', 'lib/src/a.ts']],
  ['**/test/**', ['test/a', 'x/test/a/b'], ['test', 'x/mytest/a']],
  ['**', ['a', 'a/b.c'], []],
  ['./a?c/[b].{js,ts}', ['abc/[b].{js,ts}', 'a👋c/[b].{js,ts}'], ['a/c/[b].{js,ts}', 'abc/b.js']],
  ['src\\*.md', ['src/README.md'], ['src\\README.md']],
  ['**/a*', ['a', 'x/ab'], ['xa', 'x/a/b']],
])('%s', (pattern, fits, fitsNot) => {
  const matches = globMatcher(pattern)
  // One comparison finds both errors: a path that should fit but is absent, and one that shouldn't
  // but is there.
  expect([...fits, ...fitsNot].filter(matches)).toEqual(fits)
})

test('many stars take no longer than few', () => {
  const name = 'a'.repeat(200)
  // The b at the end spoils the match only at the last character.
  expect(globMatcher('*a'.repeat(12))(`${name}b`)).toBe(false)
  expect(globMatcher('**/*a'.repeat(12))(`${name}b`)).toBe(false)
  expect(globMatcher('*a'.repeat(12))(name)).toBe(true)
})
