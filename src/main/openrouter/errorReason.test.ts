/*
 * Checks that errorReason passes on the provider's words and code, but neither the key nor what
 * the user wrote. The first table covers what must vanish and the second what must survive; the
 * last two tests cover quoting and the order of redacting and cutting.
 */
import { expect, test } from 'vitest'
import { errorReason } from './errorReason.ts'

const KEY = 'sk-or-v1-0123456789abcdef'
const redact = (text: string): string => text.replaceAll(KEY, '[redacted]')

const reasonOf = (error: unknown, ...said: readonly string[]): string =>
  errorReason({ error }, { messages: said.map((content) => ({ role: 'user', content })) }, redact)

// Texts under four characters aren't replaced but empty the whole message, so of "Flagged: no"
// only the code is left. A code that holds a user's word is dropped whole.
test.each<[what: string, error: unknown, said: readonly string[], reason: string]>([
  ['key', { message: `Bad key ${KEY}`, code: 401 }, ['Hello'], 'Bad key [redacted] (code: 401)'],
  ['text of the user', { message: 'Flagged: my secret plan' }, ['my secret plan'], 'Flagged: [redacted]'],
  ['text written as JSON', { message: String.raw`Flagged: "one\ntwo"` }, ['one\ntwo'], 'Flagged: "[redacted]"'],
  ['short text of the user', { message: 'Flagged: no', code: 'moderation' }, ['no'], 'code: moderation'],
  ['code with a text of the user', { message: 'Bad', code: 'plan-b' }, ['plan'], 'Bad'],
  ['control characters', { message: ' a\u0000\n\u009Fb ', code: 4.5 }, ['Hello'], 'a b'],
  ['no error', null, ['Hello'], ''],
])("tells nothing that is not the provider's own: %s", (_what, error, said, reason) => {
  expect(reasonOf(error, ...said)).toBe(reason)
})

const TOO_LONG = "This model's maximum context length is 8192 tokens. Shorten the user message."

test.each([
  ['the words of the protocol', ['Hello']],
  ['words that hold a short text of the user', ['ok', 'text', 'max']],
  ['what signs and spaces stand in', ['.', ' ', '\n', '{}']],
])("keeps the provider's own words: %s", (_what, said) => {
  const parts = said.map((text) => ({ type: 'text', text }))
  // "length" also stands in the message, but as a single word outside the private fields it isn't
  // taken for a text of the user.
  const parameters = { type: 'object', properties: { length: { type: 'string' } }, required: ['length'] }
  const request = {
    messages: [{ role: 'user', content: parts }],
    tools: [{ type: 'function', function: { name: 'Read', parameters } }],
  }
  const error = { message: TOO_LONG, code: 'context_length_exceeded' }
  expect(errorReason({ error }, request, redact)).toBe(`${TOO_LONG} (code: context_length_exceeded)`)
})

test('a word of the user is found wherever the provider quotes it', () => {
  const message = String.raw`Flagged: "Swordfish", "one\nSwordfish", Swordfish.`
  expect(reasonOf({ message }, 'Swordfish')).toBe(String.raw`Flagged: "[redacted]", "one\n[redacted]", [redacted].`)
})

test('a long message is cut only after everything private has left it', () => {
  // These are 500 characters. Replaced by 10, they leave room for 490 of the 600 that follow;
  // cutting first would have left none of those.
  const secret = 'word '.repeat(100)
  expect(reasonOf({ message: `${secret}${'x'.repeat(600)}` }, secret)).toBe(`[redacted]${'x'.repeat(490)}`)
})
