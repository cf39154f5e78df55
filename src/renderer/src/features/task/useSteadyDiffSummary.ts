import { useState } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { useTaskDiffSummary, type DiffSummaryState } from '../../lib/useDiffSummary.ts'

/**
 * A working agent changes its task every second, and each time the summary is read anew. Until it is there the last
 * one stays, so that counts and buttons don't flicker; but none from before the task began to work or came to its end.
 */
export function useSteadyDiffSummary(task: Task): DiffSummaryState {
  const now = useTaskDiffSummary(task)
  const situation = `${task.id} ${task.column} ${task.runState} ${task.worktreePath}`
  const [last, setLast] = useState({ situation, state: now })
  if (now.status !== 'loading' && (last.state !== now || last.situation !== situation)) {
    setLast({ situation, state: now })
  }
  return now.status === 'loading' && last.situation === situation ? last.state : now
}
