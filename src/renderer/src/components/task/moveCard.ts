import type { Task, TaskColumn } from '../../../../shared/types.ts'
import type { PendingMove } from '../../store/state.ts'
import { useStore } from '../../store/useStore.ts'

/** Moves a card, or asks first when agents would stop or changes would be left behind. */
export async function moveCard(id: string, column: TaskColumn, orderedIds: readonly string[]): Promise<void> {
  const { tasks, moveTask, set } = useStore.getState()
  const task = tasks[id]
  if (!task) return
  // The card goes back to its column first, and has the focus again when the question gives it back.
  const ask = (reason: PendingMove['reason']): void =>
    void setTimeout(() => set({ pendingMove: { task, column, orderedIds, reason } }))

  // Nothing is awaited without need: a card that flies to its new place must find itself there at once.
  if (task.column !== column) {
    if (task.runState === 'running') {
      if (column !== 'in_progress') return ask('running')
    } else if (column === 'done' && task.mode !== 'plan' && task.worktreePath && (await hasChanges(task))) {
      return ask('unapplied')
    }
  }
  await moveTask(id, column, orderedIds)
}

async function hasChanges({ id }: Task): Promise<boolean> {
  try {
    return (await kivo.tasks.diffSummary(id)).hasChanges
  } catch {
    // A worktree that can't be read must not hold its task back.
    return false
  }
}
