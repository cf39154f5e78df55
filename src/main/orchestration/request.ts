import { present } from '../../shared/json.ts'
import { WORKSPACE_TARGET } from '../../shared/settings.ts'
import type { Run, Task, TaskResult } from '../../shared/types.ts'
import { attemptMetrics, latestRun, listRuns } from '../db/runs.ts'
import { findTask, getTask, savedRequest, saveRequest } from '../db/tasks.ts'
import type { Assignment } from './taskRun.ts'
import type { OrchestratorPlan, RunRequest, SteeringMessage, TaskStartOptions } from './types.ts'

/**
 * What the user has said to a task, beyond its description. It stands in the store: a start after a failure, a stop or a
 * crash still knows every word.
 */
interface SavedRequest {
  /** Runs have dealt with it, and the change that a reviewer sees holds it. */
  readonly done: readonly SteeringMessage[]
  /** What no run has finished yet. */
  readonly open: OpenRequest | null
  /** The latest work that the user has thrown away. */
  readonly discarded?: DiscardedWork
  /** Work that nobody has reviewed yet, or whose review has failed or did not count. */
  readonly unreviewed?: (UnreviewedWork & { readonly lastRun: string | undefined; readonly text?: string }) | undefined
  /** The user has confirmed that the work is to go, and it is not gone yet. */
  readonly discarding?: boolean
  /** There was nothing to check the present work with, or what the checks could not say of it. */
  readonly unchecked?: boolean | string | undefined
  /** What the latest plan has named to check the work with, where the project has no other checks. */
  readonly checks?: readonly string[]
  /** Files that git ignores and that workers have named as results of the present work. */
  readonly results?: readonly string[]
  /** What has become of those that landings have brought. */
  readonly landedResults?: readonly TaskResult[]
}

interface DiscardedWork {
  /** The last run that took part in it. */
  readonly lastRun: string | null
  /** What had been applied before. */
  readonly appliedCommit: string | null
}

/** What a review needs to know of work that an earlier run has done. */
interface UnreviewedWork extends Pick<Assignment, 'worker' | 'sessionId' | 'plan' | 'byHand' | 'byOrchestrator'> {
  readonly report: string
}

interface OpenRequest {
  /** What the task itself describes is still to be done, not only what the user has added. */
  readonly wholeTask: boolean
  /** Oldest first. */
  readonly said: readonly SteeringMessage[]
  /** How many of them came before the latest worker began. Those after them were stopped on their way to one. */
  readonly heard?: number
  readonly latestWorker?: string | null
  /** Of what the task said then. */
  readonly planned?: { readonly plan: OrchestratorPlan; readonly text: string } | undefined
}

const NOTHING_SAID: SavedRequest = { done: [], open: null, unreviewed: undefined }

function load(taskId: string): SavedRequest {
  return (savedRequest(taskId) as SavedRequest | null) ?? NOTHING_SAID
}

function save(taskId: string, request: SavedRequest): void {
  saveRequest(taskId, request)
}

/** Adds what a start asks for to what earlier ones have left undone. */
export function takeUpRequest(task: Task, options: TaskStartOptions): RunRequest {
  const { workerIndex, resolveConflicts } = options
  if (resolveConflicts) return { resolveConflicts, said: [], heard: 0, wholeTask: false, answered: '' }
  const saved = load(task.id)
  const message = messageOf(options)
  // A finished task that starts again without a word does all of it again, but nothing that was added to it.
  const open: OpenRequest = saved.open ?? { wholeTask: !message || !hasResult(task), said: [] }
  const isRewritten = (saved.unreviewed?.text ?? textOf(task)) !== textOf(task)
  const before = isRewritten ? { ...open, wholeTask: true } : open
  const latestWorker = workerRuns(listRuns(task.id)).at(-1)?.id ?? null
  const heard = latestWorker === before.latestWorker ? (before.heard ?? 0) : before.said.length
  const said = message ? [...before.said, message] : before.said
  const asksForWork = message !== undefined || workerIndex !== undefined || isRewritten
  const planned = asksForWork || before.planned?.text !== textOf(task) ? undefined : before.planned
  save(task.id, {
    ...saved,
    open: { ...before, said, heard, latestWorker, planned },
    ...(asksForWork ? { unreviewed: undefined } : {}),
  })
  return {
    ...present({ workerIndex, latest: message, plan: planned?.plan }),
    said,
    heard: message ? heard : 0,
    wholeTask: before.wholeTask,
    // Plans, and tasks that were split, have handed their answers on.
    answered: before.wholeTask && hasResult(task) ? wordsOf(saved.done) : '',
  }
}

