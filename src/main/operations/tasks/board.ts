/*
 * Carries out what a user does with the cards of the board: creating, editing, moving and removing
 * tasks, and starting or guiding their agents. Uploaded files are stored first and the change to
 * the task follows in withFiles, which deletes them again if that change fails. Everything that
 * starts or steers agents ends in launched, which gives the caller the resulting state. Because
 * stopping and storing take time, the state of a task is read again after such waits rather than
 * carried over them.
 */
import { isImageAttachment } from '../../../shared/attachmentTypes.ts'
import type {
  AttachmentUpload,
  Task,
  TaskAttachment,
  TaskColumn,
  TaskCreateInput,
  TaskPatch,
  TaskStartResult,
} from '../../../shared/types.ts'
import {
  checkTaskAttachments,
  readAsDataUrl,
  removeAttachmentFile,
  removeTaskAttachments,
  saveAttachments,
} from '../../attachments.ts'
import { newId } from '../../db/ids.ts'
import { transaction } from '../../db/open.ts'
import { getProject } from '../../db/projects.ts'
import { createTask, findTask, getTask, listTasks, removeTask, reorderColumn, updateTask } from '../../db/tasks.ts'
import {
  cancelTask,
  isRunning,
  startAfterStop,
  startTask,
  steerTask,
  stopTask,
  whenStopped,
} from '../../orchestration/control.ts'
import { dropRequest, feedbackFor } from '../../orchestration/request.ts'
import { fallbackTitle, generateTitle, isBlankTitle } from '../../orchestration/planning/titles.ts'
import type { TaskStartOptions } from '../../orchestration/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { authorizeOperation, checkpointOperation } from '../../base/operationContext.ts'
import { assertIdle, assertTaskInProject, whenIdle } from './access.ts'
import { dropWorktree, settleOwnLanding } from './changes.ts'

// Cards

export async function create(input: TaskCreateInput): Promise<Task> {
  const { projectId, title, description, images = [], mode, skipReview = false, direct = false } = input
  // Checked at run time as well, since the input may come from outside the type system. A missing
  // mode becomes `implement`.
  if (mode !== undefined && mode !== 'implement' && mode !== 'plan') {
    throw new ServiceError('invalid_request', 'Invalid task mode')
  }
  // The result isn't used: the call is there to fail before any file is written. It is repeated
  // once the files are stored.
  getProject(projectId)
  const untitled = isBlankTitle(title)
  if (untitled && description.trim() === '') {
    throw new ServiceError('invalid_request', 'A task needs a title or a description')
  }
  const task = {
    projectId,
    title: untitled ? fallbackTitle(description) : title,
    description,
    mode: mode ?? 'implement',
    skipReview,
    direct,
  }
  // The id is made before the task exists, because the files are stored under it.
  const taskId = newId(10)
  await withFiles(taskId, images, 'task', (attachments) => {
    getProject(projectId)
    // The task and its attachments appear together or not at all.
    transaction(() => {
      createTask(task, taskId)
      if (attachments.length > 0) updateTask(taskId, { attachments })
    })
  })
  // A phone must know the task, whatever fails from here on.
  checkpointOperation({ taskId })
  // The title isn't waited for, so the returned task may still carry the one made from its
  // description.
  if (untitled) generateTitle(taskId)
  return getTask(taskId)
}

export function update(taskId: string, { title, description }: TaskPatch): Task {
  // A blank title leaves the old one in place, while an empty description is stored: only an
  // undefined one means no change.
  const named = title?.trim()
  return updateTask(taskId, {
    ...(named ? { title: named } : {}),
    ...(description === undefined ? {} : { description }),
  })
}

export async function addAttachments(taskId: string, uploads: readonly AttachmentUpload[]): Promise<Task> {
  // Counts before anything is written: 3 present and 2 new ones are checked as 5. The list is read
  // once more when the new files are added, so that an attachment saved meanwhile isn't lost.
  checkTaskAttachments(getTask(taskId).attachments.length + uploads.length)
  return withFiles(taskId, uploads, 'task', (added) =>
    updateTask(taskId, { attachments: [...getTask(taskId).attachments, ...added] }),
  )
}

