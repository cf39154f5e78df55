import { useEffect, useState } from 'react'
import type { ConflictReport, Task } from '../../../../shared/types.ts'
import { taskFacts } from './taskFacts.ts'

const NONE: ConflictReport = { withMain: [], inWorktree: [] }

/** What stands between a task and the main checkout. Asked again whenever the task has moved on. */
export function useConflicts(task: Task): ConflictReport {
  const [report, setReport] = useState(NONE)
  const { id, worktreePath, runState, column, statusText } = task
  const { isPlan, running, done } = taskFacts(task)
  const possible = !isPlan && worktreePath !== null && !running && !done
  useEffect(() => {
    if (!possible) return
    let wanted = true
    const show = (answer: ConflictReport): void => {
      if (wanted) setReport(answer)
    }
    kivo.tasks.conflicts(id).then(show, () => show(NONE))
    return () => {
      wanted = false
    }
  }, [possible, id, worktreePath, runState, column, statusText])
  return possible ? report : NONE
}
