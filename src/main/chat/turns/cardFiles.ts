import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { ChangeRecord, Run } from '../../../shared/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { isTurnCheckpoint, type LooseCheckpoint } from '../../checkpoints/types.ts'
import { getChatTurnState, listTurnCheckpoints, setChatTurnChanges } from '../../db/chatMessages.ts'
import { workspaceReports } from '../../db/runs.ts'
import { findTask } from '../../db/tasks.ts'
import { normalizeRelPath } from '../../orchestration/replies.ts'
import { reportedPaths } from '../../orchestration/workspaceReport.ts'
import { publishMessage, warn } from './activity.ts'

// Tasks change loose files in place, beside the assistant. A checkpoint tells only that a file has changed; whose it is, we
// know from the reports of the workers.

interface CardFile {
  /** The task's. */
  readonly title: string
  readonly path: string
  /** When its worker began. */
  readonly startedAt: number
}

/** What workers have reported that were at work since a reply began. */
function cardFilesSince(projectId: string, began: number): readonly CardFile[] {
  return workspaceReports(projectId, began).flatMap(({ title, startedAt, text }) =>
    pathsIn(text).map((path) => ({ title, startedAt, path })),
  )
}

function pathsIn(report: string): readonly string[] {
  try {
    return reportedPaths(report).flatMap((path) => normalizeRelPath(path) ?? [])
  } catch {
    // It was stopped, or has only asked something.
    return []
  }
}

function looseOf(checkpoints: readonly unknown[]): LooseCheckpoint | undefined {
  return checkpoints.filter(isTurnCheckpoint).find((checkpoint) => checkpoint.kind === 'loose')
}

/** A worker has ended: what it did beside replies is not theirs. */
export function giveCardItsFiles({ taskId, role, startedAt, endedAt }: Run): void {
  const task = findTask(taskId)
  if (role !== 'worker' || endedAt === null || task?.repo !== WORKSPACE_TARGET) return
  for (const { messageId, projectId, checkpoints } of listTurnCheckpoints()) {
    if (projectId === task.projectId && (looseOf(checkpoints)?.comparedAt ?? 0) > startedAt) leaveToCards(messageId)
  }
}

/** Takes out of a reply's changes what cards have changed that were at work beside it, so that Undo leaves it alone. */
export function leaveToCards(messageId: string): void {
  const { changes, checkpoints, undoneAt } = getChatTurnState(messageId) ?? {
    changes: [],
    checkpoints: [],
    undoneAt: 0,
  }
  const loose = looseOf(checkpoints)
  if (!loose?.projectId || undoneAt !== null || changes.length === 0) return
  const { comparedAt = 0 } = loose
  const beside = cardFilesSince(loose.projectId, loose.createdAt).filter(({ startedAt }) => startedAt < comparedAt)
  const owners = new Map(beside.map(({ path, title }) => [path, title]))
  const isTheirs = ({ repo, path }: ChangeRecord): boolean => repo === WORKSPACE_TARGET && owners.has(path)
  const theirs = changes.filter(isTheirs)
  if (theirs.length === 0) return
  publishMessage(
    setChatTurnChanges(
      messageId,
      changes.filter((change) => !isTheirs(change)),
      checkpoints,
    ),
  )
  for (const title of new Set(owners.values())) {
    const paths = theirs.map(({ path }) => path).filter((path) => owners.get(path) === title)
    if (paths.length > 0) warn(messageId, `Undo will leave what the task "${title}" has changed: ${paths.join(', ')}.`)
  }
}

/** Refuses to undo a reply when a card has gone on with one of its files. */
export function assertNoCardWentOn(messageId: string): void {
  const { changes, checkpoints } = getChatTurnState(messageId) ?? { changes: [], checkpoints: [] }
  const loose = looseOf(checkpoints)
  if (!loose?.projectId) return
  const own = new Set(changes.filter(({ repo }) => repo === WORKSPACE_TARGET).map(({ path }) => path))
  const later = cardFilesSince(loose.projectId, loose.createdAt).find(({ path }) => own.has(path))
  if (!later) return
  const text = `The task "${later.title}" has changed "${later.path}" since, and Undo would take that away. Ask the assistant to take back its own changes.`
  throw new ServiceError('conflict', text)
}
