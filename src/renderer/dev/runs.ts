/*
 * Invents the runs of a task and the events of a run, worked out from the task and the run id at
 * each call with nothing stored. A run id ends in its role, and the events are chosen by that
 * ending, so the two functions must agree on the form. Times are counted back from the moment of
 * the call.
 */
import type { Run, RunEvent, StoredEvent, Task } from '../../shared/types.ts'
import { ago } from './data.ts'

const MINUTE = 60_000

const dispatch: readonly StoredEvent[] = [
  {
    type: 'text',
    text: 'One repository, one worker. The list already has a store, so this is a **standard** change in `web`.',
  },
  { type: 'usage', totalInputTokens: 48_210, outputTokens: 2_904, costUsd: 0.142 },
]

/**
 * Covers the event kinds a worker log can mix: thinking, tool calls, a long result of 182 lines, a
 * failed test followed by a passing one, stderr and verification lines.
 */
const work: readonly StoredEvent[] = [
  {
    type: 'thinking',
    text: 'The list asks the network first and shows nothing when that fails. The cache has to answer first, then refresh.',
  },
  { type: 'tool', name: 'Read', input: 'src/sailings/list.tsx' },
  { type: 'tool', name: 'Read', input: 'src/offline/store.ts' },
  { type: 'tool_result', output: 'export function keep(days: number) {}\n'.repeat(182), isError: false },
  {
    type: 'text',
    text: 'Sailings are fetched per harbour and day. I will key the cache the same way, so one lookup answers.',
  },
  { type: 'tool', name: 'Edit', input: 'src/offline/store.ts' },
  { type: 'tool', name: 'Bash', input: 'npm test -- offline' },
  {
    type: 'tool_result',
    output: `FAIL src/offline/store.test.ts\n  keeps seven days\n  expected 7, got 8\n${'  at store.test.ts\n'.repeat(28)}`,
    isError: true,
  },
  {
    type: 'text',
    text: 'Two tests expect an empty store at the start. They share one database, so I give each test its own.',
  },
  { type: 'tool', name: 'Edit', input: 'src/offline/store.ts' },
  { type: 'tool', name: 'Bash', input: 'npm test -- offline' },
  { type: 'tool_result', output: 'ok\n'.repeat(18), isError: false },
  { type: 'stderr', text: 'warning: 1 deprecated dependency' },
  { type: 'system', text: 'Verification: ✓ npm run typecheck (4s) · ✗ npm test (exit 1)' },
  { type: 'system', text: 'Verification: ✓ npm run typecheck (4s) · ✓ npm test (11s)' },
  { type: 'text', text: 'All 26 offline tests pass. Now the age of the data in the list header.' },
]

/** Orchestrator, worker and, once a task waits for the user, reviewer. */
export function runsOf(task: Task): readonly Run[] {
  // Discarding a task puts it back in the backlog, so its runs disappear with it.
  if (task.column === 'backlog') return []
  // A state other than 'running' closes the worker, so a stopped or waiting task shows it as
  // ended.
  const done = task.runState !== 'running'
  // from and to are milliseconds ago, so from is the larger. The worker goes from 3.2 to 1 minute
  // ago and so took 132 seconds. A null to means still running, and status, end and exit code all
  // follow from it. The provider comes from the model's prefix.
  const run = (role: Run['role'], model: string, from: number, to: number | null): Run => ({
    id: `${task.id}-${role}`,
    taskId: task.id,
    role,
    provider: model.startsWith('claude') ? 'claude' : 'codex',
    model,
    cliSessionId: null,
    status: to === null ? 'running' : 'succeeded',
    startedAt: ago(from),
    endedAt: to === null ? null : ago(to),
    exitCode: to === null ? null : 0,
  })
  return [
    run('orchestrator', 'claude-opus-5-5', 4 * MINUTE, 3.6 * MINUTE),
    run('worker', 'claude-sonnet-5-5', 3.2 * MINUTE, done ? MINUTE : null),
    ...(task.runState === 'waiting' ? [run('reviewer', 'gpt-6.1-sol', MINUTE, 0.2 * MINUTE)] : []),
  ]
}

export function eventsOf(runId: string): readonly RunEvent[] {
  // An ending other than worker or reviewer gets the orchestrator's events, unknown ids included.
  const events = runId.endsWith('worker') ? work : runId.endsWith('reviewer') ? REVIEW : dispatch
  // Ids start at 1 and events lie one second apart, the last one a second ago: the two review
  // events are 2 and 1 seconds old. These times are not fitted to the run's own start and end.
  return events.map((event, at) => ({ id: at + 1, runId, ts: ago((events.length - at) * 1000), event }))
}

/**
 * Declared below eventsOf, which is fine as long as that is not called while this module is still
 * loading.
 */
const REVIEW: readonly StoredEvent[] = [
  { type: 'text', text: 'The change does what was asked: stored per device, cleared on sign-out, covered by tests.' },
  { type: 'usage', totalInputTokens: 21_400, outputTokens: 812, costUsd: 0.061 },
]