export function removeAttachment(taskId: string, attachmentId: string): Task {
  const task = getTask(taskId)
  const attachment = task.attachments.find(({ id }) => id === attachmentId)
  // An attachment that is already gone is no error, so a repeated request does no harm.
  if (!attachment) return task
  // The task lets go of the file before it is deleted. If the update fails, the file is still
  // there for it.
  const changed = updateTask(taskId, { attachments: task.attachments.filter((file) => file !== attachment) })
  removeAttachmentFile(attachment.path)
  return changed
}

export function attachmentData(taskId: string, attachmentId: string): string {
  const attachment = getTask(taskId).attachments.find(({ id }) => id === attachmentId)
  if (!attachment) throw new Error('Attachment not found.')
  return readAsDataUrl(attachment)
}

export async function remove(taskId: string): Promise<void> {
  // The agents have to end before their worktree goes. The task is read after that, as it may have
  // changed while they stopped.
  await stopTask(taskId)
  const task = getTask(taskId)
  // A worktree that can't be removed doesn't keep the card on the board.
  await dropWorktree(task).catch((error: unknown) => console.warn('The worktree of a removed task was left', error))
  removeTask(taskId)
  removeTaskAttachments(taskId)
}

// Columns

/** Puts a card into a column, whose whole order the caller names: a caller that has missed a card is refused. */
export function move(taskId: string, column: TaskColumn, orderedIds: readonly string[]): Task {
  const task = getTask(taskId)
  checkOrder(task, column, orderedIds)
  const arrives = task.column !== column
  const others = orderedIds.filter((id) => id !== taskId)
  // A card that arrives in done goes to the top, wherever the caller put it: `a, t, b` becomes `t,
  // a, b` for the moved card t. Within done the caller's order holds.
  const order = arrives && column === 'done' ? [taskId, ...others] : orderedIds
  reorderColumn(column, order)
  if (!arrives) return getTask(taskId)
  if (column === 'in_progress') {
    // Without autoStart the card only changes its column.
    if (getProject(task.projectId).settings.autoStart) startAfterStop(taskId)
    return getTask(taskId)
  }

  // Has to be asked before cancelTask, or the card could no longer say that its agents were
  // stopped.
  const stopped = isRunning(taskId)
  cancelTask(taskId)
  if (column === 'done') dropRequest(taskId)
  if (column === 'review') {
    return updateTask(taskId, { runState: 'waiting', ...(stopped ? { statusText: 'Stopped, waiting for you' } : {}) })
  }
  return updateTask(taskId, { runState: 'idle', ...(stopped ? { statusText: 'Stopped' } : {}) })
}

function checkOrder({ id: taskId, projectId }: Task, column: TaskColumn, orderedIds: readonly string[]): void {
  const ordered = new Set(orderedIds)
  // A set drops duplicates, so a smaller size means that some id was named twice.
  if (!ordered.has(taskId) || ordered.size !== orderedIds.length) {
    throw new ServiceError('invalid_request', 'Invalid task order.')
  }
  const cards = new Map(listTasks(projectId).map((card) => [card.id, card]))
  for (const id of orderedIds) {
    // A card that isn't among the project's may belong to another project, which gives a clearer
    // refusal than a changed column.
    const card = cards.get(id) ?? assertTaskInProject(id, projectId)
    if (id !== taskId && card.column !== column) {
      throw new ServiceError('conflict', 'Task order contains a task from another column.')
    }
  }
  // Each named card is known to belong here, so equal counts mean that none is missing. If a
  // column holds a and b and t moves in, three are expected, and `a, t` is refused.
  const expected = [...cards.values()].filter((card) => card.column === column || card.id === taskId)
  if (expected.length !== orderedIds.length) {
    throw new ServiceError('conflict', 'Column has changed. Refresh the task order.')
  }
}

// Agents

