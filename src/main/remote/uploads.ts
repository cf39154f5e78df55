import { isImageMimeType, MAX_ATTACHMENT_BYTES } from '../../shared/attachmentTypes.ts'
import { isRecord, type JsonRecord } from '../../shared/json.ts'
import { ServiceError } from '../base/errors.ts'
import { invalid } from './errors.ts'
import { transferHash } from './relay/chunks.ts'

const LIFE_MS = 300_000
const WAIT_MS = 30_000
const MAX_UPLOADS = 20
const MAX_TOTAL_BYTES = 60 * 1024 * 1024
const MAX_WAITING = 10
const MAX_IMAGES = 10

interface Upload {
  readonly data: Uint8Array
  readonly at: number
}

interface Reference {
  readonly sha256: string
  readonly size: number
}

interface Waiting {
  readonly sha256: string
  readonly settle: (upload: Upload | undefined) => void
}

/** What one phone has sent ahead of its commands, the oldest first, and who waits for more. */
interface Shelf {
  readonly uploads: Map<string, Upload>
  readonly waiting: Set<Waiting>
}

/** Keeps pictures of phones for a while. A command names them by their digest, and may come before them. */
export class UploadInbox {
  readonly #shelves = new Map<string, Shelf>()

  accept(phoneId: string, mimeType: string, bytes: Uint8Array): void {
    if (!isImageMimeType(mimeType) || bytes.length === 0 || bytes.length > MAX_ATTACHMENT_BYTES) return
    const { uploads, waiting } = this.#shelf(phoneId)
    const sha256 = transferHash(bytes)
    const upload = { data: new Uint8Array(bytes), at: Date.now() }
    uploads.delete(sha256)
    uploads.set(sha256, upload)
    let total = [...uploads.values()].reduce((sum, { data }) => sum + data.length, 0)
    for (const [oldest, { data }] of uploads) {
      if (uploads.size <= MAX_UPLOADS && total <= MAX_TOTAL_BYTES) break
      uploads.delete(oldest)
      total -= data.length
    }
    for (const waiter of waiting) if (waiter.sha256 === sha256) waiter.settle(upload)
  }

  /** Puts the pictures into a command's parameters, once all of them are there. Anything odd is left to its validation. */
  async resolveParams(phoneId: string, params: unknown, waitMs = WAIT_MS): Promise<unknown> {
    if (!isRecord(params)) return params
    const { images } = params
    if (!Array.isArray(images) || images.length > MAX_IMAGES || !images.some(isReferring)) return params
    const references = images.map((image) => (isReferring(image) ? readReference(image.upload) : undefined))
    const failed = new AbortController()
    const taken = images.map(async (image: JsonRecord, index): Promise<unknown> => {
      const reference = references[index]
      if (!reference) return image
      const { upload: _named, ...rest } = image
      return { ...rest, data: await this.#take(phoneId, reference, waitMs, failed.signal) }
    })
    try {
      return { ...params, images: await Promise.all(taken) }
    } catch (error) {
      failed.abort()
      await Promise.allSettled(taken)
      throw error
    }
  }

  /** Forgets what one phone has sent, or all of them; whoever waits for more gets none. */
  clear(phoneId?: string): void {
    for (const [id, { waiting }] of this.#shelves) {
      if (phoneId !== undefined && id !== phoneId) continue
      this.#shelves.delete(id)
      for (const { settle } of waiting) settle(undefined)
    }
  }

  async #take(phoneId: string, { sha256, size }: Reference, waitMs: number, signal: AbortSignal): Promise<Uint8Array> {
    const { uploads, waiting } = this.#shelf(phoneId)
    const upload = uploads.get(sha256) ?? (await arrival(waiting, sha256, waitMs, signal))
    if (!upload) throw new ServiceError('upload_missing', 'Attachment upload did not arrive. Try again.')
    if (upload.data.length !== size) return invalid('Attachment size does not match the upload.')
    return new Uint8Array(upload.data)
  }

  /** Without what has lain there too long. */
  #shelf(phoneId: string): Shelf {
    const shelf = this.#shelves.get(phoneId) ?? { uploads: new Map<string, Upload>(), waiting: new Set<Waiting>() }
    this.#shelves.set(phoneId, shelf)
    for (const [sha256, { at }] of shelf.uploads) if (at <= Date.now() - LIFE_MS) shelf.uploads.delete(sha256)
    return shelf
  }
}

/** Undefined when it does not come in time, or nobody needs it any more. */
function arrival(
  waiting: Set<Waiting>,
  sha256: string,
  waitMs: number,
  signal: AbortSignal,
): Promise<Upload | undefined> | undefined {
  if (waiting.size >= MAX_WAITING) return undefined
  return new Promise((resolve) => {
    const settle = (upload: Upload | undefined): void => {
      clearTimeout(timer)
      signal.removeEventListener('abort', stop)
      waiting.delete(waiter)
      resolve(upload)
    }
    const stop = (): void => settle(undefined)
    const waiter = { sha256, settle }
    const timer = setTimeout(stop, waitMs)
    signal.addEventListener('abort', stop)
    waiting.add(waiter)
  })
}

function isReferring(image: unknown): image is { readonly upload: JsonRecord } {
  return isRecord(image) && isRecord(image['upload'])
}

function readReference({ sha256, size }: JsonRecord): Reference {
  const isHash = typeof sha256 === 'string' && /^[A-Za-z0-9_-]{43}$/.test(sha256)
  const isSize = Number.isInteger(size) && (size as number) > 0 && (size as number) <= MAX_ATTACHMENT_BYTES
  return isHash && isSize ? { sha256, size: size as number } : invalid('Invalid attachment upload reference.')
}
