import type { ChatSchedule, RunState, Task } from '../../shared/types.ts'
import { openChatSchedules, updateChatSchedule } from '../db/chatSchedules.ts'
import { transaction } from '../db/open.ts'
import { listProjects } from '../db/projects.ts'
import { latestRun } from '../db/runs.ts'
import { findTask, listTasks } from '../db/tasks.ts'
import { subscribe } from '../events.ts'
import { finishTaskFollowUps, openTaskFollowUps } from './schedules/followUps.ts'
import { readChatState, removeChatState, writeChatState } from './schedules/state.ts'
import { noteWorker } from './turns/cardFiles.ts'

/** When a task was last set going, and how that ended. */
interface TaskTransition {
  readonly state: RunState
  readonly runningAt?: number
  readonly runId?: string
  /** Names the end as the occasion for a turn. Only while the task rests after a run that was seen to begin. */
  readonly triggerKey?: string
  readonly settledAt?: number
}

const SETTLED: readonly RunState[] = ['waiting', 'failed', 'needs_input']

/** Has the chat know how tasks end, and makes the follow-ups due that wait for it. Gives back what stops that. */
export function startTaskTransitions(): () => void {
  const stop = subscribe(({ type, payload }) => {
    if (type === 'taskChanged') observe(payload)
    else if (type === 'chatScheduleChanged') reconcileFollowUp(payload)
    else if (type === 'runChanged') {
      const task = findTask(payload.taskId)
      if (task) observe(task)
      noteWorker(payload).catch((error: unknown) => console.error('Could not tell whose loose files are', error))
    } else if (type === 'taskRemoved') {
      finishTaskFollowUps(payload.projectId, payload.id)
      removeChatState(stateKey(payload.id))
    }
  })
  transaction(() => {
    for (const { id } of listProjects()) {
      for (const task of listTasks(id)) observe(task, true)
      for (const schedule of openChatSchedules(id)) reconcileFollowUp(schedule)
    }
  })
  return stop
}

export function taskTransition(taskId: string): TaskTransition | undefined {
  return readChatState(stateKey(taskId))
}

/** Runs with every change of a task. `recovering`: what the core did not see happen is found out from the task's runs. */
function observe(task: Task, recovering = false): void {
  const stored = taskTransition(task.id)
  const next = transitionOf(task, stored, recovering)
  if (JSON.stringify(next) !== JSON.stringify(stored)) writeChatState(stateKey(task.id), next)
  if (isSettled(task)) for (const schedule of openTaskFollowUps(task.projectId, task.id)) reconcileFollowUp(schedule)
}

function transitionOf(task: Task, stored: TaskTransition | undefined, recovering: boolean): TaskTransition {
  const { id, runState: state } = task
  const { runningAt, runId } = stored ?? {}
  const known = { ...(runningAt === undefined ? {} : { runningAt }), ...(runId === undefined ? {} : { runId }) }
  if (state === 'running' && stored?.state !== 'running') return { state, runningAt: task.updatedAt }
  if (!isSettled(task)) return { state, ...known }

  const latest = latestRun(id)
  const run = latest && latest.startedAt >= (runningAt ?? 0) ? latest : undefined
  const hasJustSettled = stored?.state === 'running'
  const rests = stored?.state === state && stored.triggerKey !== undefined
  const hasSettledUnseen = recovering && run !== undefined && run.status !== 'running'
  if (!hasJustSettled && !rests && !hasSettledUnseen) return { state, ...known }
  // A task can fail before anybody runs.
  const settledRun = run?.id ?? runId ?? `registration:${runningAt}`
  const triggerKey = `watch:${id}:${settledRun}:${state}`
  const toldAt = stored?.triggerKey === triggerKey ? stored.settledAt : undefined
  const endedAt = recovering ? run?.endedAt : undefined
  return { state, ...known, runId: settledRun, triggerKey, settledAt: toldAt ?? endedAt ?? Date.now() }
}

/** Whether a follow-up may run. One that waits for a task needs the end of the run that it was made for, or of a later one. */
export function taskFollowUpReady({ projectId, spec }: ChatSchedule): boolean {
  if (spec.kind !== 'onTaskSettled') return true
  const task = findTask(spec.taskId)
  if (task?.projectId !== projectId || !isSettled(task)) return false
  const run = latestRun(task.id)
  if (run && run.startedAt >= spec.startedAt) return run.status !== 'running'
  const { settledAt, runningAt = 0 } = taskTransition(task.id) ?? {}
  return settledAt !== undefined && runningAt >= spec.startedAt
}

function reconcileFollowUp(schedule: ChatSchedule): void {
  const { id, spec, status, nextRunAt } = schedule
  const waits = spec.kind === 'onTaskSettled' && status === 'active' && nextRunAt === null
  if (waits && taskFollowUpReady(schedule)) updateChatSchedule(id, { nextRunAt: Date.now() })
}

function isSettled({ runState }: Task): boolean {
  return SETTLED.includes(runState)
}

function stateKey(taskId: string): string {
  return `task:${taskId}`
}
