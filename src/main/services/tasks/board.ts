/*
 * Carries out what a user does with a card: create, edit, move, remove, and start or talk to its
 * agents. Input is checked before anything is stored, so a refused request leaves neither a card
 * nor files behind. The card's state lives in the database and is read afresh after a step that
 * may have changed it. Calls that set agents to work end in `launched`, which records the outcome
 * for the running operation. The functions take no lock themselves.
 */
import { isImageAttachment } from '../../../shared/attachmentTypes.ts'
import type {
  AttachmentUpload,
  Run,
  RunEvent,
  Task,
  TaskAttachment,
  TaskColumn,
  TaskCreateInput,
  TaskPatch,
  TaskStartResult,
} from '../../../shared/types.ts'
import {
  readAsDataUrl,
  removeAttachmentFile,
  removeTaskAttachments,
  saveAttachments,
  validateAttachments,
} from '../../attachments.ts'
import { finishTaskFollowUps } from '../../chat/taskFollowUps.ts'
import { transaction } from '../../db/open.ts'
import { getProject } from '../../db/projects.ts'
import { listRunEvents, listRuns } from '../../db/runs.ts'
import { createTask, getTask, listTasks, removeTask, reorderColumn, updateTask } from '../../db/tasks.ts'
import {
  cancelTask,
  feedbackFor,
  isRunning,
  startAfterStop,
  startTask,
  steerTask,
  stopTask,
} from '../../orchestration/control.ts'
import { fallbackTitle, generateTitle, isBlankTitle } from '../../orchestration/titles.ts'
import type { TaskStartOptions } from '../../orchestration/types.ts'
import { ServiceError } from '../errors.ts'
import { checkpointOperation } from '../operationContext.ts'
import { assertIdle, assertTaskInProject } from './access.ts'
import { dropWorktree } from './changes.ts'

export const MAX_ATTACHMENTS = 20

export function list(projectId: string): readonly Task[] {
  return listTasks(projectId)
}

export function runs(taskId: string): readonly Run[] {
  return listRuns(taskId)
}

export function events(runId: string): readonly RunEvent[] {
  return listRunEvents(runId)
}

// Cards

export function create(input: TaskCreateInput): Task {
  const { projectId, title, description, images = [], mode, skipReview = false, direct = false } = input
  // The type does not hold at run time, so a mode from outside is compared by value. A missing one
  // passes and becomes 'implement' below.
  if (mode !== undefined && mode !== 'implement' && mode !== 'plan') {
    throw new ServiceError('invalid_request', 'Invalid task mode')
  }
  getProject(projectId)
  const untitled = isBlankTitle(title)
  if (untitled && description.trim() === '') {
    throw new ServiceError('invalid_request', 'A task needs a title or a description')
  }
  // Comes before `createTask`, so that refused files leave no empty card behind.
  validateAttachments(images)
  const task = createTask({
    projectId,
    title: untitled ? fallbackTitle(description) : title,
    description,
    mode: mode ?? 'implement',
    skipReview,
    direct,
  })
  // A phone must know the task, whatever fails from here on.
  checkpointOperation({ taskId: task.id })
  // Files are saved under the task's id, so the card has to exist first.
  if (images.length > 0) updateTask(task.id, { attachments: saveAttachments(task.id, images, 'task') })
  // The card already bears the fallback title, so it has a name whatever comes of this call.
  if (untitled) generateTitle(task.id)
  // Read again, because `task` dates from before the attachments were stored.
  return getTask(task.id)
}

/**
 * A blank title is ignored, but an empty description is stored: { title: '  ', description: '' }
 * keeps the title and clears the description. A field left out stays as it is.
 */
export function update(taskId: string, { title, description }: TaskPatch): Task {
  const named = title?.trim()
  return updateTask(taskId, {
    ...(named ? { title: named } : {}),
    ...(description === undefined ? {} : { description }),
  })
}

