/*
 * Lets a phone list, inspect, create and steer tasks, mostly by passing validated input on to the
 * tasks service. Where an operation names something inside a task, a run or an attachment, a
 * separate check ties it to that task first or throws. Operations that set agents to work also
 * register the device as a watcher of the task, through watched or, for a new task, in the create
 * handler.
 */
import { COLUMNS } from '../../../shared/settings.ts'
import { ServiceError } from '../../base/errors.ts'
import type { RemoteDevice } from '../../db/remoteDevices.ts'
import { watchTask } from '../../db/remoteWatches.ts'
import { getTask } from '../../db/tasks.ts'
import { assertRunInTask } from '../../operations/tasks/access.ts'
import { tasks } from '../../services/tasks.ts'
import { array, boolean, enumeration, id, integer, object, optional, pictures, string } from '../validation.ts'
import { mutation, type Operations, project, query, task } from './operation.ts'

const title = string(200)
const words = string(100_000)
/**
 * Shared by requestChanges and steer. Their handlers take the pictures from the separate images
 * argument, not from this input's own images field.
 */
const comment = object({ ...task, comment: words, images: optional(pictures) })

/**
 * The events handler looks a run up by runId alone, so taskId matters only to its check. The
 * columns accepted by tasks.move are read from COLUMNS, so one added there is accepted here with
 * no further change.
 */
export const taskOperations: Operations = {
  'tasks.list': query(object(project), ({ projectId }) => tasks.list(projectId)),
  'tasks.get': query(object(task), ({ taskId }) => getTask(taskId)),
  'tasks.runs': query(object(task), ({ taskId }) => tasks.runs(taskId)),
  'tasks.events': query(
    object({ ...task, runId: id }),
    ({ runId }) => tasks.events(runId),
    ({ runId, taskId }) => void assertRunInTask(runId, taskId),
  ),
  'tasks.diffSummary': query(object(task), ({ taskId }) => tasks.diffSummary(taskId)),
  'tasks.diff': query(object(task), ({ taskId }) => tasks.diff(taskId)),
  'tasks.conflicts': query(object(task), ({ taskId }) => tasks.conflicts(taskId)),
  'tasks.attachmentData': query(
    object({ ...task, attachmentId: id }),
    ({ taskId, attachmentId }) => tasks.attachmentData(taskId, attachmentId),
    ({ taskId, attachmentId }) => {
      // A task without attachments falls through to the error, as some gives false for an empty
      // list.
      if (getTask(taskId).attachments.some((attachment) => attachment.id === attachmentId)) return
      throw new ServiceError('not_found', 'Attachment not found in this task.')
    },
  ),

  'tasks.create': mutation(
    object({
      ...project,
      title,
      description: words,
      images: optional(pictures),
      mode: optional(enumeration(['implement', 'plan'])),
      skipReview: optional(boolean),
      direct: optional(boolean),
    }),
    async (input, device, images) => {
      // The order matters: images comes after the spread and so replaces the field of that name in
      // the input, even when it is undefined.
      const created = await tasks.create({ ...input, images })
      // The id exists only once the task does, which is why watched, which needs it beforehand,
      // can't serve here.
      watchTask(created.id, device.id)
      return created
    },
  ),
  'tasks.update': mutation(
    object({ ...task, patch: object({ title: optional(title), description: optional(words) }) }),
    ({ taskId, patch }) => tasks.update(taskId, patch),
  ),
  'tasks.move': mutation(
    object({ ...task, column: enumeration(COLUMNS.map((column) => column.id)), orderedIds: array(id, 10_000) }),
    ({ taskId, column, orderedIds }) => tasks.move(taskId, column, orderedIds),
  ),
  'tasks.start': mutation(
    object({ ...task, opts: optional(object({ workerIndex: optional(integer) })) }),
    ({ taskId, opts }, device) => watched(device, taskId, tasks.start(taskId, opts)),
  ),
  'tasks.cancel': mutation(object(task), ({ taskId }) => tasks.cancel(taskId)),
  'tasks.requestChanges': mutation(comment, ({ taskId, comment }, device, images) =>
    watched(device, taskId, tasks.requestChanges(taskId, comment, images)),
  ),
  'tasks.steer': mutation(comment, ({ taskId, comment }, device, images) =>
    watched(device, taskId, tasks.steer(taskId, comment, images)),
  ),
  'tasks.apply': mutation(
    object({ ...task, opts: optional(object({ stash: optional(boolean) })) }),
    ({ taskId, opts }) => tasks.apply(taskId, opts),
  ),
  'tasks.resolveConflicts': mutation(
    object({ ...task, mode: enumeration(['agent', 'manual']) }),
    ({ taskId, mode }, device) => watched(device, taskId, tasks.resolveConflicts(taskId, mode)),
  ),
}

/** Who sets agents to work hears how it ends. */
async function watched<T>(device: RemoteDevice, taskId: string, work: Promise<T>): Promise<T> {
  // The work has already begun when this function is called, since the caller passes the running
  // promise. If it rejects, the error goes on to the caller and no watch is added.
  const result = await work
  watchTask(taskId, device.id)
  return result
}
