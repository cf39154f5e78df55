import { WORKSPACE_TARGET } from '../../shared/settings.ts'
import type {
  AgentProvider,
  AgentRole,
  AttemptMetricsEvent,
  Run,
  RunEvent,
  RunStatus,
  StoredEvent,
} from '../../shared/types.ts'
import { emit } from '../events.ts'
import { newId } from './ids.ts'
import { sql, transaction } from './open.ts'
import { Table } from './table.ts'

interface NewRun {
  readonly taskId: string
  readonly role: AgentRole
  readonly provider: AgentProvider
  readonly model: string
}

export interface RunChange {
  readonly cliSessionId?: string | null
  readonly status?: RunStatus
  readonly endedAt?: number | null
  readonly exitCode?: number | null
}

/** An earlier attempt in an agent session. */
export interface SessionAttempt {
  readonly run: Run
  /** Null for hosted models, and for runs from before there were accounts. */
  readonly accountId: string | null
  readonly metrics?: AttemptMetricsEvent
}

const runs = new Table<Run>('runs', {
  id: 'plain',
  taskId: 'plain',
  role: 'plain',
  provider: 'plain',
  model: 'plain',
  cliSessionId: 'plain',
  status: 'plain',
  startedAt: 'plain',
  endedAt: 'plain',
  exitCode: 'plain',
})

const events = new Table<RunEvent>('run_events', { id: 'plain', runId: 'plain', ts: 'plain', event: 'json' })

export function createRun(input: NewRun): Run {
  const { taskId, role, provider, model } = input
  const run: Run = {
    id: newId(12),
    taskId,
    role,
    provider,
    model,
    cliSessionId: null,
    status: 'running',
    startedAt: Date.now(),
    endedAt: null,
    exitCode: null,
  }
  runs.insert(run)
  emit.runChanged(run, projectOfTask(taskId))
  return run
}

export function updateRun(id: string, patch: RunChange): Run {
  const { cliSessionId, status, endedAt, exitCode } = patch
  runs.update(id, { cliSessionId, status, endedAt, exitCode })
  const run = runs.get(id)
  if (!run) throw new Error(`Run ${id} not found`)
  emit.runChanged(run, projectOfTask(run.taskId))
  return run
}

export function listRuns(taskId: string): readonly Run[] {
  return runs.list('task_id = ? ORDER BY started_at, rowid', taskId)
}

export function latestRun(taskId: string): Run | undefined {
  return runs.list('task_id = ? ORDER BY started_at DESC, rowid DESC LIMIT 1', taskId)[0]
}

export function setRunAccount(runId: string, accountId: string | null): void {
  sql('UPDATE runs SET account_id = ? WHERE id = ?').run(accountId, runId)
}

/** The account that an agent session belongs to: null for the default login, undefined when there is no such session. */
export function sessionAccount(
  taskId: string,
  provider: AgentProvider,
  cliSessionId: string,
): string | null | undefined {
  return sql(
    `SELECT account_id FROM runs WHERE task_id = ? AND provider = ? AND cli_session_id = ?
     ORDER BY started_at DESC, rowid DESC LIMIT 1`,
  )
    .pluck()
    .get(taskId, provider, cliSessionId) as string | null | undefined
}

/** What the runs of an agent session have told of its cost. */
export function sessionCost(taskId: string, cliSessionId: string): number {
  return sql(
    `SELECT total(json_extract(event, '$.costUsd')) FROM run_events JOIN runs ON runs.id = run_id
     WHERE task_id = ? AND cli_session_id = ? AND json_extract(event, '$.type') = 'usage'`,
  )
    .pluck()
    .get(taskId, cliSessionId) as number
}

export function addRunEvent(runId: string, taskId: string, event: StoredEvent): RunEvent {
  const ts = Date.now()
  const { lastInsertRowid } = sql('INSERT INTO run_events (run_id, ts, event) VALUES (?, ?, ?)').run(
    runId,
    ts,
    JSON.stringify(event),
  )
  const stored: RunEvent = { id: Number(lastInsertRowid), runId, ts, event }
  emit.runEvent({ ...stored, taskId }, projectOfTask(taskId))
  return stored
}

export function listRunEvents(runId: string): readonly RunEvent[] {
  return events.list('run_id = ? ORDER BY id', runId)
}

/** The events in which the agent or the system says something. Those of a long run's tools are many times larger. */
export function listRunWords(runId: string): readonly RunEvent[] {
  return events.list(
    `run_id = ? AND (json_extract(event, '$.type') IN ('result', 'text', 'system')
     OR json_extract(event, '$.name') = 'StructuredOutput') ORDER BY id`,
    runId,
  )
}

/** The runs that are changing loose files of the project just now, with the titles of their tasks. */
export function workersInPlace(projectId: string): readonly { readonly id: string; readonly title: string }[] {
  return sql(
    `SELECT runs.id, title FROM tasks JOIN runs ON task_id = tasks.id
     WHERE project_id = ? AND repo = ? AND role IN ('worker', 'imageGenerator') AND status = 'running'`,
  ).all(projectId, WORKSPACE_TARGET) as { id: string; title: string }[]
}

export function latestSessionAttempt(
  taskId: string,
  role: AgentRole,
  provider: AgentProvider,
  model: string,
  cliSessionId: string,
  excludeRunId?: string,
): SessionAttempt | null {
  const row = sql(
    `SELECT * FROM runs WHERE task_id = ? AND role = ? AND provider = ? AND model = ? AND cli_session_id = ? AND id <> ?
     ORDER BY started_at DESC, rowid DESC LIMIT 1`,
  ).get(taskId, role, provider, model, cliSessionId, excludeRunId ?? '') as { account_id: string | null } | undefined
  if (!row) return null
  const run = runs.read(row)
  const metrics = attemptMetrics(run.id)
  return { run, accountId: row.account_id, ...(metrics ? { metrics } : {}) }
}

const INTERRUPTED = 'Interrupted: the app was closed while agents were running'

/**
 * Closes what the previous run of the application left open. Names the tasks that were at work when one ended and have not
 * gone on since: a start that is killed as well may not have set them right. Nobody listens yet, so nothing is published.
 */
export function recoverStaleRuns(): readonly string[] {
  return transaction(() => {
    sql("UPDATE runs SET status = 'failed', ended_at = ? WHERE status = 'running'").run(Date.now())
    sql(
      "UPDATE tasks SET run_state = 'failed', needs_input_kind = NULL, status_text = ? WHERE run_state = 'running'",
    ).run(INTERRUPTED)
    return sql("SELECT id FROM tasks WHERE run_state = 'failed' AND status_text = ?")
      .pluck()
      .all(INTERRUPTED) as string[]
  })
}

/** The figures of a run, once it has ended. Read from the end: there can be thousands of events before them. */
export function attemptMetrics(runId: string): AttemptMetricsEvent | undefined {
  const text = sql(
    `SELECT event FROM run_events WHERE run_id = ? AND json_extract(event, '$.type') = 'attempt_metrics'
     ORDER BY id DESC LIMIT 1`,
  )
    .pluck()
    .get(runId) as string | undefined
  return text === undefined ? undefined : (JSON.parse(text) as AttemptMetricsEvent)
}

function projectOfTask(taskId: string): string | undefined {
  return sql('SELECT project_id FROM tasks WHERE id = ?').pluck().get(taskId) as string | undefined
}
