import { listOf, parseJson } from '../../../../shared/json.ts'
import { cut } from '../../../../shared/texts.ts'
import type { Run, RunEvent, StoredEvent, Task } from '../../../../shared/types.ts'
import { FOR_THE_PIPELINE, readable } from '../../components/timeline/readable.ts'
import type { RunFeed } from '../../components/timeline/runFeed.ts'
import { plainOutput } from '../../lib/plainOutput.ts'

const MAX_ERROR = 600

/** How a finished task ended, in the words of its agents. */
export interface RunReport {
  readonly failed: boolean
  readonly workerText: string
  /** What the worker says it has changed where there is no git to ask. */
  readonly looseFiles: readonly string[]
  /** Why the last run has failed, where the task itself tells of something else. */
  readonly errorText: string
  readonly review: { readonly run: Run; readonly text: string } | undefined
  /** Null when no run has told its cost. */
  readonly costUsd: number | null
  /** From the first run's start to the last one's end; null without runs, and without an end while one goes on. */
  readonly span: { readonly start: number; readonly end: number | undefined } | null
}

export function runReport(task: Task, { runs, events }: RunFeed): RunReport {
  const eventsOf = (run: Run | undefined): readonly RunEvent[] => (run && events[run.id]) ?? []
  const lastRun = runs.at(-1)
  const worker = runs.findLast(({ role }) => role === 'worker') ?? runs.findLast(({ status }) => status === 'succeeded')
  // A verdict says nothing of what a worker has done after it.
  const judged = runs.findLast(({ role }) => role === 'worker' || role === 'reviewer')
  const reviewer = judged?.role === 'reviewer' ? judged : undefined
  const costs = runs
    .flatMap(eventsOf)
    .flatMap(({ event }) => (event.type === 'usage' && typeof event.costUsd === 'number' ? [event.costUsd] : []))
  const said = lastText(eventsOf(worker))
  const error = lastRun?.status === 'failed' ? lastError(eventsOf(lastRun)) : ''
  const ends = runs.flatMap(({ endedAt }) => endedAt ?? [])
  return {
    // The user can land or close a task all the same.
    failed: task.runState === 'failed' || (task.column !== 'done' && lastRun?.status === 'failed'),
    // Some agents say the error with which they end.
    workerText: said === error ? '' : readable(said),
    looseFiles: looseFiles(said),
    errorText: task.runState === 'failed' ? '' : shortened(error),
    // That of a failed review does not count.
    review: reviewer && {
      run: reviewer,
      text: reviewer.status === 'succeeded' ? readable(lastText(eventsOf(reviewer))) : '',
    },
    costUsd: costs.length > 0 ? costs.reduce((sum, cost) => sum + cost, 0) : null,
    span: runs[0]
      ? { start: runs[0].startedAt, end: ends.length === runs.length ? Math.max(...ends) : undefined }
      : null,
  }
}

/** How the task stands now. One can also be closed without a trace in main. */
export function outcomeOf(
  { column, runState, statusText, appliedCommit, worktreePath }: Task,
  failed: boolean,
): { readonly label: string; readonly detail: string | null } {
  if (failed) return { label: 'Failed', detail: statusText && plainOutput(statusText) }
  if (column !== 'done') {
    // Discarded: there is nothing to review.
    if (runState === 'idle' && worktreePath === null && statusText !== null) return { label: statusText, detail: null }
    return { label: 'Ready for review', detail: statusText }
  }
  if (appliedCommit === null || worktreePath !== null) return { label: 'Done', detail: statusText }
  return { label: 'Applied', detail: appliedCommit.slice(0, 8) }
}

export function costText(usd: number): string {
  return `$${usd.toFixed(usd < 0.1 ? 4 : 2)}`
}

/** What an agent said at its end. */
function lastText(events: readonly RunEvent[]): string {
  return (
    lastTold(events, (event) => (event.type === 'result' && !event.isError ? event.text : '')) ||
    lastTold(events, (event) => (event.type === 'text' ? event.text : ''))
  )
}

function lastError(events: readonly RunEvent[]): string {
  // What stands before the agent's session tells which agent goes on, and with which tools.
  const session = events.findIndex(({ event }) => event.type === 'session')
  return (
    lastTold(events, (event) => (event.type === 'result' && event.isError ? event.text : '')) ||
    lastTold(events.slice(session + 1), (event) =>
      event.type === 'stderr' || event.type === 'system' ? event.text : '',
    )
  )
}

function lastTold(events: readonly RunEvent[], told: (event: StoredEvent) => string): string {
  for (const { event } of events.toReversed()) {
    const text = told(event).trim()
    if (text !== '') return text
  }
  return ''
}

function looseFiles(text: string): readonly string[] {
  const list = [...text.matchAll(FOR_THE_PIPELINE)].findLast(([, tag]) => tag === 'changed_files')?.[2]
  return listOf(parseJson(list ?? '')).filter((path) => typeof path === 'string')
}

function shortened(text: string): string {
  return text.length > MAX_ERROR ? `${cut(text, MAX_ERROR)}…` : text
}
