/*
 * Checks how questions in an agent's text are found, sorted into permission or plain question, and
 * shown without their tags. Tables cover the sorting and the choice of the last question; single
 * tests cover broken tags and very long input.
 */
import { expect, test } from 'vitest'
import { extractNeedsInput, isPermissionQuestionText, stripNeedsInputTags } from './needsInput.ts'

// The last two rows stand on both sides of the limit of 400: "Can I " and "?" add 7 characters, so
// 394 makes 401 and 393 makes 400.
test.each([
  ['Can I delete the generated build folder?', true],
  ['**Can I restore the old file?**', true],
  ['Is it all right\nif I fetch https://example.org/?q=1 first?', true],
  ['<needs_input>May I install it?</needs_input>', true],
  ['Should I delete the generated build folder?', false],
  ['Can I use tabs or spaces?', false],
  ['Can I take option 2?', false],
  ['Can I do it? Really?', false],
  ['Can I do it.', false],
  ['Can I do it\n- now?', false],
  [`Can I ${'x'.repeat(394)}?`, false],
  [`Can I ${'x'.repeat(393)}?`, true],
])('%j can be answered with one yes: %s', (text, permission) => {
  expect(isPermissionQuestionText(text)).toBe(permission)
})

test.each([
  ['<needs_input>First?</needs_input> and <NEEDS_INPUT>Second\r\nline</NEEDS_INPUT>', 'Second\nline', 'question'],
  ['<needs_input>Kept</needs_input><needs_input> </needs_input>', 'Kept', 'question'],
  ['<needs_input kind="permission">Go on</needs_input>', 'Go on', 'permission'],
  ['<needs_input permission=true>Go on</needs_input>', 'Go on', 'permission'],
  ['<needs_input kind=permissions>Go on</needs_input>', 'Go on', 'question'],
  ['<needs_input>Can I push?</needs_input>', 'Can I push?', 'permission'],
])('the last question in %j counts', (text, question, kind) => {
  expect(extractNeedsInput(text)).toEqual({ question, kind })
})

test('a text without a question has none, and loose tags are not shown', () => {
  // The first block is empty and skipped, the second never closes.
  expect(extractNeedsInput('<needs_input></needs_input> <needs_input>open')).toBeNull()
  expect(stripNeedsInputTags('a <needs_input kind="x"> b </needs_input> c </needs_input><needs_input >')).toBe('a b c ')
})

test('thousands of tags without an end hold nobody up', () => {
  // Looked at anew from each tag, this takes minutes.
  const text = '<needs_input '.repeat(100_000)
  expect(extractNeedsInput(`${text}>`)).toBeNull()
  // Compared as a boolean, so a failure does not print 1.3 million characters.
  expect(stripNeedsInputTags(text) === text).toBe(true)
})
