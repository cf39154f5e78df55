/*
 * Checks the chat service at its edge, against a test database. One table feeds it malformed input
 * and expects a given message, one test looks at what creation stores, and a last table patches
 * stored schedules. Schedules for that last table are written straight to the database, so that
 * they can start in states which the service would not create on request.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import type { ChatSchedule } from '../../shared/types.ts'
import { createChatSchedule } from '../db/chatSchedules.ts'
import { chat } from './chat.ts'

useDatabase()

/**
 * Complete but for the project, which the cases add. The blanks around the title are there to be
 * trimmed.
 */
const schedule = { title: ' T ', prompt: 'P', mode: 'consult', spec: { kind: 'daily', time: '08:00' } }

// The calls are wrapped in functions because they throw at once, which expect can catch only when
// it makes the call itself.
test.each<[string, () => unknown, string]>([
  ['a blank id', () => chat.history('  '), 'Invalid projectId.'],
  ['a long id', () => chat.deleteConversation('p', 'x'.repeat(201)), 'Invalid conversationId.'],
  ['a long title', () => chat.createConversation('p', 'x'.repeat(121)), 'Title must contain at most 120 characters.'],
  ['a list for a record', () => chat.createSchedule([]), 'Invalid schedule input.'],
  [
    'a field too many',
    () => chat.createSchedule({ ...schedule, projectId: 'p', status: 'active' }),
    'Unknown schedule parameter.',
  ],
  [
    'a blank prompt',
    () => chat.createSchedule({ ...schedule, projectId: 'p', prompt: ' ' }),
    'Prompt must contain 1 to 8000 characters.',
  ],
  [
    'the past',
    () => chat.createSchedule({ ...schedule, projectId: 'p', spec: { kind: 'once', at: Date.now() - 1 } }),
    'Schedule must be in the future.',
  ],
  [
    'an internal kind',
    () => chat.createSchedule({ ...schedule, projectId: 'p', spec: { kind: 'onTaskSettled' } }),
    'Task settlement is an internal schedule.',
  ],
  ['a secret of two lines', () => chat.approve('a', { secret: 'a\nb' }), 'Invalid approval secret.'],
  ['a missing schedule', () => chat.removeSchedule('none'), 'Schedule not found.'],
])('refuses %s', (_what, call, message) => {
  expect(call).toThrow(message)
})

test('stores what it has checked, and nothing else', () => {
  const { id } = newProject()
  const spec = { kind: 'daily', time: '08:00' }
  // The status is not part of the input, yet the stored schedule is active.
  expect(chat.createSchedule({ ...schedule, projectId: id })).toMatchObject({ title: 'T', spec, status: 'active' })
  // The length counts after trimming: 121 blanks become an empty title and pass the limit of 120.
  expect(chat.createConversation(id, ' '.repeat(121))).toMatchObject({ title: '' })
})

// In order: what differs from an active schedule, the patch, and the fields or the refusal
// expected. An unchanged title 'T' does not count as an edit of an agent's schedule, so pausing
// goes through, while 'New' together with a status is refused.
test.each<[Partial<ChatSchedule>, object, object | string]>([
  [{}, { status: 'paused' }, { status: 'paused' }],
  [{ status: 'paused' }, { status: 'active' }, { status: 'active' }],
  [{}, { title: 'New' }, { title: 'New', status: 'active' }],
  [{ status: 'finished' }, { title: 'New' }, 'Schedule cannot be edited.'],
  [{ purpose: 'follow_up' }, { prompt: 'New' }, 'Schedule cannot be edited.'],
  [{ purpose: 'follow_up' }, { status: 'paused' }, { status: 'paused' }],
  [{ status: 'finished' }, { status: 'paused' }, 'Only active schedules can be paused.'],
  [{ status: 'pending_approval' }, { status: 'active' }, 'Only paused schedules can be resumed.'],
  [{ createdBy: 'agent' }, { title: 'New' }, { title: 'New', status: 'pending_approval' }],
  [{ createdBy: 'agent' }, { title: 'T', status: 'paused' }, { status: 'paused' }],
  [
    { createdBy: 'agent' },
    { title: 'New', status: 'paused' },
    'Edited agent schedules require approval before changing status.',
  ],
])('a schedule with %j, changed by %j: %j', (stored, patch, expected) => {
  const { id } = createChatSchedule({
    projectId: newProject().id,
    title: 'T',
    prompt: 'P',
    spec: { kind: 'interval', everyMinutes: 60 },
    status: 'active',
    ...stored,
  })
  const update = (): ChatSchedule => chat.updateSchedule(id, patch)
  if (typeof expected === 'string') expect(update).toThrow(expected)
  else expect(update()).toMatchObject(expected)
})