export async function start(taskId: string, options: TaskStartOptions = {}): Promise<TaskStartResult> {
  await whenIdle(taskId)
  // When an interrupted landing turns out to have landed whole, the task is done and no agents
  // start. The caller still gets its present state.
  const hasLanded = await settleOwnLanding(taskId)
  return launched(taskId, () => {
    if (!hasLanded) startTask(taskId, options)
  })
}

/** A follow-up for a task at rest, or the answer to its question. */
export async function requestChanges(
  taskId: string,
  comment: string,
  uploads: readonly AttachmentUpload[] = [],
): Promise<TaskStartResult> {
  await whenIdle(taskId)
  // The answer isn't used: a follow-up starts new work even if the earlier work has just landed.
  await settleOwnLanding(taskId)
  return withFiles(taskId, uploads, 'followup', (attachments) => followUp(taskId, comment, attachments))
}

/** Guidance for agents at work; for a task at rest it is a follow-up. */
export async function steer(
  taskId: string,
  comment: string,
  uploads: readonly AttachmentUpload[] = [],
): Promise<TaskStartResult> {
  await whenStopped(taskId)
  return withFiles(taskId, uploads, 'followup', (attachments) => {
    // Asked after the files are stored, since the agents may have finished meanwhile. The comment
    // then starts them anew.
    if (!isRunning(taskId)) return followUp(taskId, comment, attachments)
    const { images, documents } = pathsOf(attachments)
    return launched(taskId, () => {
      const heard = steerTask(taskId, words(comment), images, documents, attachments)
      // A pipeline on its way out hears nothing any more.
      if (!heard) assertIdle(taskId)
    })
  })
}

/** The files belong to what was said, not to the task's own attachments. */
function followUp(taskId: string, comment: string, attachments: readonly TaskAttachment[]): TaskStartResult {
  assertIdle(taskId)
  const { images, documents } = pathsOf(attachments)
  return launched(taskId, () =>
    startTask(taskId, {
      feedback: feedbackFor(getTask(taskId), words(comment)),
      feedbackImages: images,
      ...(documents.length > 0 ? { feedbackDocuments: documents } : {}),
      ...(attachments.length > 0 ? { feedbackAttachments: attachments } : {}),
    }),
  )
}

function pathsOf(attachments: readonly TaskAttachment[]): {
  readonly images: readonly string[]
  readonly documents: readonly string[]
} {
  const paths = (wanted: boolean): readonly string[] =>
    attachments.filter((file) => isImageAttachment(file) === wanted).map(({ path }) => path)
  return { images: paths(true), documents: paths(false) }
}

function words(comment: string): string {
  // Files may come without a word, and the agents still need a text that points to them.
  return comment.trim() || 'See the attached file(s).'
}

function launched(taskId: string, launch: () => void): TaskStartResult {
  // Taken before the launch, so that nothing the launch records can be older. The state is read
  // after it, and a launch that throws leaves no checkpoint.
  const startedAt = Date.now()
  launch()
  const result = { taskId, startedAt, runState: getTask(taskId).runState }
  checkpointOperation(result)
  return result
}

/**
 * Stores files and then makes the change that they are for. When the change fails they go again.
 * It has to look at the task anew: writing takes a while. Without files it is made at once.
 */
async function withFiles<T>(
  taskId: string,
  uploads: readonly AttachmentUpload[],
  kind: 'task' | 'followup',
  change: (files: readonly TaskAttachment[]) => T,
): Promise<T> {
  if (uploads.length === 0) return change([])
  const files = await saveAttachments(taskId, uploads, kind)
  try {
    // Inside the try, so that a refusal also removes the stored files.
    authorizeOperation()
    // The change must do its work before it returns. It isn't awaited here, so a promise that
    // failed later would pass by the catch and leave the files.
    return change(files)
  } catch (error) {
    for (const { path } of files) removeAttachmentFile(path)
    // If the task doesn't exist, because creating it failed or it was removed meanwhile, whatever
    // was stored for it goes too.
    if (!findTask(taskId)) removeTaskAttachments(taskId)
    throw error
  }
}
