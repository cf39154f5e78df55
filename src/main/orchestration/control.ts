import { cut, errorText, isDiskFull } from '../../shared/texts.ts'
import type { AgentConfig, NeedsInputKind, RunStatus, Task, TaskAttachment } from '../../shared/types.ts'
import { within } from '../../shared/within.ts'
import { createExhaustionTracker } from '../agents/fallback.ts'
import { addRunEvent, listRuns, updateRun } from '../db/runs.ts'
import { findTask, getTask, type TaskChange, updateTask } from '../db/tasks.ts'
import { setTasksRunning } from '../power/keepAwake.ts'
import { inBackground } from '../base/processTurns.ts'
import { withTaskLock } from '../base/locks.ts'
import { operationContext, operationsStopping } from '../base/operationContext.ts'
import { holdOffSleep, letSleep } from '../power/sleepGuard.ts'
import { CancelledError } from './errors.ts'
import { partitionAttachmentPaths } from './prompts/blocks.ts'
import { addToRequest, followUpOf, settleRequest, standingRuns, takeUpRequest, workerRuns } from './request.ts'
import type { PipelineControl, PreviousWorker, RunRequest, SteeringMessage, TaskStartOptions } from './types.ts'

const MAX_NEEDS_INPUT_CHARS = 20_000
const MAX_FAILURE_CHARS = 1000

/** How long the next step waits for agents and checks to leave the worktree. An agent is killed after 3 seconds. */
const STOP_LIMIT_MS = 5000

/** How soon it is tried again to settle a task whose end found the disk full. */
const SETTLE_AGAIN_MS = 1000

/** Takes a task from its start to a settled state. Its first write must come before its first wait. */
type Pipeline = (control: PipelineControl, taskId: string, request: RunRequest) => Promise<void>

interface ActivePipeline {
  readonly control: PipelineControl
  ended: Promise<void>
  /** The pipeline has settled its task itself; it neither failed nor was stopped. */
  settled: boolean
  /** The user wants the task back at work as soon as the stopped pipeline has ended. */
  startAgain: boolean
}

const active = new Map<string, ActivePipeline>()
let runPipeline: Pipeline | undefined

/** The stages of the pipeline start and stop tasks themselves, so this module can't import them. */
export function usePipeline(pipeline: Pipeline): void {
  runPipeline = pipeline
}

// Starting and stopping

/** Starts the task's agents in the background. Does nothing while they are at work. */
export function startTask(taskId: string, options: TaskStartOptions = {}, startedAt = Date.now()): void {
  if (active.has(taskId)) return
  if (!runPipeline) throw new Error('No pipeline was given to run tasks')
  const pipeline = runPipeline
  const task = getTask(taskId)
  const request = takeUpRequest(task, options)
  const control: PipelineControl = {
    startedAt,
    cancelled: false,
    agentGuard: task.agentGuard,
    current: null,
    currentRole: null,
    exhausted: createExhaustionTracker(),
    steering: [],
    interrupted: false,
    verification: null,
  }
  const entry: ActivePipeline = { control, ended: Promise.resolve(), settled: false, startAgain: false }
  active.set(taskId, entry)
  syncKeepAwake()
  // The agents outlive the phone command or chat turn that started them.
  entry.ended = operationContext.runOutside(() => inBackground(() => runToEnd(pipeline, entry, taskId, request)))
}

async function runToEnd(pipeline: Pipeline, entry: ActivePipeline, taskId: string, request: RunRequest): Promise<void> {
  try {
    await pipeline(entry.control, taskId, request)
    entry.settled = true
    settleRequest(taskId, entry.control.steering.length, request)
  } catch (error) {
    settleFailure(taskId, entry.control, error)
  }
  active.delete(taskId)
  syncKeepAwake()
  continueAfter(taskId, entry)
}

