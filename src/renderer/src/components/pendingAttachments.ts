import { useEffect, useId } from 'react'
import { create } from 'zustand'
import {
  isImageAttachment,
  MAX_ATTACHMENT_BYTES,
  normalizeAttachmentMimeType,
} from '../../../shared/attachmentTypes.ts'
import type { AttachmentUpload } from '../../../shared/types.ts'
import { toast } from '../kit/toast.tsx'

const MAX_AT_A_TIME = 10

/** A file that was chosen and not yet sent. */
interface PendingAttachment {
  readonly id: string
  readonly file: File
  readonly name: string
  readonly mimeType: string
  readonly isImage: boolean
  /** Shows an image; "" for documents. */
  readonly url: string
}

export interface PendingAttachments {
  readonly items: readonly PendingAttachment[]
  readonly add: (files: readonly File[]) => void
  readonly remove: (id: string) => void
  readonly clear: () => void
  readonly toUploads: () => Promise<readonly AttachmentUpload[]>
}

export function isImageFile(file: File): boolean {
  return isImageAttachment({ name: file.name, mimeType: file.type })
}

/** The files that may be attached beside those already chosen. Tells the user why each of the others may not. */
export function filterAttachments(files: readonly File[], existing = 0): readonly File[] {
  const accepted: File[] = []
  for (const file of files) {
    const problem = problemOf(file)
    if (problem) {
      toast.error(problem)
    } else if (existing + accepted.length >= MAX_AT_A_TIME) {
      toast.error(`At most ${MAX_AT_A_TIME} attachments at a time.`)
      break
    } else {
      accepted.push(file)
    }
  }
  return accepted
}

function problemOf(file: File): string | null {
  const name = file.name || 'File'
  if (!normalizeAttachmentMimeType(file.name, file.type)) {
    return `${name} is not a supported attachment (PNG, JPEG, GIF, WebP, Markdown, TXT or PDF).`
  }
  if (file.size === 0) return `${name} is empty.`
  if (file.size > MAX_ATTACHMENT_BYTES) return `${name} is larger than ${MAX_ATTACHMENT_BYTES / 1024 / 1024} MB.`
  return null
}

export function filesToUploads(files: readonly File[]): Promise<readonly AttachmentUpload[]> {
  return Promise.all(
    files.map(async (file) => ({
      name: file.name || 'attachment',
      mimeType: normalizeAttachmentMimeType(file.name, file.type) ?? file.type,
      data: new Uint8Array(await file.arrayBuffer()),
    })),
  )
}

const NONE: readonly PendingAttachment[] = []

/** By draft, or by the composer that has none. */
const useItems = create<Readonly<Record<string, readonly PendingAttachment[]>>>()(() => ({}))

const itemsOf = (key: string): readonly PendingAttachment[] => useItems.getState()[key] ?? NONE

function change(key: string, next: readonly PendingAttachment[]): void {
  release(itemsOf(key).filter((item) => !next.includes(item)))
  useItems.setState({ [key]: next })
}

/**
 * What a composer holds until it sends. Shown by `ThumbStrip`. The files of a named draft stay while the user looks
 * elsewhere; others go with the composer.
 */
export function usePendingAttachments(draft?: string): PendingAttachments {
  const own = useId()
  const key = draft ?? own
  const items = useItems((all) => all[key] ?? NONE)
  useEffect(() => () => change(own, NONE), [own])

  return {
    items,
    add: (files) => {
      const added = filterAttachments(files, itemsOf(key).length).map(pending)
      if (added.length > 0) change(key, [...itemsOf(key), ...added])
    },
    remove: (id) =>
      change(
        key,
        itemsOf(key).filter((item) => item.id !== id),
      ),
    clear: () => change(key, NONE),
    toUploads: () => filesToUploads(itemsOf(key).map(({ file }) => file)),
  }
}

function pending(file: File): PendingAttachment {
  const isImage = isImageFile(file)
  return {
    id: Math.random().toString(36).slice(2),
    file,
    name: file.name || 'attachment',
    mimeType: normalizeAttachmentMimeType(file.name, file.type) ?? file.type,
    isImage,
    url: isImage ? URL.createObjectURL(file) : '',
  }
}

function release(items: readonly PendingAttachment[]): void {
  for (const { url } of items) if (url) URL.revokeObjectURL(url)
}
