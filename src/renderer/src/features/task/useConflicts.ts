import type { ConflictReport, Task } from '../../../../shared/types.ts'
import { useAnswer } from '../../lib/useAnswer.ts'
import { taskFacts } from './taskFacts.ts'

const NONE: ConflictReport = { withMain: [], inWorktree: [] }

/**
 * What stands between a task and the main checkout. Asked again with every change of the task, and when the user may have
 * changed something by hand (`edits`). What was true before its agents went to work is not shown again after it.
 */
export function useConflicts(task: Task, edits: number): ConflictReport {
  const { id, updatedAt } = task
  const situation = situationOf(task)
  const { answer, error } = useAnswer(situation === null ? null : () => kivo.tasks.conflicts(id), [updatedAt, edits], {
    keepWithin: situation ?? '',
  })
  return error === null && answer ? answer : NONE
}

/** Null: nothing of the task is on its way to main. */
function situationOf(task: Task): string | null {
  const { isPlan, running, done } = taskFacts(task)
  if (isPlan || running || done || task.worktreePath === null) return null
  return JSON.stringify([task.id, task.worktreePath, task.runState, task.column])
}