export function addAttachments(taskId: string, uploads: readonly AttachmentUpload[]): Task {
  const { attachments } = getTask(taskId)
  // Counts old and new files together: 18 kept and 2 new pass, 18 and 3 are refused before any of
  // them is saved.
  if (attachments.length + uploads.length > MAX_ATTACHMENTS) {
    throw new Error(`A task can have at most ${MAX_ATTACHMENTS} attachments.`)
  }
  return updateTask(taskId, { attachments: [...attachments, ...saveAttachments(taskId, uploads, 'task')] })
}

/**
 * An unknown id returns the task unchanged, so removing the same attachment twice does no harm.
 */
export function removeAttachment(taskId: string, attachmentId: string): Task {
  const task = getTask(taskId)
  const attachment = task.attachments.find(({ id }) => id === attachmentId)
  if (!attachment) return task
  const changed = updateTask(taskId, { attachments: task.attachments.filter((file) => file !== attachment) })
  // The file goes after the record. If the update throws, the card still names a file that exists.
  removeAttachmentFile(attachment.path)
  return changed
}

export function attachmentData(taskId: string, attachmentId: string): string {
  const attachment = getTask(taskId).attachments.find(({ id }) => id === attachmentId)
  if (!attachment) throw new Error('Attachment not found.')
  return readAsDataUrl(attachment)
}

/**
 * Stops the agents first, so that none works in the worktree while it is dropped. The task is read
 * after that and kept, because the follow-ups need its project once the row is gone.
 */
export async function remove(taskId: string): Promise<void> {
  await stopTask(taskId)
  const task = getTask(taskId)
  // A worktree that can't be dropped is only logged and does not keep the card from being removed.
  await dropWorktree(task).catch((error: unknown) => console.warn('The worktree of a removed task was left', error))
  removeTask(taskId)
  finishTaskFollowUps(task.projectId, taskId)
  removeTaskAttachments(taskId)
}

// Columns

/** Puts a card into a column, whose whole order the caller names: a caller that has missed a card is refused. */
export function move(taskId: string, column: TaskColumn, orderedIds: readonly string[]): Task {
  const task = getTask(taskId)
  checkOrder(task, column, orderedIds)
  const arrives = task.column !== column
  const others = orderedIds.filter((id) => id !== taskId)
  // A card that arrives in 'done' goes on top, wherever the caller put it: ['b', 'a'] for an
  // arriving 'a' becomes ['a', 'b']. Within 'done' the caller's order stands.
  const order = arrives && column === 'done' ? [taskId, ...others] : orderedIds
  transaction(() => {
    reorderColumn(column, order)
    for (const id of order) updateTask(id, {})
  })
  // A new place in the same column ends here, so sorting cards never cancels a running task.
  if (!arrives) return getTask(taskId)
  if (column === 'in_progress') {
    if (getProject(task.projectId).settings.autoStart) startAfterStop(taskId)
    return getTask(taskId)
  }

  // Has to be asked before `cancelTask`, or the answer would no longer tell whether this move
  // stopped anything. The status text is replaced only if it did.
  const stopped = isRunning(taskId)
  cancelTask(taskId)
  if (column === 'review') {
    return updateTask(taskId, { runState: 'waiting', ...(stopped ? { statusText: 'Stopped, waiting for you' } : {}) })
  }
  return updateTask(taskId, { runState: 'idle', ...(stopped ? { statusText: 'Stopped' } : {}) })
}

/**
 * Lets an order through only if it names the moved card and the column's other cards, each once. A
 * malformed list is an invalid request; one that no longer fits the board is a conflict.
 */
