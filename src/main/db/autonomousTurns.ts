import type { ChatSource } from '../../shared/types.ts'
import { setting, writeSetting } from './settings.ts'
import { newId } from './ids.ts'
import { sql } from './open.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR

const TURNS_A_DAY = 50
const WATCH_TURNS_AN_HOUR = 6
const WATCH_TURNS_A_DAY_FOR_A_TASK = 3

/** The turns that a project's chat has started by itself lately. */
interface AutonomousBudget {
  readonly turns: number
  readonly watchTurns: number
  readonly watchTaskTurns: ReadonlyMap<string, number>
}

export type BudgetLimitKind = 'day' | 'watchHour' | 'watchTask'

/** Why a turn started by itself. */
interface AutonomousTrigger {
  readonly source: ChatSource
  /** Names the occasion: each one starts a turn only once. */
  readonly key: string
  readonly taskIds: readonly string[]
  /** The task failure that the turn looks into. */
  readonly failureKey?: string | undefined
}

export class AutonomousReservationError extends Error {
  override readonly name = 'AutonomousReservationError'

  constructor(reason: 'duplicate' | 'duplicate failure' | 'budget' | 'schedule conflict') {
    super(reason)
  }
}

/** Books a turn on the project's budget or refuses it. Runs inside the transaction that stores the turn. */
export function admitAutonomousTurn(
  projectId: string,
  messageId: string,
  trigger: AutonomousTrigger,
  now: number,
): void {
  const { source, key, failureKey } = trigger
  const taskIds = [...new Set(trigger.taskIds)]
  if (hasChatAutonomousTrigger(projectId, key)) throw new AutonomousReservationError('duplicate')
  if (failureKey !== undefined) {
    const mark = `chat:watchFailure:${projectId}:${failureKey}`
    if (setting<number | null>(mark, null) !== null) throw new AutonomousReservationError('duplicate failure')
    writeSetting(mark, now)
  }
  if (exhaustedBudget(getChatAutonomousBudget(projectId, now), source, taskIds)) {
    throw new AutonomousReservationError('budget')
  }
  sql(
    `INSERT INTO chat_autonomous_runs (id, project_id, message_id, source, trigger_key, task_ids, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  ).run(newId(16), projectId, messageId, source, key, JSON.stringify(taskIds), now)
}

/** The limit that allows no further turn of this kind now, if any does. */
export function exhaustedBudget(
  { turns, watchTurns, watchTaskTurns }: AutonomousBudget,
  source: ChatSource,
  taskIds: readonly string[],
): BudgetLimitKind | undefined {
  if (turns >= TURNS_A_DAY) return 'day'
  if (source !== 'watch') return undefined
  if (watchTurns >= WATCH_TURNS_AN_HOUR) return 'watchHour'
  return taskIds.some((id) => (watchTaskTurns.get(id) ?? 0) >= WATCH_TURNS_A_DAY_FOR_A_TASK) ? 'watchTask' : undefined
}

export function getChatAutonomousBudget(projectId: string, now = Date.now()): AutonomousBudget {
  const turns = sql(
    `SELECT source, task_ids AS taskIds, created_at AS createdAt FROM chat_autonomous_runs
     WHERE project_id = ? AND created_at > ?`,
  ).all(projectId, now - DAY) as { source: ChatSource; taskIds: string; createdAt: number }[]
  const watches = turns.filter(({ source }) => source === 'watch')
  const watchTaskTurns = new Map<string, number>()
  for (const id of watches.flatMap(({ taskIds }) => JSON.parse(taskIds) as string[])) {
    watchTaskTurns.set(id, (watchTaskTurns.get(id) ?? 0) + 1)
  }
  return {
    turns: turns.length,
    watchTurns: watches.filter(({ createdAt }) => createdAt > now - HOUR).length,
    watchTaskTurns,
  }
}

export function hasChatAutonomousTrigger(projectId: string, triggerKey: string): boolean {
  return (
    sql('SELECT 1 FROM chat_autonomous_runs WHERE project_id = ? AND trigger_key = ?').get(projectId, triggerKey) !==
    undefined
  )
}
