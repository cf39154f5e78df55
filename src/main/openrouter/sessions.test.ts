/*
 * Checks what is left of a conversation when it is repaired, shortened or forgotten. The first
 * tests work on plain message lists: tool calls and results must match up, older images give way
 * to notes, and a history that is too long loses messages from its start. The last one uses a
 * database and follows stored sessions until no run names them. Small builders make the messages,
 * with one letter as the id of each tool call.
 */
import { expect, test } from 'vitest'
import { useDatabase } from '../../../tests/support/database.ts'
import { sql } from '../db/open.ts'
import { createProject } from '../db/projects.ts'
import { createRun, updateRun } from '../db/runs.ts'
import { createTask, removeTask } from '../db/tasks.ts'
import {
  type ChatMessage,
  enforceCumulativeImageLimit,
  imagePart,
  sanitizeMessagesForChat,
  textPart,
} from './messages.ts'
import { compactMessagesForStorage, forgetSessions, persistSession } from './sessions.ts'

const folder = useDatabase()

const user = (content: unknown): ChatMessage => ({ role: 'user', content })
const calls = (ids: string, content: string | null = null): ChatMessage => ({
  role: 'assistant',
  content,
  tool_calls: Array.from(ids, (id) => ({ id })),
})
const result = (id: string, content = 'ok'): ChatMessage => ({ role: 'tool', tool_call_id: id, content })
const interrupted = (id: string): ChatMessage => result(id, 'Tool execution was interrupted before completion.')

// Missing results are filled in after those that exist. A turn whose calls have no result at all
// loses the calls, and vanishes if it had no text either.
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
  // Within the limit the very same array comes back, not a copy.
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
  // One byte too many costs the first user message, which frees 34 bytes with its comma. The
  // system message is passed over.
  expect(kept(size - 1)).toEqual([system, ...messages.slice(2)])
  // Those 34 bytes are not enough for 60, so the call "ab" goes too, together with both results.
  expect(kept(size - 60)).toEqual([system, ...messages.slice(5)])
  // No limit is small enough to remove the newest call and its result.
  expect(kept(1)).toEqual([system, ...messages.slice(5)])
})

test('what a model has read stays for as long as a run can go on with it', () => {
  const { id: projectId } = createProject('Read', folder())
  const { id: taskId } = createTask({ projectId, title: 'Read', description: '' })
  for (const role of ['worker', 'reviewer'] as const) {
    const run = createRun({ taskId, role, provider: 'openrouter', model: 'm' })
    updateRun(run.id, { cliSessionId: `openrouter:${role}` })
    // Named by nobody, as of a reply in the chat.
    for (const id of [role, run.id]) persistSession(id, 'm', [user('Source text')])
  }
  // A newer run without a session must not push out the one that the older worker run names.
  createRun({ taskId, role: 'worker', provider: 'openrouter', model: 'm' })
  const kept = (): readonly unknown[] => {
    // Forgets first, so each reading shows what survives the cleanup.
    forgetSessions()
    return sql('SELECT id FROM openrouter_sessions ORDER BY id').pluck().all()
  }
  expect(kept()).toEqual(['reviewer', 'worker'])
  // The runs that named the sessions belong to this task, so nothing holds the sessions once it is
  // gone.
  removeTask(taskId)
  expect(kept()).toEqual([])
})
