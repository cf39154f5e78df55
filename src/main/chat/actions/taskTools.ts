/*
 * Lets the agent read, create, change and start the tasks of its project. Changes go through the
 * guarded operations, which receive a check to repeat, because the turn may end while a call
 * waits. Starting and steering share `startTask`, and whatever has started a task ends in
 * `afterStart`, which queues the follow-up turn if one is wanted. Reads return shortened texts and
 * lists to keep the answers small.
 */
import { cut, cutFront } from '../../../shared/texts.ts'
import type { Run, Task, TaskStartResult } from '../../../shared/types.ts'
import { withTaskLock } from '../../base/locks.ts'
import { listRunEvents, listRuns } from '../../db/runs.ts'
import { getTask, listTasks } from '../../db/tasks.ts'
import { assertTaskInProject } from '../../operations/tasks/access.ts'
import { diff, diffSummary } from '../../operations/tasks/changes.ts'
import { createGuardedTask, executeGuardedTask, updateGuardedTask } from '../../operations/tasks/entries.ts'
import { enqueueTaskFollowUp } from '../schedules/followUps.ts'
import { reserveTaskRepair } from '../taskFailure.ts'
import { AssistantToolError } from '../turns/assistantTools.ts'
import { chatRuntime } from '../turns/runtime.ts'
import { followUpDepth, reserve, type ToolCall, type Tools } from './toolCall.ts'

const MAX_DIFF = 60_000
const MAX_DESCRIPTION = 8000
const MAX_RUN_ERROR_EXCERPT = 2000
const SHOWN_RUNS = 5

const FOLLOW_UP_PROMPT =
  'Inspect the task outcome using get_task (and get_task_diff if relevant). If the task failed, investigate why and propose a solution. Leave normal board review, needs_input, and apply flows to the board UI unless the user explicitly asked otherwise.'

interface StartRequest {
  readonly comment?: string | undefined
  readonly followUp?: boolean
  readonly followUpPrompt?: string | undefined
}

type TaskTool =
  'list_tasks' | 'get_task' | 'get_task_diff' | 'create_task' | 'update_task' | 'start_task' | 'steer_task'

export const taskTools: Tools<TaskTool> = {
  list_tasks({ column, query = '', limit }, { session }) {
    // An empty query is contained in every text, so it filters nothing out.
    const wanted = query.toLowerCase()
    const found = listTasks(session.projectId).filter(
      (task) =>
        (column === undefined || task.column === column) &&
        `${task.title}\n${task.description}`.toLowerCase().includes(wanted),
    )
    return { tasks: found.slice(0, limit).map(card) }
  },

  get_task({ taskId }) {
    // Looks at no project itself: `checkCall` is what ties a `taskId` to the session's project.
    const task = getTask(taskId)
    const { repo, branch } = task
    return {
      task: { ...card(task), description: cut(task.description, MAX_DESCRIPTION), repo, branch },
      runs: listRuns(taskId).slice(-SHOWN_RUNS).map(describeRun),
    }
  },

  get_task_diff({ taskId }, { check }) {
    // Both reads happen under one lock, so that summary and diff describe the same state. Each
    // wait, the one for the lock included, is followed by a check.
    return withTaskLock(taskId, async () => {
      check()
      const summary = await diffSummary(taskId)
      check()
      const text = await diff(taskId)
      check()
      // Measured on the full text: 60,000 characters still count as complete, 60,001 as truncated.
      return { summary, diff: cut(text, MAX_DIFF), truncated: text.length > MAX_DIFF }
    })
  },

  async create_task({ title, description, mode, start, followUp, followUpPrompt }, call) {
    const { session, options, check, subjects } = call
    if (start) {
      // Called only for its error. Standing before `reserve`, it keeps a refused follow-up from
      // using up the budget, and no task has been created yet.
      if (followUp) followUpDepth(session)
      // Starting on creation draws on the same budget as the tool `start_task`.
      reserve(session, 'start_task')
    }
    check()
    const { projectId, messageId } = session
    const { attachments, warn } = options
    const { task, started } = await createGuardedTask(
      { projectId, title, description, mode, attachments, start },
      check,
      {
        warn,
        // Records the id from within the creation, so the log still has it if a later step there
        // fails.
        onCreated({ id }) {
          subjects.taskId = id
          chatRuntime().watchChatTask?.(messageId, id)
        },
      },
    )
    const state = started
      ? afterStart(started, { followUp, followUpPrompt }, call)
      : { taskId: task.id, runState: task.runState }
    // Read afresh, since `task` may be out of date once the start has gone through.
    return { ...state, column: getTask(task.id).column }
  },

  async update_task({ taskId, title, description }, { session, check }) {
    // Leaves out what was not given, so the patch names only the fields to change. An empty string
    // is still a value and stays in.
    const patch = { ...(title === undefined ? {} : { title }), ...(description === undefined ? {} : { description }) }
    await updateGuardedTask({ projectId: session.projectId, taskId, patch }, check)
    return { taskId }
  },

  start_task: ({ taskId, ...request }, call) => startTask(taskId, request, call, false),
  steer_task: ({ taskId, comment }, call) => startTask(taskId, { comment }, call, true),
}

