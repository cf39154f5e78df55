/*
 * Checks which changes of a task's run state give a notice and what its description says, by
 * calling `noticeOf` once for each row of a table.
 */
import { expect, test } from 'vitest'
import type { RunState, Task } from '../../../shared/types.ts'
import { noticeOf } from './announce.ts'

const task = { title: 'Title', statusText: null } as Task

// An empty status stays empty for `waiting`, because `??` replaces only null, and undefined means
// that there is no notice.
test.each<[RunState, RunState, string | null, string | undefined]>([
  ['running', 'waiting', null, 'Ready for your review'],
  ['running', 'waiting', '', ''],
  ['idle', 'waiting', 'Approved', undefined],
  ['running', 'needs_input', '**Which** port?\n\nFollow-up request: x', 'Which port?'],
  ['waiting', 'needs_input', null, 'The agent needs your input'],
  ['idle', 'failed', null, 'Failed'],
  ['failed', 'failed', 'Again', undefined],
  ['failed', 'running', 'Worker', undefined],
])('from %s to %s with the status %j tells %j', (before, runState, statusText, description) => {
  expect(noticeOf({ ...task, runState: before }, { ...task, runState, statusText })?.description).toBe(description)
})
