import { randomBytes } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import {
  attachmentExtension,
  type AttachmentMimeType,
  MAX_ATTACHMENT_BYTES,
  normalizeAttachmentMimeType,
} from '../shared/attachmentTypes.ts'
import { cut } from '../shared/texts.ts'
import type { AttachmentUpload, TaskAttachment } from '../shared/types.ts'
import { inside } from './base/paths.ts'

const MAX_UPLOADS = 10
export const MAX_TASK_ATTACHMENTS = 20

/** One folder per owner: a task's id, or "chat-" and a project's id. */
const OWNER = /^[A-Za-z0-9_-]+$/

const EXTENSIONS: Readonly<Record<AttachmentMimeType, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'text/markdown': 'md',
  'text/plain': 'txt',
  'application/pdf': 'pdf',
}

/** Holds files while they are written. A core that is killed meanwhile leaves nothing that nobody can see. */
const INCOMING = '.incoming'

let rootFolder: string | undefined

export function initAttachments(rootDir: string): void {
  rootFolder = resolve(rootDir)
  rmSync(join(rootFolder, INCOMING), { recursive: true, force: true })
  mkdirSync(rootFolder, { recursive: true })
}

/** Fails with the first problem, in words for the user. */
export function validateAttachments(uploads: readonly AttachmentUpload[]): void {
  if (uploads.length > MAX_UPLOADS) throw new Error(`You can attach at most ${MAX_UPLOADS} attachments at a time.`)
  for (const upload of uploads) {
    const label = safeName(upload.name, 'attachment')
    canonicalType(upload)
    if (!upload.data?.byteLength) throw new Error(`${label}: the file is empty.`)
    if (upload.data.byteLength > MAX_ATTACHMENT_BYTES) throw new Error(`${label}: the file is larger than 10 MB.`)
  }
}

export function checkTaskAttachments(count: number): void {
  if (count > MAX_TASK_ATTACHMENTS) throw new Error(`A task can have at most ${MAX_TASK_ATTACHMENTS} attachments.`)
}

/** The core goes on meanwhile. No record names the files yet: the caller stores one at once or removes them. */
export async function saveAttachments(
  owner: string,
  uploads: readonly AttachmentUpload[],
  kind: 'task' | 'followup' | 'chat',
): Promise<readonly TaskAttachment[]> {
  validateAttachments(uploads)
  const folder = ownerFolder(owner)
  const incoming = join(root(), INCOMING)
  mkdirSync(incoming, { recursive: true })
  const saved: TaskAttachment[] = []
  const unplaced = (path: string): string => join(incoming, basename(path))
  try {
    for (const upload of uploads) {
      const id = randomBytes(6).toString('hex')
      const mimeType = canonicalType(upload)
      const keepsLongEnding = mimeType === 'text/markdown' && attachmentExtension(upload.name) === '.markdown'
      const ext = keepsLongEnding ? 'markdown' : EXTENSIONS[mimeType]
      const path = join(folder, `${kind}-${id}.${ext}`)
      const name = safeName(upload.name, `attachment.${ext}`)
      saved.push({ id, name, path, mimeType, size: upload.data.byteLength, createdAt: Date.now() })
      await writeFile(unplaced(path), upload.data)
    }
    mkdirSync(folder, { recursive: true })
    for (const { path } of saved) renameSync(unplaced(path), path)
  } catch (error) {
    // A full disk must not keep what nobody can see.
    for (const { path } of saved) for (const file of [unplaced(path), path]) removeAttachmentFile(file)
    throw error
  }
  return saved
}

/** Gives another owner files of its own, so that either can go without the other. Files that are gone are left out. */
export function copyAttachments(owner: string, attachments: readonly TaskAttachment[]): readonly TaskAttachment[] {
  const folder = ownerFolder(owner)
  const present = attachments.filter(({ path }) => isInsideRoot(path) && existsSync(path))
  if (present.length > 0) mkdirSync(folder, { recursive: true })
  return present.map((attachment) => {
    const path = join(folder, basename(attachment.path))
    copyFileSync(attachment.path, path)
    return { ...attachment, path }
  })
}

/** A path that is not one of ours is left alone. */
export function removeAttachmentFile(path: string): void {
  if (isInsideRoot(path)) rmSync(path, { force: true })
}

export function removeTaskAttachments(owner: string): void {
  if (OWNER.test(owner)) rmSync(join(root(), owner), { recursive: true, force: true })
}

export function readAsDataUrl({ path, mimeType }: TaskAttachment): string {
  if (!isInsideRoot(path)) throw new Error('Attachment is outside the attachments folder.')
  return `data:${mimeType};base64,${readFileSync(path, 'base64')}`
}

function canonicalType({ name, mimeType }: AttachmentUpload): AttachmentMimeType {
  const type = normalizeAttachmentMimeType(name, mimeType)
  if (type) return type
  const label = safeName(name, 'attachment')
  throw new Error(
    `${label}: unsupported attachment type "${mimeType || 'unknown'}". Use PNG, JPEG, GIF, WebP, Markdown, TXT or PDF.`,
  )
}

function safeName(name: string | undefined, fallback: string): string {
  const cleaned = (name ?? '').replace(/[\\/\0]/g, '_').replace(/^\.+/, '')
  return cut(cleaned.trim(), 120) || fallback
}

function root(): string {
  if (rootFolder === undefined) throw new Error('Attachments not initialized')
  return rootFolder
}

function ownerFolder(owner: string): string {
  if (!OWNER.test(owner)) throw new Error('Invalid task id.')
  return join(root(), owner)
}

function isInsideRoot(path: string): boolean {
  const place = resolve(path)
  return place !== root() && inside(root(), place)
}
