/*
 * Runs task operations for approved chat actions and for agents, handing the work itself to
 * `board` and `changes`. The agent paths hold the lock of their task throughout and pass through
 * the same check of authorization, project and running state. That check is repeated after awaited
 * work, because the task may have changed meanwhile. Each path sets `agentGuard` before it starts,
 * steers or patches a task, and confirms it with `requireGuard`.
 */
import { randomUUID } from 'node:crypto'
import { cut, errorText } from '../../../shared/texts.ts'
import type { Task, TaskAttachment, TaskMode, TaskPatch, TaskStartResult } from '../../../shared/types.ts'
import { copyAttachments, MAX_TASK_ATTACHMENTS } from '../../attachments.ts'
import { getProject } from '../../db/projects.ts'
import { createTask, getTask, updateTask } from '../../db/tasks.ts'
import { currentBranch } from '../../git/run.ts'
import { isGuardedTaskRunning, isRunning } from '../../orchestration/control.ts'
import { ServiceError } from '../../base/errors.ts'
import { withTaskLock } from '../../base/locks.ts'
import { authorizeOperation, operationContext, type Validate } from '../../base/operationContext.ts'
import { assertTaskInProject, serialized, taskRepo, whenIdle } from './access.ts'
import * as board from './board.ts'
import * as changes from './changes.ts'

// The ways in for approved chat actions and for agents. Whatever an agent touches runs guarded from then on.

type TaskApprovalAction =
  | { readonly kind: 'task_apply' | 'task_copy_to_main'; readonly taskId: string; readonly stash?: boolean }
  | { readonly kind: 'task_discard' | 'task_remove'; readonly taskId: string }

/** Does what the user has approved in the chat. `validate` checks, with all locks held, that the approval still stands. */
export function executeTaskApproval(action: TaskApprovalAction, validate: Validate): Promise<unknown> {
  const lands = action.kind === 'task_apply' || action.kind === 'task_copy_to_main'
  let asCommitted = false
  let onto: string | undefined
  const run = (taskId: string): unknown => {
    // Built when `run` is called, not earlier, so that it reads `asCommitted` and `onto` as
    // `commitAndValidate` left them.
    const landing = { stash: lands && action.stash === true, asCommitted, onto }
    switch (action.kind) {
      case 'task_apply':
        return changes.apply(taskId, landing)
      case 'task_copy_to_main':
        return changes.copyToMain(taskId, landing)
      case 'task_discard':
        return changes.discard(taskId)
      case 'task_remove':
        return board.remove(taskId)
    }
  }
  const commitAndValidate = async (): Promise<void> => {
    // What is saved after the look at it doesn't land. Why something can't be committed is told by the landing.
    if (lands) {
      // A failed commit becomes `false` instead of an error, so validation still takes place and
      // the landing is reached with `asCommitted` false and `onto` undefined.
      asCommitted = await changes.commitWork(action.taskId).then(Boolean, () => false)
      if (asCommitted) onto = await currentBranch(taskRepo(getTask(action.taskId)))
    }
    // Comes after the commit, so the approval is checked against the work as it stands then.
    await validate()
  }
  return serialized(run, { writesMain: true, validate: commitAndValidate })(action.taskId)
}

interface GuardedTaskRequest {
  readonly projectId: string
  readonly taskId: string
  readonly operation: 'start' | 'steer' | 'requestChanges'
  /** The answer, the follow-up or the steering. */
  readonly comment?: string
  /** Called last before the task starts. Throws when the caller may not repair this failure of the task again. */
  readonly reserveRepair?: (task: Task) => void
}

export function executeGuardedTask(request: GuardedTaskRequest, validate: Validate): Promise<TaskStartResult> {
  return withTaskLock(request.taskId, () => runGuardedTask(request, validate))
}

interface GuardedTaskInput {
  readonly projectId: string
  readonly title: string
  readonly description: string
  readonly mode: TaskMode
  /** Files that the new task gets copies of. */
  readonly attachments?: readonly TaskAttachment[]
  readonly start: boolean
}

interface GuardedTaskNotices {
  /** Called before anything that could still fail. */
  readonly onCreated?: (task: Task) => void
  readonly warn?: (text: string) => void
}

