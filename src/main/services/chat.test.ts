import { expect, test, vi } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import type { ChatSchedule } from '../../shared/types.ts'
import { createChatSchedule } from '../db/chatSchedules.ts'
import { chat, type ChatPlanner, chatPlans } from './chat.ts'

useDatabase()

/** Answers with what it was asked, so that the tests see what got through the door. */
const assistant = new Proxy({} as ChatPlanner, {
  get: (_target, operation: string) =>
    operation === 'validateScheduleSpec' ? vi.fn() : (...args: unknown[]) => ({ operation, args }),
})
const plans = chatPlans(assistant)

const schedule = { title: ' T ', prompt: 'P', mode: 'consult', spec: { kind: 'daily', time: '08:00' } }

test.each<[string, () => unknown, string]>([
  ['a blank id', () => chat.history('  '), 'Invalid projectId.'],
  ['a long id', () => chat.deleteConversation('p', 'x'.repeat(201)), 'Invalid conversationId.'],
  ['a long title', () => chat.createConversation('p', 'x'.repeat(121)), 'Title must contain at most 120 characters.'],
  ['a list for a record', () => plans.createSchedule([]), 'Invalid schedule input.'],
  [
    'a field too many',
    () => plans.createSchedule({ ...schedule, projectId: 'p', status: 'active' }),
    'Unknown schedule parameter.',
  ],
  [
    'a blank prompt',
    () => plans.createSchedule({ ...schedule, projectId: 'p', prompt: ' ' }),
    'Prompt must contain 1 to 8000 characters.',
  ],
  [
    'the past',
    () => plans.createSchedule({ ...schedule, projectId: 'p', spec: { kind: 'once', at: Date.now() - 1 } }),
    'Schedule must be in the future.',
  ],
  [
    'an internal kind',
    () => plans.createSchedule({ ...schedule, projectId: 'p', spec: { kind: 'onTaskSettled' } }),
    'Task settlement is an internal schedule.',
  ],
  ['a secret of two lines', () => plans.approve('a', { secret: 'a\nb' }), 'Invalid approval secret.'],
  ['a missing schedule', () => plans.removeSchedule('none'), 'Schedule not found.'],
])('refuses %s', (_what, call, message) => {
  expect(call).toThrow(message)
})

test('hands on what it has checked, and nothing else', () => {
  expect(plans.createSchedule({ ...schedule, projectId: 'p' })).toEqual({
    operation: 'createSchedule',
    args: ['p', { title: 'T', prompt: 'P', spec: { kind: 'daily', time: '08:00' }, mode: 'consult' }, 'user'],
  })
  expect(chat.createConversation(newProject().id, ' '.repeat(121))).toMatchObject({ title: '' })
})

test.each<[Partial<ChatSchedule>, object, string]>([
  [{}, { status: 'paused' }, 'pauseSchedule'],
  [{ status: 'paused' }, { status: 'active' }, 'resumeSchedule'],
  [{}, { title: 'New' }, 'updateSchedule'],
  [{ status: 'finished' }, { title: 'New' }, 'Schedule cannot be edited.'],
  [{ purpose: 'follow_up' }, { prompt: 'New' }, 'Schedule cannot be edited.'],
  [{ purpose: 'follow_up' }, { status: 'paused' }, 'pauseSchedule'],
  [{ status: 'finished' }, { status: 'paused' }, 'Only active schedules can be paused.'],
  [{ status: 'pending_approval' }, { status: 'active' }, 'Only paused schedules can be resumed.'],
  [{ createdBy: 'agent' }, { title: 'T', status: 'paused' }, 'pauseSchedule'],
  [
    { createdBy: 'agent' },
    { title: 'New', status: 'paused' },
    'Edited agent schedules require approval before changing status.',
  ],
])('a schedule with %j, changed by %j: %s', (stored, patch, expected) => {
  const { id } = createChatSchedule({
    projectId: newProject().id,
    title: 'T',
    prompt: 'P',
    spec: { kind: 'interval', everyMinutes: 60 },
    status: 'active',
    ...stored,
  })
  const update = (): string => (plans.updateSchedule(id, patch) as unknown as { operation: string }).operation
  if (expected.includes(' ')) expect(update).toThrow(expected)
  else expect(update()).toBe(expected)
})
