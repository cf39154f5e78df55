/*
 * Checks how a task's end is told to the user: the text made from an agent's raw reply, the report
 * drawn from all runs and their events, and the label of the outcome. Runs and events are small
 * objects cast to their types, and the events are keyed by run id, as runReport looks them up.
 */
import { expect, test } from 'vitest'
import type { AgentRole, Run, RunStatus, StoredEvent, Task } from '../../../../shared/types.ts'
import { readable } from '../../components/timeline/readable.ts'
import { costText, outcomeOf, runReport } from './runReport.ts'

// Text that doesn't parse, and JSON with neither verdict nor summary, come back unchanged. Among
// the comments of a verdict, blank strings and the number 4 are dropped.
test.each([
  ['Plain text', 'Plain text'],
  ['Half done.\n<needs_input>Ours?</needs_input>', 'Half done.\nOurs?'],
  ['Tidied.\n<create_tasks>[{"title":"Rest"}]</create_tasks>\n<changed_files>["a.md"]</changed_files>', 'Tidied.'],
  ['{broken', '{broken'],
  ['{"summary":" Split in two. ","tasks":[]}', 'Split in two.'],
  ['{"tasks":[]}', '{"tasks":[]}'],
  ['{"verdict":"approve","summary":"Fine."}', '**Approved**\n\nFine.'],
  [
    '{"verdict":"changes","summary":"Nearly.","comments":[" No test ",""," ",4,"Typo"]}',
    '**Changes requested**\n\nNearly.\n\n- No test\n- Typo',
  ],
])('the reply %j reads %j', (reply, text) => {
  expect(readable(reply)).toBe(text)
})

test('a report tells what the last worker said, why the last run failed, and what all of it cost', () => {
  const events: Record<string, { id: number; runId: string; ts: number; event: StoredEvent }[]> = {}
  // Also files the events under the new id, so the order of calls matters: the number is the count
  // of runs so far, which gives worker0, worker1, reviewer2.
  const run = (role: AgentRole, status: RunStatus, ...told: StoredEvent[]): Run => {
    const id = `${role}${Object.keys(events).length}`
    events[id] = told.map((event, at) => ({ id: at, runId: id, ts: 0, event }))
    return { id, role, status, startedAt: 1000, endedAt: status === 'running' ? null : 5000 } as Run
  }
  const runs = [
    run('worker', 'succeeded', { type: 'text', text: 'First try' }, { type: 'usage', costUsd: 0.03 }),
    run(
      'worker',
      'succeeded',
      { type: 'result', text: 'Done<changed_files>["a.md"]</changed_files>', isError: false },
      { type: 'text', text: 'Bye' },
    ),
    run(
      'reviewer',
      'failed',
      { type: 'usage', costUsd: 0.02 },
      { type: 'result', text: '{"verdict":"approve","summary":"Fine."}', isError: false },
      { type: 'stderr', text: 'e'.repeat(601) },
    ),
  ]
  // Not 'failed', because then errorText would be empty. Here the failure comes from the last run
  // alone.
  const task = { runState: 'waiting' } as Task
  // The second worker's result wins over its later 'Bye', the 601 letters are cut to 600 plus the
  // ellipsis, and the approval counts for nothing since its run failed. The cost is 0.03 + 0.02
  // over both roles.
  expect(runReport(task, { runs, events })).toMatchObject({
    failed: true,
    workerText: 'Done',
    looseFiles: ['a.md'],
    errorText: `${'e'.repeat(600)}…`,
    review: { text: '' },
    costUsd: 0.05,
    span: { start: 1000, end: 5000 },
  })
  // A worker now comes after the reviewer, so the verdict is about older work and the review
  // disappears.
  const later = [...runs, run('worker', 'succeeded', { type: 'text', text: 'Changed again' })]
  expect(runReport(task, { runs: later, events }).review).toBeUndefined()
  expect(runReport({ ...task, column: 'done', runState: 'idle' }, { runs, events }).failed).toBe(false)
  // Four decimals below 0.1, two from there on.
  expect([costText(0.05), costText(0.1)]).toEqual(['$0.0500', '$0.10'])
  expect(runReport(task, { runs: [], events: {} })).toMatchObject({ failed: false, costUsd: null, span: null })
})

// Only stderr and system events after the session count as the error. Without a session the search
// gives -1, the slice starts at 0, and the last event wins over the note before it.
test.each<[string, readonly StoredEvent[]]>([
  ['', [{ type: 'session', sessionId: 's' }]],
  [
    'Broken pipe',
    [
      { type: 'session', sessionId: 's' },
      { type: 'stderr', text: 'Broken pipe' },
    ],
  ],
  ['No such program', [{ type: 'system', text: 'No such program' }]],
])('the error %j is none of the notes on the way to it', (errorText, told) => {
  const note: StoredEvent = { type: 'system', text: 'Continuing on Terra after Sonnet hit its usage limit' }
  const events = { r: [note, ...told].map((event, id) => ({ id, runId: 'r', ts: 0, event })) }
  const runs = [{ id: 'r', role: 'worker', status: 'failed', startedAt: 0, endedAt: 1 } as Run]
  expect(runReport({ runState: 'waiting' } as Task, { runs, events }).errorText).toBe(errorText)
  // The task says itself why it has failed, which need not be for the reason of its last run.
  expect(runReport({ runState: 'failed' } as Task, { runs, events }).errorText).toBe('')
})

test('only what has landed is called applied', () => {
  const label = (appliedCommit: string | null, worktreePath: string | null): string =>
    outcomeOf({ column: 'done', appliedCommit, worktreePath } as Task, false).label
  // Applied needs both a commit and a worktree that is gone; the second case has the commit but
  // still keeps its worktree.
  expect([label('a1b2c3d', null), label('a1b2c3d', '/kept'), label(null, '/kept'), label(null, null)]).toEqual([
    'Applied',
    'Done',
    'Done',
    'Done',
  ])
})

test('what was discarded is not ready for review', () => {
  const task = { column: 'review', runState: 'idle', statusText: 'Changes discarded', worktreePath: null } as Task
  // Idle, without a worktree and with a status text: all three must hold. The next two checks each
  // take one away and get the usual label.
  expect(outcomeOf(task, false)).toEqual({ label: 'Changes discarded', detail: null })
  expect(outcomeOf({ ...task, statusText: null }, false).label).toBe('Ready for review')
  expect(outcomeOf({ ...task, worktreePath: '/kept' }, false).label).toBe('Ready for review')
})
