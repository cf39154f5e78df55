import { WORKSPACE_TARGET } from '../../../../shared/settings.ts'
import type { Task } from '../../../../shared/types.ts'
import { useStore } from '../../store/useStore.ts'
import { moveCard } from './moveCard.ts'
import { columnIds } from '../../lib/boardOrder.ts'
import type { DiffSummaryState } from './useTaskDiffSummary.ts'

/** `apply`: the worktree holds changes. `approve`: it holds none. `mark_done`: the changes were made in place. */
export type ReviewAction = 'apply' | 'approve' | 'mark_done'

/** What takes a finished task forward. Null while that can't be told, or when nothing does. */
export function getReviewAction(task: Task, { summary }: DiffSummaryState): ReviewAction | null {
  if (task.mode === 'plan' || task.column !== 'review' || task.runState === 'running') return null
  if (task.repo === WORKSPACE_TARGET) return 'mark_done'
  if (!task.worktreePath || !summary) return null
  return summary.hasChanges ? 'apply' : 'approve'
}

/** Closes a task without changes: it goes to the top of Done. */
export function approveTask({ id, projectId }: Task): Promise<void> {
  const others = columnIds(useStore.getState().tasks, projectId, 'done').filter((other) => other !== id)
  return moveCard(id, 'done', [id, ...others])
}

/** Closes a task whose changes were made in place. */
export async function markDone({ id }: Task): Promise<void> {
  const result = await kivo.tasks.apply(id)
  if (!result.ok && result.reason === 'error') throw new Error(result.message)
}
