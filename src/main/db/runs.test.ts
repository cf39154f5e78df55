/*
 * Checks the run queries and run events against a database: which earlier attempt of a session is
 * found, and what subscribers hear.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { type BusEvent, subscribe } from '../events.ts'
import { sql } from './open.ts'
import {
  addRunEvent,
  createRun,
  latestSessionAttempt,
  listRunEvents,
  sessionAccount,
  setRunAccount,
  updateRun,
} from './runs.ts'
import { createTask, removeTask } from './tasks.ts'

useDatabase()

const worker = { role: 'worker', provider: 'claude', model: 'm' } as const

test('finds the newest attempt in an agent session, with its account and last figures', () => {
  const task = createTask({ projectId: newProject().id, title: 't', description: '' })
  const attempt = (accountId: string | null): string => {
    const { id } = createRun({ taskId: task.id, ...worker })
    updateRun(id, { cliSessionId: 's', status: 'succeeded' })
    setRunAccount(id, accountId)
    return id
  }
  const [first, second] = [attempt(null), attempt('work')]
  // Gives both runs the same start, so that only the order of insertion can make the second one
  // the newest.
  sql('UPDATE runs SET started_at = 1').run()
  addRunEvent(first, task.id, { type: 'attempt_metrics', turn: 1 })
  addRunEvent(first, task.id, { type: 'attempt_metrics', turn: 2 })
  // Newer than both metrics events and quoting their type inside its text, yet it must not be
  // taken for one: turn 2 is expected below.
  addRunEvent(first, task.id, { type: 'text', text: '"type":"attempt_metrics"' })

  const find = (excluded?: string) => latestSessionAttempt(task.id, 'worker', 'claude', 'm', 's', excluded)
  expect(find()).toEqual({ run: expect.objectContaining({ id: second }), accountId: 'work' })
  expect(find(second)).toMatchObject({ run: { id: first }, accountId: null, metrics: { turn: 2 } })
  expect(latestSessionAttempt(task.id, 'reviewer', 'claude', 'm', 's')).toBeNull()
  expect(sessionAccount(task.id, 'claude', 's')).toBe('work')
  setRunAccount(second, null)
  // Null means that the session exists without an account; the undefined below means that no run
  // has that session.
  expect(sessionAccount(task.id, 'claude', 's')).toBeNull()
  expect(sessionAccount(task.id, 'claude', 'another')).toBeUndefined()
})

test('announces run events with their task and project; a run goes with its task', () => {
  const { id: projectId } = newProject()
  const task = createTask({ projectId, title: 't', description: '' })
  const run = createRun({ taskId: task.id, ...worker })
  // Subscribed only after the run was created, so the event of its creation is not among those
  // seen.
  const seen: BusEvent[] = []
  const end = subscribe((event) => seen.push(event))
  const stored = addRunEvent(run.id, task.id, { type: 'text', text: 'hello' })
  expect(listRunEvents(run.id)).toEqual([stored])
  removeTask(task.id)
  // The run went with its task, so the update throws. The subscription is still open here: the
  // exact list below shows that the failed update published nothing.
  expect(() => updateRun(run.id, { status: 'failed' })).toThrow()
  end()
  expect(seen).toMatchObject([
    { type: 'runEvent', payload: { ...stored, taskId: task.id }, projectId },
    { type: 'taskRemoved' },
  ])
})