/** What the user says while agents are at work on the task. */
export function addToRequest(taskId: string, message: SteeringMessage): void {
  const saved = load(taskId)
  const open = saved.open ?? { wholeTask: false, said: [] }
  save(taskId, {
    ...saved,
    open: { ...open, said: [...open.said, message], planned: undefined },
    unreviewed: undefined,
  })
}

/** Whoever only starts the task again pays for no other plan, until a run has finished the work. */
export function notePlan(task: Task, plan: OrchestratorPlan): void {
  const saved = load(task.id)
  if (saved.open) save(task.id, { ...saved, open: { ...saved.open, planned: { plan, text: textOf(task) } } })
}

/**
 * Whatever ends the task's run from here on, the next start has nothing to do but to have this checked and reviewed, unless the
 * user asks for more or another agent works before.
 */
export function noteUnreviewed(task: Task, { resolveConflicts }: RunRequest, work: UnreviewedWork): void {
  const saved = load(task.id)
  // Who resolves conflicts does nothing of what was still to be done.
  if (resolveConflicts && saved.open) return
  save(task.id, { ...saved, unreviewed: { ...work, lastRun: lastWork(task.id), text: textOf(task) } })
}

export function dropUnreviewed(taskId: string): void {
  save(taskId, { ...load(taskId), unreviewed: undefined })
}

function lastWork(taskId: string): string | undefined {
  return listRuns(taskId).findLast(({ role }) => role !== 'reviewer')?.id
}

/** All that the user can change on the card itself. */
function textOf({ title, description, attachments }: Task): string {
  return JSON.stringify([title, description, ...attachments.map(({ id }) => id)])
}

/** Whether the card still says what it said then: a plan holds for nothing else. */
export function readsLike(then: Task): boolean {
  return textOf(getTask(then.id)) === textOf(then)
}

export function unreviewedWork(taskId: string): UnreviewedWork | undefined {
  const { unreviewed } = load(taskId)
  return unreviewed?.lastRun === lastWork(taskId) ? unreviewed : undefined
}

/** A run has come to its own end. One that asks has not finished yet; the last messages came too late for it. */
export function settleRequest(taskId: string, unheard: number, { resolveConflicts }: RunRequest): void {
  const saved = { ...load(taskId), unreviewed: undefined }
  const { done, open } = saved
  if (!open) return save(taskId, saved)
  const said = open.said.slice(0, open.said.length - unheard)
  // Who resolves conflicts does nothing else, but a reviewer after that has looked for all that was asked.
  const untouched = resolveConflicts && latestRun(taskId)?.role !== 'reviewer'
  const unfinished = untouched || findTask(taskId)?.runState === 'needs_input'
  save(taskId, unfinished ? { ...saved, open: { ...open, said } } : { ...saved, done: [...done, ...said], open: null })
}

/** The user has taken the task's result as it is, or other tasks have taken over. */
export function dropRequest(taskId: string): void {
  save(taskId, { ...load(taskId), ...NOTHING_SAID })
}

/** The user has taken the task's result into main, once more perhaps. */
export function noteLanding(taskId: string, results: readonly TaskResult[]): void {
  const others = landedResults(taskId).filter(({ path }) => !results.some((result) => result.path === path))
  save(taskId, { ...load(taskId), ...NOTHING_SAID, results: [], landedResults: [...others, ...results] })
}

export function noteUnchecked(taskId: string, unchecked: SavedRequest['unchecked']): void {
  save(taskId, { ...load(taskId), unchecked })
}

