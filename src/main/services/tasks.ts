/*
 * Gathers the operations on tasks into one object. Those that change an existing task go through
 * `serialized`, which is tied to the task's lock, while plain reads go straight through. `create`
 * is not wrapped either, since a new task has no id to lock yet. `apply` and `copyToMain` also
 * declare that they write to main.
 */
import { listRunEvents, listRuns } from '../db/runs.ts'
import { listTasks } from '../db/tasks.ts'
import { cancelTask, usePipeline } from '../orchestration/control.ts'
import { runPipeline } from '../orchestration/start.ts'
import { serialized } from '../operations/tasks/access.ts'
import * as board from '../operations/tasks/board.ts'
import * as changes from '../operations/tasks/changes.ts'

// Runs once, when this module is first imported, and hands `runPipeline` to the control module.
usePipeline(runPipeline)

/** The one door to a project's tasks, for the window and for phones. Code that holds a task's lock calls the plain operations. */
export const tasks = {
  list: listTasks,
  create: board.create,
  update: serialized(board.update),
  addAttachments: serialized(board.addAttachments),
  removeAttachment: serialized(board.removeAttachment),
  attachmentData: board.attachmentData,
  move: serialized(board.move),
  start: serialized(board.start),
  cancel: serialized(cancelTask),
  requestChanges: serialized(board.requestChanges),
  steer: serialized(board.steer),
  remove: serialized(board.remove),
  runs: listRuns,
  events: listRunEvents,
  diffSummary: changes.diffSummary,
  diff: changes.diff,
  conflicts: changes.conflicts,
  apply: serialized(changes.apply, { writesMain: true }),
  copyToMain: serialized(changes.copyToMain, { writesMain: true }),
  resolveConflicts: serialized(changes.resolveConflicts),
  discard: serialized(changes.discard),
}