function checkOrder({ id: taskId, projectId }: Task, column: TaskColumn, orderedIds: readonly string[]): void {
  const ordered = new Set(orderedIds)
  if (!ordered.has(taskId) || ordered.size !== orderedIds.length) {
    throw new ServiceError('invalid_request', 'Invalid task order.')
  }
  const cards = new Map(listTasks(projectId).map((card) => [card.id, card]))
  for (const id of orderedIds) {
    // An id that is not among the project's cards is left to `assertTaskInProject`, which refuses
    // it or supplies the card.
    const card = cards.get(id) ?? assertTaskInProject(id, projectId)
    if (id !== taskId && card.column !== column) {
      throw new ServiceError('conflict', 'Task order contains a task from another column.')
    }
  }
  // The moved card counts as if it were there already. With b and c in the column and a arriving,
  // three ids are expected, so [a, b] is refused. The ids are distinct and have passed the loop,
  // so comparing lengths is enough.
  const expected = [...cards.values()].filter((card) => card.column === column || card.id === taskId)
  if (expected.length !== orderedIds.length) {
    throw new ServiceError('conflict', 'Column has changed. Refresh the task order.')
  }
}

// Agents

export function start(taskId: string, options: TaskStartOptions = {}): TaskStartResult {
  assertIdle(taskId)
  return launched(taskId, () => startTask(taskId, options))
}

export function cancel(taskId: string): void {
  cancelTask(taskId)
}

/** A follow-up for a task at rest, or the answer to its question. */
export function requestChanges(
  taskId: string,
  comment: string,
  uploads: readonly AttachmentUpload[] = [],
): TaskStartResult {
  // Comes before the files are saved, so that a refused follow-up leaves none behind.
  assertIdle(taskId)
  const task = getTask(taskId)
  const { images, documents, attachments } = saveFollowUpFiles(taskId, uploads)
  return launched(taskId, () =>
    startTask(taskId, {
      feedback: feedbackFor(task, words(comment)),
      feedbackImages: images,
      ...(documents.length > 0 ? { feedbackDocuments: documents } : {}),
      ...(attachments.length > 0 ? { feedbackAttachments: attachments } : {}),
    }),
  )
}

/** Guidance for agents at work; for a task at rest it is a follow-up. */
export function steer(taskId: string, comment: string, uploads: readonly AttachmentUpload[] = []): TaskStartResult {
  // `requestChanges` saves the uploads itself, so this branch has to come before they are saved
  // here.
  if (!isRunning(taskId)) return requestChanges(taskId, comment, uploads)
  const { images, documents, attachments } = saveFollowUpFiles(taskId, uploads)
  return launched(taskId, () => {
    const heard = steerTask(taskId, words(comment), images, documents, attachments)
    // A pipeline on its way out hears nothing any more.
    if (!heard) assertIdle(taskId)
  })
}

/**
 * `images` and `documents` hold paths, split by kind. `attachments` holds the full records of
 * both.
 */
interface FollowUpFiles {
  readonly images: readonly string[]
  readonly documents: readonly string[]
  readonly attachments: readonly TaskAttachment[]
}

/** They belong to what was said, not to the task's own attachments. */
function saveFollowUpFiles(taskId: string, uploads: readonly AttachmentUpload[]): FollowUpFiles {
  const attachments = uploads.length > 0 ? saveAttachments(taskId, uploads, 'followup') : []
  // Called once for each kind. One image and two documents give one path in `images`, two in
  // `documents` and three entries in `attachments`.
  const paths = (wanted: boolean): readonly string[] =>
    attachments.filter((file) => isImageAttachment(file) === wanted).map(({ path }) => path)
  return { images: paths(true), documents: paths(false), attachments }
}

/**
 * A comment of nothing but spaces becomes a sentence that points to the files, so the agents are
 * never given empty text.
 */
function words(comment: string): string {
  return comment.trim() || 'See the attached file(s).'
}

/**
 * The time is taken before the launch, so nothing the launch does is older than `startedAt`. The
 * run state is read after it. If the launch throws, no checkpoint is made.
 */
function launched(taskId: string, launch: () => void): TaskStartResult {
  const startedAt = Date.now()
  launch()
  const result = { taskId, startedAt, runState: getTask(taskId).runState }
  checkpointOperation(result)
  return result
}