/** Creates a task for an agent. Nobody else can act on it before it is complete. */
export function createGuardedTask(
  input: GuardedTaskInput,
  validate: Validate,
  { onCreated, warn }: GuardedTaskNotices = {},
): Promise<{ readonly task: Task; readonly started?: TaskStartResult }> {
  const { projectId, title, description, mode, attachments = [], start } = input
  const taskId = randomUUID()
  // The id is made up before the task exists, so its lock is already held when `createTask` makes
  // the task visible.
  return withTaskLock(taskId, async () => {
    await authorizeGuardedTask(projectId, validate)
    const created = createTask({ projectId, title, description, mode, agentGuard: true }, taskId)
    onCreated?.(created)
    try {
      // Attachments beyond the limit are left out without a warning. A copy that throws costs only
      // the attachments: the task stays and creation goes on.
      const copied = copyAttachments(taskId, attachments.slice(0, MAX_TASK_ATTACHMENTS))
      if (copied.length > 0) updateTask(taskId, { attachments: copied })
    } catch (error) {
      warn?.(`Could not copy attachments to task "${cut(title, 80)}": ${errorText(error)}`)
    }
    requireGuard(await checkGuardedTask(projectId, taskId, validate), 'before execution')
    // Calls `runGuardedTask` directly because this function already holds the lock that
    // `executeGuardedTask` would request.
    const started = start ? await runGuardedTask({ projectId, taskId, operation: 'start' }, validate) : undefined
    // Read again, since `created` predates the attachments and the start.
    return { task: getTask(taskId), ...(started ? { started } : {}) }
  })
}

export function updateGuardedTask(
  { projectId, taskId, patch }: { readonly projectId: string; readonly taskId: string; readonly patch: TaskPatch },
  validate: Validate,
): Promise<Task> {
  return withTaskLock(taskId, async () => {
    await checkGuardedTask(projectId, taskId, validate)
    updateTask(taskId, { agentGuard: true })
    board.update(taskId, patch)
    // The patch and the awaited validation come after the flag was set, so the guard is confirmed
    // once more before the task is returned.
    return requireGuard(await checkGuardedTask(projectId, taskId, validate), 'during update')
  })
}

/**
 * Expects the caller to hold the task's lock. Steering skips the wait for idle, as it addresses a
 * run in progress.
 */
async function runGuardedTask(request: GuardedTaskRequest, validate: Validate): Promise<TaskStartResult> {
  const { projectId, taskId, operation } = request
  const comment = request.comment?.trim() ?? ''
  const task = await checkGuardedTask(projectId, taskId, validate)
  if (operation !== 'steer') await whenIdle(taskId)
  // The comment is trimmed first, so "  " counts as none. Without one, only a `start` of a task
  // that isn't waiting for input passes.
  if (comment === '' && (operation !== 'start' || task.runState === 'needs_input')) {
    throw new ServiceError('invalid_request', 'A task answer or steering comment is required')
  }
  if (!task.agentGuard) updateTask(taskId, { agentGuard: true })
  const guarded = requireGuard(await checkGuardedTask(projectId, taskId, validate), 'before execution')
  // Repeats the earlier test on fresh data: the task may have come to need input during the awaits
  // since `task` was read.
  if (guarded.runState === 'needs_input' && comment === '') {
    throw new ServiceError('invalid_request', 'A task answer is required')
  }
  request.reserveRepair?.(guarded)
  if (operation === 'steer') return board.steer(taskId, comment)
  // A `start` with a comment also goes through `requestChanges`, so that the answer reaches the
  // task.
  return comment === '' ? board.start(taskId) : board.requestChanges(taskId, comment)
}

async function checkGuardedTask(projectId: string, taskId: string, validate: Validate): Promise<Task> {
  await authorizeGuardedTask(projectId, validate)
  const task = assertTaskInProject(taskId, projectId)
  // The flag alone isn't enough. A task flagged during an unguarded run has `agentGuard` set, but
  // `isGuardedTaskRunning` is false, so it is refused as busy.
  if (isRunning(taskId) && !(task.agentGuard && isGuardedTaskRunning(taskId))) {
    throw new ServiceError('busy', 'Stop the active unguarded task before restarting it with protection')
  }
  return task
}

async function authorizeGuardedTask(projectId: string, validate: Validate): Promise<void> {
  // Without an `authorize` in the current context, the call is refused before `validate` runs.
  if (!operationContext.current()?.authorize) {
    throw new ServiceError('forbidden', 'Agent task execution requires authorization')
  }
  authorizeOperation()
  await validate()
  getProject(projectId)
}

function requireGuard(task: Task, moment: string): Task {
  if (!task.agentGuard) throw new ServiceError('conflict', `Task protection changed ${moment}`)
  return task
}
