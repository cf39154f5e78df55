import type { RunState, Task } from '../../../../shared/types.ts'
import type { TaskMap } from '../../store/state.ts'

export type StateCounts = Readonly<Record<RunState, number>>

/** How many tasks of a project are in which state. */
export function countStates(tasks: TaskMap, projectId: string): StateCounts {
  const counts = { idle: 0, running: 0, waiting: 0, needs_input: 0, failed: 0 }
  for (const task of Object.values(tasks)) {
    if (task.projectId === projectId) counts[task.runState]++
  }
  return counts
}

/** The tasks that wait for an answer, the latest question first. */
export function askingTasks(tasks: TaskMap): readonly Task[] {
  return Object.values(tasks)
    .filter(({ runState }) => runState === 'needs_input')
    .toSorted((a, b) => b.updatedAt - a.updatedAt)
}
