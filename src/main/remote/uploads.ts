import { isImageMimeType, MAX_ATTACHMENT_BYTES } from '../../shared/attachmentTypes.ts'
import type { AttachmentUpload } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { invalid } from './errors.ts'
import { transferHash } from './relay/chunks.ts'

const LIFE_MS = 300_000
const WAIT_MS = 30_000
const MAX_UPLOADS = 20
const MAX_TOTAL_BYTES = 60 * 1024 * 1024
const MAX_WAITING = 10

/** Stands for bytes that travel apart from the command that names them. */
export class UploadReference {
  readonly sha256: string
  readonly size: number

  constructor(sha256: string, size: number) {
    this.sha256 = sha256
    this.size = size
  }
}

export interface NamedPicture extends Omit<AttachmentUpload, 'data'> {
  readonly data: UploadReference
}

interface Upload {
  readonly data: Uint8Array
  readonly expiry: NodeJS.Timeout
}

/** Whether another picture has come, or none in time, or the phone has asked for the same command again. */
type News = 'picture' | 'none' | 'repeated'

interface Waiting {
  readonly timer: NodeJS.Timeout
  readonly settle: (news: News) => void
}

/** What one phone has sent ahead of its commands, the oldest first, and its commands that wait for more. */
interface Shelf {
  readonly uploads: Map<string, Upload>
  readonly waiting: Map<string, Waiting>
}

/** Keeps pictures of phones for a while, whatever becomes of their line meanwhile. Commands name them by their digest. */
export class UploadInbox {
  readonly #shelves = new Map<string, Shelf>()

  accept(phoneId: string, mimeType: string, bytes: Uint8Array): void {
    if (!isImageMimeType(mimeType) || bytes.length === 0 || bytes.length > MAX_ATTACHMENT_BYTES) return
    const { uploads, waiting } = this.#shelf(phoneId)
    const sha256 = transferHash(bytes)
    forget(uploads, sha256)
    const expiry = setTimeout(() => forget(uploads, sha256), LIFE_MS).unref()
    uploads.set(sha256, { data: new Uint8Array(bytes), expiry })
    let total = [...uploads.values()].reduce((sum, { data }) => sum + data.length, 0)
    for (const [oldest, { data }] of uploads) {
      if (uploads.size <= MAX_UPLOADS && total <= MAX_TOTAL_BYTES) break
      forget(uploads, oldest)
      total -= data.length
    }
    for (const { settle } of waiting.values()) settle('picture')
  }

  /** The pictures that a command names, once all of them are there. They stay for other commands. */
  take(phoneId: string, pictures: readonly NamedPicture[]): readonly AttachmentUpload[] {
    return pictures.map(({ data: { sha256, size }, ...picture }) => {
      const upload = this.#shelves.get(phoneId)?.uploads.get(sha256)
      if (!upload) throw new ServiceError('upload_missing', 'Attachment upload did not arrive. Try again.')
      if (upload.data.length !== size) return invalid('Attachment size does not match the upload.')
      return { ...picture, data: new Uint8Array(upload.data) }
    })
  }

  /** For a command whose pictures are not all there. */
  async news(phoneId: string, commandId: string): Promise<News> {
    const { waiting } = this.#shelf(phoneId)
    waiting.get(commandId)?.settle('repeated')
    if (waiting.size >= MAX_WAITING) return 'none'
    return new Promise((resolve) => {
      const settle = (news: News): void => {
        clearTimeout(timer)
        waiting.delete(commandId)
        resolve(news)
      }
      const timer = setTimeout(() => settle('none'), WAIT_MS)
      waiting.set(commandId, { timer, settle })
    })
  }

  /** A part of something has come: on a slow line the rest may take long. */
  expectMore(phoneId: string): void {
    for (const { timer } of this.#shelves.get(phoneId)?.waiting.values() ?? []) timer.refresh()
  }

  /** Forgets what one phone has sent, or all of them; whoever waits for more gets none. */
  clear(phoneId?: string): void {
    for (const [id, { uploads, waiting }] of this.#shelves) {
      if (phoneId !== undefined && id !== phoneId) continue
      this.#shelves.delete(id)
      for (const sha256 of uploads.keys()) forget(uploads, sha256)
      for (const { settle } of waiting.values()) settle('none')
    }
  }

  #shelf(phoneId: string): Shelf {
    const shelf = this.#shelves.get(phoneId) ?? {
      uploads: new Map<string, Upload>(),
      waiting: new Map<string, Waiting>(),
    }
    this.#shelves.set(phoneId, shelf)
    return shelf
  }
}

function forget(uploads: Map<string, Upload>, sha256: string): void {
  clearTimeout(uploads.get(sha256)?.expiry)
  uploads.delete(sha256)
}
