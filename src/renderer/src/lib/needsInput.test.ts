/*
 * Checks how a status text is parted into question and request, and how the question shrinks to
 * one plain line. Both work on strings alone, so tables of input and expected output are enough.
 */
import { expect, test } from 'vitest'
import { needsInputPreview, splitNeedsInputText } from './needsInput.ts'

// With "You asked:" after the first marker, that marker parts the text; the last one would cut
// into the quoted round. A marker with nothing after it is removed, but leaves label and text
// null.
test.each([
  ['Which port?', 'Which port?', null, null],
  ['Which port?\r\n\r\nFollow-up request: use TLS', 'Which port?', 'Follow-up request', 'use TLS'],
  ['Which port?\n\nPlan revision request:', 'Which port?', null, null],
  [
    // Answered twice: the quoted question holds the marker of the first round.
    'And the host?\n\nFollow-up request: You asked:\nWhich port?\n\nFollow-up request: use TLS\n\nThe user answered: 80',
    'And the host?',
    'Follow-up request',
    'You asked:\nWhich port?\n\nFollow-up request: use TLS\n\nThe user answered: 80',
  ],
  [
    'How wide?\n\nFollow-up request: use TLS\n\nYou asked:\nWhich port?\n\nFollow-up request: use TLS\n\nThe user answered: 80',
    'How wide?',
    'Follow-up request',
    'use TLS\n\nYou asked:\nWhich port?\n\nFollow-up request: use TLS\n\nThe user answered: 80',
  ],
  [null, '', null, null],
])('%j is the question %j', (text, question, contextLabel, contextText) => {
  expect(splitNeedsInputText(text)).toEqual({ question, contextLabel, contextText })
})

// The underscores of price_sheet_v2 stay, since emphasis has to start after a blank, a bracket or
// the line's start.
test.each([
  ['## May I?\n\n- run `npm test`\n- read [the docs](https://example.org)', 'May I? run npm test read the docs'],
  [
    '<needs_input>**Full** or _partial_ refund in price_sheet_v2?</needs_input>',
    'Full or partial refund in price_sheet_v2?',
  ],
  ['x\n\nFollow-up request: y', 'x'],
  ['', ''],
])('the preview of %j is one plain line', (text, preview) => {
  expect(needsInputPreview(text)).toBe(preview)
})

test('a long preview ends in an ellipsis, within its limit and not inside a character', () => {
  // One place of the 5 goes to the ellipsis; the 4 left hold "aaa ", whose blank is trimmed.
  expect(needsInputPreview('aaa bbb', 5)).toBe('aaa…')
  // The emoji takes two UTF-16 units, and the limit falls between them.
  expect(needsInputPreview('aa😀bbb', 4)).toBe('aa…')
  expect([needsInputPreview('abc', 1), needsInputPreview('abc', 0)]).toEqual(['…', ''])
})
