import { join } from 'node:path'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { Run, Task } from '../../../shared/types.ts'
import { getProject } from '../../db/projects.ts'
import { listRuns } from '../../db/runs.ts'
import { getTask } from '../../db/tasks.ts'
import { repoRoot } from '../../git/repos.ts'
import { resolveGitDir } from '../../git/run.ts'
import { assertWorktree } from '../../git/worktrees/validate.ts'
import { requireInProject } from '../../orchestration/planning/binding.ts'
import { isRunning, isStopping, whenStopped } from '../../orchestration/control.ts'
import { ServiceError } from '../../base/errors.ts'
import { withRepositoryLock, withTaskLock } from '../../base/locks.ts'
import { authorizeOperation, type Validate } from '../../base/operationContext.ts'

interface SerializedOptions {
  /** The operation changes the main checkout. */
  readonly writesMain?: boolean
  readonly validate?: Validate
}

type Operation<Args extends readonly unknown[], Result> = (taskId: string, ...args: Args) => Result | Promise<Result>

/** Makes the operations of one task run one at a time. Inside one, only plain operations may be called: the lock waits for itself. */
export function serialized<Args extends readonly unknown[], Result>(
  operation: Operation<Args, Result>,
  { writesMain = false, validate }: SerializedOptions = {},
): (taskId: string, ...args: Args) => Promise<Result> {
  return (taskId, ...args) =>
    withTaskLock(taskId, () => {
      authorizeOperation()
      const task = getTask(taskId)
      const run = async (): Promise<Result> => {
        authorizeOperation()
        getProject(getTask(taskId).projectId)
        if (validate) {
          await validate()
          authorizeOperation()
        }
        return operation(taskId, ...args)
      }
      return writesMain && hasOwnWorktree(task) ? withRepositoryLock(taskRepo(task), run) : run()
    })
}

export const STILL_STOPPING = 'The agents are still stopping. Try again in a moment.'

/** Whoever stops a task and goes on at once needn't know that its agents take a moment to end. */
export async function whenIdle(taskId: string): Promise<void> {
  await whenStopped(taskId)
  assertIdle(taskId)
}

export function assertIdle(taskId: string): void {
  if (isStopping(taskId)) throw new ServiceError('busy', STILL_STOPPING)
  if (isRunning(taskId)) throw new ServiceError('busy', 'Agents are already working on this task. Stop them first.')
}

export function assertTaskInProject(taskId: string, projectId: string): Task {
  getProject(projectId)
  const task = getTask(taskId)
  if (task.projectId !== projectId) throw new ServiceError('forbidden', 'Task does not belong to this project.')
  return task
}

export function assertRunInTask(runId: string, taskId: string): Run {
  const run = listRuns(taskId).find(({ id }) => id === runId)
  if (!run) throw new ServiceError('not_found', 'Run not found in this task.')
  return run
}

// The task's worktree

/** Plans are documents, and loose files are edited in place. */
export function worksInPlace({ mode, repo }: Task): boolean {
  return mode === 'plan' || repo === WORKSPACE_TARGET
}

export function hasOwnWorktree(task: Task): boolean {
  return !worksInPlace(task) && Boolean(task.worktreePath || task.branch)
}

/** The main checkout of the task's repository. */
export function taskRepo({ projectId, repo }: Task): string {
  return repoRoot(getProject(projectId).path, repo)
}

/** False when it was deleted, or lies on a disk that is not there now: what was interrupted in it waits for a later start. */
export function isRepoThere({ projectId, repo }: Task): boolean {
  try {
    resolveGitDir(join(getProject(projectId).path, repo || '.'))
    return true
  } catch {
    return false
  }
}

/** Fails unless the saved worktree lies in the project. */
export function checkWorktreePath({ projectId, worktreePath }: Task): void {
  if (worktreePath) requireInProject(getProject(projectId), worktreePath)
}

/** Fails as well when the worktree is no longer the task's own. Whatever reads it for its changes checks that itself. */
export async function validateTaskWorktree(task: Task): Promise<void> {
  checkWorktreePath(task)
  if (task.worktreePath) await assertWorktree(taskRepo(task), task.worktreePath, task.branch)
}