/** Tells the task's agents to stop and does not wait for them. */
export function cancelTask(taskId: string): void {
  const entry = active.get(taskId)
  if (!entry) return
  const { control } = entry
  const alreadyStopping = control.cancelled
  entry.startAgain = false
  control.cancelled = true
  control.current?.cancel()
  control.verification?.abort()
  if (!alreadyStopping) showStopping(taskId)
}

/** Some agent programs take seconds to end. One that has filled the disk is stopped all the same, though nothing can say so. */
function showStopping(taskId: string): void {
  try {
    updateTask(taskId, { statusText: 'Stopping…' })
  } catch (error) {
    console.warn('A task could not say that it is being stopped', error)
  }
}

export function cancelAll(): void {
  for (const taskId of active.keys()) cancelTask(taskId)
}

/** Stops the task and waits, within a bound, until nothing works in its folder any more. */
export async function stopTask(taskId: string): Promise<void> {
  cancelTask(taskId)
  await whenStopped(taskId)
}

/** Waits, within a bound, for a task that was told to stop. */
export async function whenStopped(taskId: string): Promise<void> {
  const entry = active.get(taskId)
  if (entry?.control.cancelled) await within(STOP_LIMIT_MS, entry.ended)
}

/** Starts a task whose pipeline may still be on its way out; then it starts when that has ended. */
export function startAfterStop(taskId: string): void {
  const entry = active.get(taskId)
  if (!entry) startTask(taskId)
  else if (entry.control.cancelled) entry.startAgain = true
}

export function isRunning(taskId: string): boolean {
  return active.has(taskId)
}

export function isStopping(taskId: string): boolean {
  return active.get(taskId)?.control.cancelled ?? false
}

export function isGuardedTaskRunning(taskId: string): boolean {
  return active.get(taskId)?.control.agentGuard ?? false
}

/** A computer that can't be kept awake is no reason to keep a task from starting or ending. */
function syncKeepAwake(): void {
  try {
    if (active.size > 0) holdOffSleep()
    else letSleep()
    setTasksRunning(active.size > 0)
  } catch (error) {
    console.warn('The computer could not be kept awake', error)
  }
}

/**
 * Writes how a pipeline ended that did not settle its task itself. Never fails: nobody awaits a pipeline. While the disk is
 * full it tries `again`, or the card would say for ever that agents are at work, and nobody could stop or start them.
 */
function settleFailure(taskId: string, control: PipelineControl, error: unknown, again = false): void {
  try {
    const task = findTask(taskId)
    if (!task || (again && active.has(taskId))) return
    const stopped = control.cancelled || error instanceof CancelledError
    closeRuns(taskId, stopped ? 'cancelled' : 'failed')
    // A move or a discard may have settled the task already.
    if ((stopped || again) && task.runState !== 'running') return
    if (stopped) updateTask(taskId, { runState: 'idle', statusText: 'Stopped' })
    else updateTask(taskId, { runState: 'failed', statusText: cut(errorText(error), MAX_FAILURE_CHARS) })
  } catch (failure) {
    if (!again) console.error('A task could not be settled', failure)
    if (isDiskFull(failure)) setTimeout(settleFailure, SETTLE_AGAIN_MS, taskId, control, error, true).unref()
  }
}

/** An attempt closes its own run, unless that could not be stored. */
function closeRuns(taskId: string, status: RunStatus): void {
  for (const run of listRuns(taskId)) if (run.status === 'running') updateRun(run.id, { status, endedAt: Date.now() })
}

/** What the user has asked for while the pipeline was ending. */
function continueAfter(taskId: string, { control, settled, startAgain }: ActivePipeline): void {
  try {
    if (operationsStopping()) return
    const unheard = !control.cancelled && control.steering.length > 0
    if (unheard) startTask(taskId, settled ? followUpOf(getTask(taskId), control.steering) : {})
    else if (startAgain && findTask(taskId)?.column === 'in_progress') startTask(taskId)
  } catch (error) {
    console.error('A task could not be started again', error)
  }
}

