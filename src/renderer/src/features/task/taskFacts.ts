import type { Task } from '../../../../shared/types.ts'

/** What the drawer asks of a task again and again. */
interface TaskFacts {
  readonly isPlan: boolean
  readonly running: boolean
  readonly done: boolean
  readonly needsInput: boolean
  /** Its agents have come to an end, one way or the other. */
  readonly finished: boolean
}

export function taskFacts({ mode, runState, column }: Task): TaskFacts {
  const running = runState === 'running'
  return {
    isPlan: mode === 'plan',
    running,
    done: column === 'done',
    needsInput: runState === 'needs_input',
    finished: !running && (column === 'review' || column === 'done' || runState === 'failed'),
  }
}

/** Nothing is left to do with the task but to delete it. */
export function isSettled(task: Task): boolean {
  const { isPlan, running, done, needsInput } = taskFacts(task)
  return done && !running && !needsInput && !(isPlan && task.documentPath !== null)
}
