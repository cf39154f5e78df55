import { present } from '../../shared/json.ts'
import { WORKSPACE_TARGET } from '../../shared/settings.ts'
import type { Task } from '../../shared/types.ts'
import { listRuns } from '../db/runs.ts'
import { findTask, savedRequest, saveRequest } from '../db/tasks.ts'
import type { SteeringMessage, TaskStartOptions } from './types.ts'

/**
 * What the user has said to a task, beyond its description. It stands in the store: a start after a failure, a stop or a
 * crash still knows every word.
 */
interface SavedRequest {
  /** Runs have dealt with it, and the change that a reviewer sees holds it. */
  readonly done: readonly SteeringMessage[]
  /** What no run has finished yet. */
  readonly open: OpenRequest | null
}

interface OpenRequest {
  /** What the task itself describes is still to be done, not only what the user has added. */
  readonly wholeTask: boolean
  /** Oldest first. */
  readonly said: readonly SteeringMessage[]
}

function load(taskId: string): SavedRequest {
  return (savedRequest(taskId) as SavedRequest | null) ?? { done: [], open: null }
}

/** The options of a start, together with what earlier starts have left undone. */
export function takeUpRequest(task: Task, options: TaskStartOptions): TaskStartOptions {
  if (options.resolveConflicts) return options
  const { done, open } = load(task.id)
  const message = messageOf(options)
  if (!message) {
    // A finished task that starts again without a word does all of it again.
    const request = open ? { done, open } : { done: [], open: { wholeTask: true, said: done } }
    saveRequest(task.id, request satisfies SavedRequest)
    return { ...options, ...optionsOf(request.open.said), wholeTask: request.open.wholeTask }
  }
  const said = [...(open?.said ?? []), message]
  const wholeTask = open?.wholeTask ?? !hasResult(task)
  saveRequest(task.id, { done, open: { wholeTask, said } } satisfies SavedRequest)
  return { ...options, ...optionsOf(said), latest: message.text, wholeTask }
}

/** What the user says while agents are at work on the task. */
export function addToRequest(taskId: string, message: SteeringMessage): void {
  const { done, open } = load(taskId)
  const { wholeTask, said } = open ?? { wholeTask: false, said: [] }
  saveRequest(taskId, { done, open: { wholeTask, said: [...said, message] } } satisfies SavedRequest)
}

/** A run has come to its own end. One that asks has not finished yet; the last messages came too late for it. */
export function settleRequest(taskId: string, unheard: number): void {
  const { done, open } = load(taskId)
  if (!open) return
  const said = open.said.slice(0, open.said.length - unheard)
  const asks = findTask(taskId)?.runState === 'needs_input'
  const request = asks ? { done, open: { ...open, said } } : { done: [...done, ...said], open: null }
  saveRequest(taskId, request satisfies SavedRequest)
}

/** The user has taken the task's result as it is or thrown it away, or other tasks have taken over. */
export function dropRequest(taskId: string): void {
  saveRequest(taskId, null)
}

/** Everything that the change on the task's branch is to answer to. */
export function allThatWasSaid(taskId: string): string {
  const { done, open } = load(taskId)
  return wordsOf([...done, ...(open?.said ?? [])])
}

/** What earlier runs have dealt with. */
export function saidBefore(taskId: string): string {
  return wordsOf(load(taskId).done)
}

function hasResult({ id, worktreePath, appliedCommit, repo }: Task): boolean {
  if (repo === WORKSPACE_TARGET) return listRuns(id).some(({ role }) => role === 'worker')
  return Boolean(worktreePath || appliedCommit)
}

// Words as a start gets them

function messageOf(options: TaskStartOptions): SteeringMessage | undefined {
  const { feedback = '', feedbackImages = [], feedbackDocuments = [], feedbackAttachments = [] } = options
  if (feedback === '' && feedbackImages.length === 0 && feedbackDocuments.length === 0) return undefined
  return { text: feedback, images: feedbackImages, documents: feedbackDocuments, attachments: feedbackAttachments }
}

function optionsOf(messages: readonly SteeringMessage[]): TaskStartOptions {
  const attachments = messages.flatMap((message) => message.attachments)
  return present({
    feedback: wordsOf(messages) || undefined,
    feedbackImages: messages.flatMap(({ images }) => images),
    feedbackDocuments: messages.flatMap(({ documents }) => documents),
    feedbackAttachments: attachments.length > 0 ? attachments : undefined,
  })
}

export function wordsOf(messages: readonly SteeringMessage[]): string {
  return messages
    .map(({ text }) => text)
    .filter((text) => text !== '')
    .join('\n\n')
}

/** The start that answers to what was said too late for the last run. */
export function followUpOf(task: Task, messages: readonly SteeringMessage[]): TaskStartOptions {
  const options = optionsOf(messages)
  return { ...options, feedback: feedbackFor(task, options.feedback ?? '') }
}

/** The user's words for agents that remember nothing of a question the task is waiting with. */
export function feedbackFor({ runState, statusText }: Task, said: string): string {
  return runState === 'needs_input' ? `You asked:\n${statusText ?? ''}\n\nThe user answered:\n${said}` : said
}
