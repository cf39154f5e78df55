import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { targetAt } from '../base/paths.ts'
import { isImageAttachment, normalizeAttachmentMimeType } from '../../shared/attachmentTypes.ts'
import type { Task, TaskAttachment } from '../../shared/types.ts'
import { checkTaskAttachments, copyAttachments } from '../attachments.ts'
import { updateTask } from '../db/tasks.ts'
import { partitionAttachmentPaths } from './prompts/blocks.ts'
import type { FileLists } from './taskRun.ts'
import type { SteeringMessage } from './types.ts'

interface TaskFiles {
  readonly images: readonly string[]
  readonly documents: readonly string[]
  /** Only those of the follow-up. */
  readonly feedbackImages: readonly string[]
  readonly feedbackDocuments: readonly string[]
}

/** The existing files of a task and of its follow-up, each once. */
export function partitionTaskAttachments(
  task: Pick<Task, 'attachments'>,
  feedbackImagePaths: readonly string[] = [],
  feedbackDocumentPaths: readonly string[] = [],
): TaskFiles {
  const own = (images: boolean): readonly string[] =>
    task.attachments.filter((file) => isImageAttachment(file) === images).map(({ path }) => path)
  const sent = partitionAttachmentPaths(feedbackImagePaths)
  const feedbackImages = existing(sent.images)
  const feedbackDocuments = existing([...sent.documents, ...feedbackDocumentPaths])
  return {
    images: existing([...own(true), ...feedbackImages]),
    documents: existing([...own(false), ...feedbackDocuments]),
    feedbackImages,
    feedbackDocuments,
  }
}

/** Adds the files of the messages that exist to each of the lists. */
export function addFiles(messages: readonly SteeringMessage[], lists: readonly FileLists[]): void {
  for (const kind of ['images', 'documents'] as const) {
    const paths = messages.flatMap((message) => message[kind]).filter((path) => existsSync(path))
    for (const { [kind]: list } of lists) list.push(...new Set(paths.filter((path) => !list.includes(path))))
  }
}

function existing(paths: readonly string[]): readonly string[] {
  return [...new Set(paths)].filter((path) => existsSync(path))
}

// What children inherit

/** What every child is to get. Settles it all before a child exists or a file is copied. */
export function prepareChildAttachments(
  parent: Pick<Task, 'attachments'>,
  extraPaths: readonly string[],
  known: readonly TaskAttachment[] = [],
): readonly TaskAttachment[] {
  const records = new Map([...parent.attachments, ...known].map((attachment) => [attachment.path, attachment]))
  const paths = new Set([...parent.attachments.map(({ path }) => path), ...extraPaths])
  const attachments = [...paths].flatMap((path) => records.get(path) ?? attachmentFromPath(path) ?? [])
  checkTaskAttachments(attachments.length)
  return attachments
}

function attachmentFromPath(path: string): TaskAttachment | null {
  const mimeType = normalizeAttachmentMimeType(path, '')
  const found = mimeType ? targetAt(path) : undefined
  if (!mimeType || !found?.isFile()) return null
  const id = randomBytes(6).toString('hex')
  return { id, name: basename(path), path, mimeType, size: found.size, createdAt: Date.now() }
}

/** Gives a child its own copies, and tells which files could not be copied: it gets those by their old paths. */
export function inheritChildAttachments(
  childId: string,
  prepared: readonly TaskAttachment[],
  extraPaths: readonly string[],
): { readonly images: readonly string[]; readonly documents: readonly string[] } {
  const copied = copyAttachments(childId, prepared)
  if (copied.length > 0) updateTask(childId, { attachments: copied })
  const names = new Set(copied.map(({ path }) => basename(path)))
  return partitionAttachmentPaths(existing(extraPaths).filter((path) => !names.has(basename(path))))
}
