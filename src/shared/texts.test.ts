/*
 * Checks that hidden characters in a text are written out while their ordinary use in scripts and
 * emoji stays as it is, and that file errors become readable sentences.
 */
import { readFileSync, renameSync } from 'node:fs'
import { expect, test } from 'vitest'
import { errorText, visibleText } from './texts.ts'

test.each<readonly [string, string]>([
  ['echo \u202Emr\u202C ~ # שלום', 'echo <U+202E>mr<U+202C> ~ # שלום'],
  ['rm\b\b\x1B[2K a\u00ADb \r c\r\n\td', 'rm<U+0008 ×2><U+001B>[2K a<U+00AD>b <U+000D> c\r\n\td'],
  [`ls${'\u00A0'.repeat(300)}; rm\u200D x${'\u{E0041}'.repeat(2)}`, 'ls <300 spaces> ; rm<U+200D> x<U+E0041 ×2>'],
  [`e${'\u0301'.repeat(60)}x`, `e${'\u0301'.repeat(5)} <55 more accents> x`],
  // Where such signs belong.
  ...['👩‍💻 ❤️ 👁️‍🗨️', 'می‌خواهم', 'क्‍ष', 'שָׁלוֹם', `a.ts${' '.repeat(60)}| 1 +`].map((text) => [text, text] as const),
])('%j can hide nothing: %j', (text, shown) => {
  // Repeats are counted in characters: two of U+E0041 take four UTF-16 units, yet show as ×2.
  expect(visibleText(text)).toBe(shown)
})

test.each([
  ['No such file or directory: /nowhere/it’s', () => readFileSync('/nowhere/it’s')],
  ['No such file or directory: /nowhere/a', () => renameSync('/nowhere/a', '/nowhere/b')],
])('of a file error the reason comes first: %s', (text, fail) => {
  // Without this, a call that throws nothing would pass unchecked.
  expect.assertions(1)
  try {
    fail()
  } catch (error) {
    expect(errorText(error)).toBe(text)
  }
})
