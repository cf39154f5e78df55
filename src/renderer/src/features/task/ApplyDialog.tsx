import { useState } from 'react'
import { useStore } from '../../store/useStore.ts'
import { ApplySession } from './ApplySession.tsx'

interface Opening {
  readonly applyTaskId: string | null
  /** Stays while the dialog fades. */
  readonly taskId: string | null
  readonly count: number
}

/** Lands a task in the main checkout. Opened by the store's `applyTaskId`. */
export function ApplyDialog() {
  const applyTaskId = useStore((state) => state.applyTaskId)
  const [opening, setOpening] = useState<Opening>({ applyTaskId: null, taskId: null, count: 0 })
  if (opening.applyTaskId !== applyTaskId) {
    setOpening({
      applyTaskId,
      taskId: applyTaskId ?? opening.taskId,
      count: opening.count + (applyTaskId === null ? 0 : 1),
    })
  }
  const task = useStore(({ tasks }) => (opening.taskId === null ? undefined : tasks[opening.taskId]))
  // Each opening has a state of its own, so that late answers reach only the one that asked.
  return task && <ApplySession key={opening.count} task={task} open={applyTaskId === task.id} />
}