async function startTask(taskId: string, request: StartRequest, call: ToolCall, steering: boolean): Promise<object> {
  const { session, check } = call
  const { projectId, messageId } = session
  const { comment, followUp = false } = request
  // Fails before the start if the turn may not make a follow-up; the depth itself is worked out
  // again in `afterStart`.
  if (followUp) followUpDepth(session)
  // Once more with the task's lock, for the question may have come while the call waited.
  const validate = (): void => {
    check()
    if (!steering && comment === undefined && getTask(taskId).runState === 'needs_input') {
      throw new AssistantToolError('invalid_request', 'Answer the task question with comment')
    }
  }
  validate()
  const asked = getTask(taskId).runState === 'needs_input'
  const withComment = steering ? 'steer' : 'requestChanges'
  // An open question comes first: a comment then goes in as `requestChanges`, even when steering.
  // Otherwise no comment means `start`, a comment from `start_task` means `requestChanges`, and
  // one from `steer_task` means `steer`.
  const started = await executeGuardedTask(
    {
      projectId,
      taskId,
      operation: asked ? 'requestChanges' : comment === undefined ? 'start' : withComment,
      ...(comment === undefined ? {} : { comment }),
      reserveRepair: (task) => reserveTaskRepair(task, messageId),
    },
    validate,
  )
  return afterStart(started, request, call)
}

function afterStart(
  started: TaskStartResult,
  { followUp = false, followUpPrompt = FOLLOW_UP_PROMPT }: StartRequest,
  call: ToolCall,
): object {
  const { taskId, runState } = started
  if (!followUp) return { taskId, runState }
  const { session, subjects, check } = call
  const { projectId, messageId } = session
  // The task has already started here. A failure from now on prevents the follow-up but does not
  // undo the start.
  check()
  assertTaskInProject(taskId, projectId)
  const { id } = enqueueTaskFollowUp(projectId, followUpPrompt, started, {
    depth: followUpDepth(session),
    parentMessageId: messageId,
  })
  subjects.scheduleId = id
  return { taskId, runState, followUpScheduleId: id }
}

/**
 * The short form shared by `list_tasks` and `get_task`; it omits the description, which may be
 * long.
 */
function card({ id, title, column, runState, statusText, mode }: Task): object {
  return { id, title, column, runState, statusText, mode }
}

function describeRun({ id, role, provider, status, model, startedAt, endedAt, exitCode }: Run): object {
  // Events are read for failed runs only, and `errors` is left out when they tell nothing.
  const errors = status === 'failed' ? runFailureExcerpt(id) : undefined
  return { role, provider, status, model, startedAt, endedAt, exitCode, ...(errors ? { errors } : {}) }
}

/** The end of what a failed run has said about its failure. */
function runFailureExcerpt(runId: string): string {
  const said = listRunEvents(runId)
    .flatMap(({ event }) => {
      // A `result` event counts only if it is marked as an error; ordinary output is skipped.
      const tells = event.type === 'stderr' || event.type === 'system' || (event.type === 'result' && event.isError)
      return tells ? [event.text.trim()] : []
    })
    .filter((line) => line !== '')
    .join('\n')
  // Shortens from the front, so the last lines before the failure are kept.
  return cutFront(said, MAX_RUN_ERROR_EXCERPT)
}
