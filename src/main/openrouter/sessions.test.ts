import { expect, test } from 'vitest'
import {
  type ChatMessage,
  enforceCumulativeImageLimit,
  imagePart,
  sanitizeMessagesForChat,
  textPart,
} from './messages.ts'
import { compactMessagesForStorage } from './sessions.ts'

const user = (content: unknown): ChatMessage => ({ role: 'user', content })
const calls = (ids: string, content: string | null = null): ChatMessage => ({
  role: 'assistant',
  content,
  tool_calls: Array.from(ids, (id) => ({ id })),
})
const result = (id: string, content = 'ok'): ChatMessage => ({ role: 'tool', tool_call_id: id, content })
const interrupted = (id: string): ChatMessage => result(id, 'Tool execution was interrupted before completion.')

test.each<[what: string, messages: readonly unknown[], sound: readonly unknown[]]>([
  ['missing results', [calls('abc'), result('b')], [calls('abc'), result('b'), interrupted('a'), interrupted('c')]],
  [
    'no results',
    [calls('a'), calls('b', 'Look'), user('Go on')],
    [{ role: 'assistant', content: 'Look' }, user('Go on')],
  ],
  ['results of nothing', [result('a'), user('x'), result('b'), null], [user('x')]],
  ['foreign and double results', [calls('a'), result('b'), result('a'), result('a', 'x')], [calls('a'), result('a')]],
])('a kept conversation can be gone on with: %s', (_what, messages, sound) => {
  expect(sanitizeMessagesForChat(messages)).toEqual(sound)
})

test('only the newest images stay', () => {
  const [one, two, three] = ['1', '2', '3'].map(imagePart) as [object, object, object]
  const note = textPart('[earlier image omitted to stay within 10-image limit]')
  const messages = [user([textPart('Two'), one, two]), user('Text'), user([three])]
  expect(enforceCumulativeImageLimit(messages, 2)).toEqual([user([textPart('Two'), note, two]), ...messages.slice(1)])
  expect(enforceCumulativeImageLimit(messages, 3)).toBe(messages)
})

test('what is too long to keep loses its oldest messages, each call with its results', () => {
  const system = { role: 'system', content: 'Rules' }
  const messages = [
    system,
    user('First'),
    calls('ab'),
    result('a'),
    result('b'),
    calls('c'),
    result('c', 'ü'.repeat(50)),
  ]
  const kept = (limit: number): unknown => JSON.parse(compactMessagesForStorage(messages, limit))
  const size = Buffer.byteLength(JSON.stringify(messages))
  expect(kept(size)).toEqual(messages)
  expect(kept(size - 1)).toEqual([system, ...messages.slice(2)])
  expect(kept(size - 60)).toEqual([system, ...messages.slice(5)])
  expect(kept(1)).toEqual([system, ...messages.slice(5)])
})
