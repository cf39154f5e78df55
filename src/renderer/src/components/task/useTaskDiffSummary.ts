import { WORKSPACE_TARGET } from '../../../../shared/settings.ts'
import type { DiffSummary, Task } from '../../../../shared/types.ts'
import { useAnswer } from '../../lib/useAnswer.ts'

export type DiffSummaryState =
  | { readonly status: 'idle' | 'loading' | 'error'; readonly summary: null }
  | { readonly status: 'ready'; readonly summary: DiffSummary }

const IDLE: DiffSummaryState = { status: 'idle', summary: null }
const LOADING: DiffSummaryState = { status: 'loading', summary: null }
const FAILED: DiffSummaryState = { status: 'error', summary: null }

/**
 * What a task's worktree has changed. Loads anew with every change of the task. Meanwhile the last answer stays, so
 * that buttons don't flicker, but never one from before the task began to work, came to its end or was moved.
 * `edits` changes when the user may have changed something by hand.
 */
export function useTaskDiffSummary(task: Task, { enabled = true, edits = 0 } = {}): DiffSummaryState {
  const { id, updatedAt } = task
  const situation = enabled ? situationOf(task) : null
  const ask = situation === null ? null : () => kivo.tasks.diffSummary(id)
  const { answer, error } = useAnswer(ask, [updatedAt, edits], { keepWithin: situation ?? '' })
  if (situation === null) return IDLE
  if (error !== null) return FAILED
  return answer ? { status: 'ready', summary: answer } : LOADING
}

/** Null: the task has no worktree to ask about. */
function situationOf({ id, mode, repo, worktreePath, runState, column }: Task): string | null {
  if (mode === 'plan' || repo === WORKSPACE_TARGET || !worktreePath) return null
  return JSON.stringify([id, repo, worktreePath, runState, column])
}
