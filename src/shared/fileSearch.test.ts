/*
 * Runs findMentionAt with the caret behind the last character, so a query that is found reaches
 * the text's end.
 */
import { expect, test } from 'vitest'
import { findMentionAt } from './fileSearch.ts'

test.each([
  ['@', { start: 0, query: '' }],
  ['see @src/a', { start: 4, query: 'src/a' }],
  ['(@a', { start: 1, query: 'a' }],
  ['`@a', { start: 1, query: 'a' }],
  ['me@example.org', null],
  ['@a b', null],
  ['none', null],
])('%j', (text, mention) => {
  expect(findMentionAt(text, text.length)).toEqual(mention)
})
