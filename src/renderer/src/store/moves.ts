/*
 * After a failed move, asks the core for the project's tasks and merges them in, or falls back on
 * the records from before the move when that request fails too.
 */
import type { Task } from '../../../shared/types.ts'
import type { Store, StoreData, TaskMap } from './state.ts'

interface FailedMove {
  readonly taskId: string
  readonly orderedIds: readonly string[]
  readonly before: TaskMap
  /** With the move as the window showed it. */
  readonly shown: TaskMap
}

/** Brings back the core's order. A record that anybody else has replaced meanwhile is newer and stays. */
export async function restoreMove(
  { taskId, orderedIds, before, shown }: FailedMove,
  set: (change: (state: Store) => Partial<StoreData>) => void,
  get: () => Store,
): Promise<void> {
  const projectId = before[taskId]?.projectId
  if (projectId === undefined) return
  const asked = get().tasks
  try {
    const listed = await kivo.tasks.list(projectId)
    set(({ tasks }) => ({ tasks: withListed(tasks, asked, projectId, listed) }))
  } catch {
    set(({ tasks }) => {
      const restored = { ...tasks }
      for (const id of orderedIds) {
        const earlier = before[id]
        // Compared by identity: a record that is no longer the very object the move showed has
        // been replaced since, and is left alone.
        if (earlier && tasks[id] === shown[id]) restored[id] = earlier
      }
      return { tasks: restored }
    })
  }
}

function withListed(now: TaskMap, asked: TaskMap, projectId: string, listed: readonly Task[]): TaskMap {
  const kept = Object.entries(now).filter(([id, task]) => task.projectId !== projectId || task !== asked[id])
  // Two absent records are equal as well, so a task new to the window is added, while one removed
  // since the request stays gone.
  const fresh = listed.filter(({ id }) => now[id] === asked[id]).map((task) => [task.id, task] as const)
  return Object.fromEntries([...kept, ...fresh])
}
