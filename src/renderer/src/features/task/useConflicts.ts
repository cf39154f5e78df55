import { useEffect, useState } from 'react'
import type { ConflictReport, Task } from '../../../../shared/types.ts'
import { taskFacts } from './taskFacts.ts'

const NONE: ConflictReport = { withMain: [], inWorktree: [] }

/**
 * What stands between a task and the main checkout. Asked again whenever the task has moved on; what was true before
 * its agents went to work is not shown again after it.
 */
export function useConflicts(task: Task): ConflictReport {
  const { id, statusText } = task
  const situation = situationOf(task)
  const [answer, setAnswer] = useState<{ readonly situation: string; readonly report: ConflictReport }>()
  useEffect(() => {
    if (situation === null) return
    let wanted = true
    const show = (report: ConflictReport): void => {
      if (wanted) setAnswer({ situation, report })
    }
    kivo.tasks.conflicts(id).then(show, () => show(NONE))
    return () => {
      wanted = false
    }
  }, [situation, id, statusText])
  return answer?.situation === situation ? answer.report : NONE
}

/** Null: nothing of the task is on its way to main. */
function situationOf(task: Task): string | null {
  const { isPlan, running, done } = taskFacts(task)
  if (isPlan || running || done || task.worktreePath === null) return null
  return JSON.stringify([task.id, task.worktreePath, task.runState, task.column])
}
