import type { AgentConfig, AgentRole, StoredEvent, Task } from '../../../shared/types.ts'
import { addRunEvent, createRun, type RunChange, updateRun } from '../../db/runs.ts'
import { findTask } from '../../db/tasks.ts'

/** The row of one attempt and all that is stored under it. */
export interface OpenRun {
  readonly id: string
  readonly change: (patch: RunChange) => void
  readonly record: (event: StoredEvent) => void
  readonly log: (text: string) => void
}

export function openRun(task: Task, role: AgentRole, { provider, model }: AgentConfig): OpenRun {
  const { id } = createRun({ taskId: task.id, role, provider, model })
  const write = (store: () => unknown): void => {
    try {
      store()
    } catch (error) {
      // A task can be removed while its agent is still on its way out; the run's row has gone with it.
      if (findTask(task.id)) throw error
    }
  }
  const record = (event: StoredEvent): void => write(() => addRunEvent(id, task.id, event))
  return {
    id,
    change: (patch) => write(() => updateRun(id, patch)),
    record,
    log: (text) => record({ type: 'system', text }),
  }
}
