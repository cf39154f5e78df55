import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { ChangeRecord, Run } from '../../../shared/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { isTurnCheckpoint } from '../../checkpoints/types.ts'
import { getChatTurnState, listTurnCheckpoints, setChatTurnChanges } from '../../db/chatMessages.ts'
import { reportsInPlace } from '../../db/runs.ts'
import { findTask } from '../../db/tasks.ts'
import { normalizeRelPath } from '../../orchestration/replies.ts'
import { reportedPaths } from '../../orchestration/workspaceReport.ts'
import { publishMessage, warn } from './activity.ts'

// Tasks change loose files in place, and write their plans there, beside the assistant. A checkpoint tells only that a file
// has changed; whose it is, we know from the tasks.

interface CardFile {
  /** The task's. */
  readonly title: string
  /** Relative to the project. */
  readonly path: string
  /** When its agent began. */
  readonly startedAt: number
}

interface ChangingReply {
  readonly changes: readonly ChangeRecord[]
  /** What tasks have changed that were at work since the reply began. */
  readonly cardFiles: readonly CardFile[]
  /** When its changes were recorded. */
  readonly endedAt: number
  readonly setChanges: (changes: readonly ChangeRecord[]) => void
}

/** Undefined when there is nothing to undo. */
function changingReply(messageId: string): ChangingReply | undefined {
  const { changes, checkpoints, undoneAt } = getChatTurnState(messageId) ?? {
    changes: [],
    checkpoints: [],
    undoneAt: 0,
  }
  const checkpoint = checkpoints.find((each: unknown) => isTurnCheckpoint(each))
  if (!checkpoint?.projectId || undoneAt !== null || changes.length === 0) return undefined
  return {
    changes,
    cardFiles: reportsInPlace(checkpoint.projectId, checkpoint.createdAt).flatMap(
      ({ title, startedAt, documentPath, text }) =>
        (documentPath === null ? pathsIn(text) : [documentPath]).map((path) => ({ title, startedAt, path })),
    ),
    endedAt: checkpoint.comparedAt ?? checkpoint.createdAt,
    setChanges: (left) => publishMessage(setChatTurnChanges(messageId, left, checkpoints)),
  }
}

function pathsIn(report: string): readonly string[] {
  try {
    return reportedPaths(report).flatMap((path) => normalizeRelPath(path) ?? [])
  } catch {
    // It was stopped, or has only asked something.
    return []
  }
}

function placeOf({ repo, path }: ChangeRecord): string {
  return repo === '.' || repo === WORKSPACE_TARGET ? path : `${repo}/${path}`
}

/** A worker has ended: what it did beside replies is not theirs. */
export function giveCardItsFiles({ taskId, role, startedAt, endedAt }: Run): void {
  const task = findTask(taskId)
  if (role !== 'worker' || endedAt === null || task?.repo !== WORKSPACE_TARGET) return
  for (const { messageId, projectId, checkpoints } of listTurnCheckpoints()) {
    const wasBeside = checkpoints.some((each: unknown) => isTurnCheckpoint(each) && (each.comparedAt ?? 0) > startedAt)
    if (projectId === task.projectId && wasBeside) leaveToCards(messageId)
  }
}

/** Takes out of a reply's changes what tasks have changed that were at work beside it, so that Undo leaves it alone. */
export function leaveToCards(messageId: string): void {
  const reply = changingReply(messageId)
  if (!reply) return
  const beside = reply.cardFiles.filter(({ startedAt }) => startedAt < reply.endedAt)
  const owners = new Map(beside.map(({ path, title }) => [path, title]))
  const theirs = reply.changes.map(placeOf).filter((path) => owners.has(path))
  if (theirs.length === 0) return
  reply.setChanges(reply.changes.filter((change) => !owners.has(placeOf(change))))
  for (const title of new Set(theirs.map((path) => owners.get(path)))) {
    const paths = theirs.filter((path) => owners.get(path) === title)
    warn(messageId, `Undo will leave what the task "${title}" has changed: ${paths.join(', ')}.`)
  }
}

/** Refuses to undo a reply when a task has gone on with one of its files. */
export function assertNoCardWentOn(messageId: string): void {
  const reply = changingReply(messageId)
  const own = new Set(reply?.changes.map(placeOf))
  const later = reply?.cardFiles.find(({ path }) => own.has(path))
  if (!later) return
  const text = `The task "${later.title}" has changed "${later.path}" since, and Undo would take that away. Ask the assistant to take back its own changes.`
  throw new ServiceError('conflict', text)
}