export function whatIsUnchecked(taskId: string): true | string | undefined {
  return load(taskId).unchecked || undefined
}

export function noteChecks(taskId: string, checks: readonly string[]): void {
  save(taskId, { ...load(taskId), checks })
}

export function notedChecks(taskId: string): readonly string[] {
  return load(taskId).checks ?? []
}

export function noteResults(taskId: string, names: readonly string[]): void {
  if (names.length === 0) return
  save(taskId, { ...load(taskId), results: [...new Set([...namedResults(taskId), ...names])] })
}

export function namedResults(taskId: string): readonly string[] {
  return load(taskId).results ?? []
}

export function landedResults(taskId: string): readonly TaskResult[] {
  return load(taskId).landedResults ?? []
}

/** Stands in the store while the work is being removed, so that the next start can finish it. */
export function noteDiscard(taskId: string, discarding: boolean): void {
  save(taskId, { ...load(taskId), discarding })
}

export function isBeingDiscarded(taskId: string): boolean {
  return load(taskId).discarding ?? false
}

/** The user has thrown the task's work away, with all that was said about it. */
export function dropWork({ id, appliedCommit }: Task): void {
  save(id, {
    ...NOTHING_SAID,
    landedResults: landedResults(id),
    discarded: { lastRun: listRuns(id).at(-1)?.id ?? null, appliedCommit },
  })
}

/** The runs whose work was not thrown away: the sessions of all others remember what is gone. */
export function standingRuns(taskId: string): readonly Run[] {
  const runs = listRuns(taskId)
  const { discarded } = load(taskId)
  return discarded ? runs.slice(runs.findIndex(({ id }) => id === discarded.lastRun) + 1) : runs
}

/** Without those that only stood in for another worker and failed before they did anything: its session knows more. */
export function workerRuns(runs: readonly Run[]): readonly Run[] {
  return runs.filter(({ id, role, status }) => {
    const metrics = role === 'worker' && status === 'failed' ? attemptMetrics(id) : undefined
    return role === 'worker' && !(metrics?.['standsIn'] === true && metrics['toolEventCount'] === 0)
  })
}

/** The user has thrown away what was done after the task's last landing. */
export function lostSinceLanding({ id, appliedCommit }: Task): boolean {
  const { discarded } = load(id)
  return appliedCommit !== null && discarded?.appliedCommit === appliedCommit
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

export function hasResult({ id, worktreePath, appliedCommit, repo }: Task): boolean {
  if (repo === WORKSPACE_TARGET) return listRuns(id).some(({ role }) => role === 'worker')
  return Boolean(worktreePath || appliedCommit)
}

// Words as a start gets them

function messageOf(options: TaskStartOptions): SteeringMessage | undefined {
  const { feedback = '', feedbackImages = [], feedbackDocuments = [], feedbackAttachments = [] } = options
  if (feedback === '' && feedbackImages.length === 0 && feedbackDocuments.length === 0) return undefined
  return { text: feedback, images: feedbackImages, documents: feedbackDocuments, attachments: feedbackAttachments }
}

export function wordsOf(messages: readonly SteeringMessage[]): string {
  return messages
    .map(({ text }) => text)
    .filter((text) => text !== '')
    .join('\n\n')
}

/** What the timeline shows of the user's words when a run begins. */
export function latestWords({ latest, said }: RunRequest): string {
  return latest?.text ?? wordsOf(said)
}

/** The start that answers to what was said too late for the last run. */
export function followUpOf(task: Task, messages: readonly SteeringMessage[]): TaskStartOptions {
  return {
    feedback: feedbackFor(task, wordsOf(messages)),
    feedbackImages: messages.flatMap(({ images }) => images),
    feedbackDocuments: messages.flatMap(({ documents }) => documents),
    feedbackAttachments: messages.flatMap(({ attachments }) => attachments),
  }
}

/** The user's words for agents that remember nothing of a question the task is waiting with. */
export function feedbackFor({ runState, statusText }: Task, said: string): string {
  return runState === 'needs_input' ? `You asked:\n${statusText ?? ''}\n\nThe user answered:\n${said}` : said
}
