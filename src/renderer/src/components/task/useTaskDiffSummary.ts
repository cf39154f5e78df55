import { useEffect, useState } from 'react'
import { WORKSPACE_TARGET } from '../../../../shared/settings.ts'
import type { DiffSummary, Task } from '../../../../shared/types.ts'

export type DiffSummaryState =
  | { readonly status: 'idle' | 'loading' | 'error'; readonly summary: null }
  | { readonly status: 'ready'; readonly summary: DiffSummary }

const IDLE: DiffSummaryState = { status: 'idle', summary: null }
const LOADING: DiffSummaryState = { status: 'loading', summary: null }
const FAILED: DiffSummaryState = { status: 'error', summary: null }

/**
 * What a task's worktree has changed. Loads anew with every change of the task. Meanwhile the last answer stays, so
 * that buttons don't flicker, but never one from before the task began to work, came to its end or was moved.
 */
export function useTaskDiffSummary(task: Task, enabled = true): DiffSummaryState {
  const { id, updatedAt } = task
  const situation = enabled ? situationOf(task) : null
  const [answer, setAnswer] = useState<{ readonly situation: string; readonly state: DiffSummaryState }>()
  useEffect(() => {
    if (situation === null) return
    let wanted = true
    const show = (state: DiffSummaryState): void => {
      if (wanted) setAnswer({ situation, state })
    }
    kivo.tasks.diffSummary(id).then(
      (summary) => show({ status: 'ready', summary }),
      () => show(FAILED),
    )
    return () => {
      wanted = false
    }
  }, [situation, id, updatedAt])
  if (situation === null) return IDLE
  return answer?.situation === situation ? answer.state : LOADING
}

/** Null: the task has no worktree to ask about. */
function situationOf({ id, mode, repo, worktreePath, runState, column }: Task): string | null {
  if (mode === 'plan' || repo === WORKSPACE_TARGET || !worktreePath) return null
  return JSON.stringify([id, repo, worktreePath, runState, column])
}