// Steering

/** Hands the user's words to the agents at work; false when there are none to hear them. */
export function steerTask(
  taskId: string,
  text: string,
  images: readonly string[] = [],
  documents: readonly string[] = [],
  attachments: readonly TaskAttachment[] = [],
): boolean {
  const control = active.get(taskId)?.control
  if (!control || control.cancelled) return false
  const sent = partitionAttachmentPaths(images)
  const message: SteeringMessage = {
    text,
    images: sent.images,
    documents: [...new Set([...sent.documents, ...documents])],
    attachments,
  }
  addToRequest(taskId, message)
  control.steering.push(message)
  const files = message.images.length + message.documents.length
  logOnLatestRun(taskId, `You (steering): ${text}${files > 0 ? `\n📎 ${files} attachment(s)` : ''}`)
  interruptWorker(control)
  return true
}

/** Stops a worker that was told something since its prompt was written; its next turn begins with that. */
export function interruptWorker(control: PipelineControl): void {
  if (control.currentRole !== 'worker' || control.steering.length === 0) return
  control.interrupted = true
  control.current?.cancel()
}

// Children and earlier workers

/** Starts a child from its parent's pipeline. A guarded parent has only guarded children. */
export function startChildTask(
  parentControl: PipelineControl,
  parent: Task,
  childId: string,
  options: TaskStartOptions = {},
): Promise<void> {
  return withTaskLock(childId, () => {
    if (parentControl.cancelled) throw new CancelledError()
    const child = getTask(childId)
    if (child.projectId !== parent.projectId || child.parentId !== parent.id) {
      throw new Error('Child task belongs to another parent or project')
    }
    if (parent.agentGuard) {
      if (isRunning(childId) && !(child.agentGuard && isGuardedTaskRunning(childId))) {
        throw new Error('Stop the active unguarded child task before restarting it')
      }
      if (!child.agentGuard && !updateTask(childId, { agentGuard: true }).agentGuard) {
        throw new Error('Child task protection changed before execution')
      }
    }
    startTask(childId, options, parentControl.startedAt)
  })
}

/** Who did the last work that still stands, as the roster has it, and in which agent session. */
export function lastWorker(taskId: string, workers: readonly AgentConfig[]): PreviousWorker | null {
  const run = workerRuns(standingRuns(taskId)).at(-1)
  if (!run) return null
  const { provider, model, cliSessionId } = run
  const known = workers.find((worker) => worker.provider === provider && worker.model === model)
  return { worker: known ?? { provider, model }, sessionId: cliSessionId }
}

// What the stages write

/**
 * Every write of a stage to its task. A pipeline that was stopped writes nothing more: the user's own operation has
 * settled the task, or the pipeline's end does.
 */
export function writeTask(taskId: string, fields: TaskChange): Task {
  if (active.get(taskId)?.control.cancelled) throw new CancelledError()
  return updateTask(taskId, fields)
}

export function setStatus(taskId: string, statusText: string, fields: TaskChange = {}): Task {
  return writeTask(taskId, { ...fields, statusText })
}

export function finishWaiting(taskId: string, statusText: string): void {
  setStatus(taskId, statusText, { column: 'review', runState: 'waiting' })
}

export function finishNeedsInput(taskId: string, question: string, kind: NeedsInputKind = 'question'): void {
  setStatus(taskId, cut(question.trim(), MAX_NEEDS_INPUT_CHARS), {
    column: 'in_progress',
    runState: 'needs_input',
    needsInputKind: kind,
  })
}

/** Notes something on the timeline, below what the last agent did. A task without runs has no timeline. */
export function logOnLatestRun(taskId: string, text: string): void {
  const run = listRuns(taskId).at(-1)
  if (run) addRunEvent(run.id, taskId, { type: 'system', text })
}

export function assertActive(control: PipelineControl): void {
  if (control.cancelled) throw new CancelledError()
}
