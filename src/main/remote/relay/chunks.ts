import { createHash } from 'node:crypto'
import type { CryptoSuite } from './crypto.ts'
import { AppMessage, type Chunk, LIMITS } from './protocol.ts'

/** A payload that has arrived whole. */
export interface Transfer {
  readonly transferId: string
  readonly mime: string
  readonly data: Uint8Array
}

interface OpenTransfer extends Pick<Chunk, 'total' | 'sha256' | 'mime'> {
  /** When the last chunk came: a slow line may take as long as it goes on. */
  lastAt: number
  readonly chunks: Uint8Array[]
  size: number
}

/** Cuts a payload into messages. Each is made when it is asked for, for all of them at once would hold up the core. */
export function chunkPayload(crypto: CryptoSuite, payload: Uint8Array, mime: string): Iterable<Chunk> {
  if (payload.length === 0 || payload.length > LIMITS.transferBytes) throw new Error('Invalid transfer size')
  return cut(crypto, payload, mime)
}

function* cut(crypto: CryptoSuite, payload: Uint8Array, mime: string): Generator<Chunk> {
  const total = Math.ceil(payload.length / LIMITS.chunkBytes)
  const common = { kind: 'chunk', transferId: crypto.randomId(), total, sha256: transferHash(payload), mime } as const
  for (let index = 0; index < total; index += 1) {
    const start = index * LIMITS.chunkBytes
    const chunk: Chunk = { ...common, index, data: crypto.encode(payload.subarray(start, start + LIMITS.chunkBytes)) }
    AppMessage.parse(chunk)
    yield chunk
  }
}

/** By this a message refers to a payload that travelled apart from it. */
export function transferHash(payload: Uint8Array): string {
  return createHash('sha256').update(payload).digest('base64url')
}

/** Rebuilds the payloads of one sender. */
export class ChunkAssembler {
  private readonly crypto: CryptoSuite
  private readonly now: () => number
  private readonly transfers = new Map<string, OpenTransfer>()

  constructor(crypto: CryptoSuite, now: () => number = Date.now) {
    this.crypto = crypto
    this.now = now
  }

  /** Gives the payload once its last chunk is there. A chunk that doesn't fit ends its transfer. */
  add(received: unknown): Transfer | undefined {
    const chunk = AppMessage.parse(received)
    if (chunk.kind !== 'chunk') throw new Error('Expected chunk')
    const transfer = this.transferOf(chunk)
    try {
      const whole = append(transfer, chunk, this.crypto)
      if (!whole) return undefined
      this.transfers.delete(chunk.transferId)
      return { transferId: chunk.transferId, mime: transfer.mime, data: whole }
    } catch (error) {
      this.transfers.delete(chunk.transferId)
      throw error
    }
  }

  clear(): void {
    this.transfers.clear()
  }

  private transferOf({ transferId, index, total, sha256, mime }: Chunk): OpenTransfer {
    const now = this.now()
    for (const [id, { lastAt }] of this.transfers) {
      if (now - lastAt >= LIMITS.transferTimeoutMs) this.transfers.delete(id)
    }
    const open = this.transfers.get(transferId)
    if (open) {
      open.lastAt = now
      return open
    }
    if (this.transfers.size >= LIMITS.concurrentTransfers || index !== 0) throw new Error('Transfer limit or order')
    const transfer: OpenTransfer = { lastAt: now, total, sha256, mime, chunks: [], size: 0 }
    this.transfers.set(transferId, transfer)
    return transfer
  }
}

function append(transfer: OpenTransfer, chunk: Chunk, crypto: CryptoSuite): Uint8Array | undefined {
  const { total, sha256, mime, chunks } = transfer
  const { index } = chunk
  const fits = index === chunks.length && index < total
  const same = chunk.total === total && chunk.sha256 === sha256 && chunk.mime === mime
  if (!fits || !same) throw new Error('Invalid chunk')
  const data = crypto.decode(chunk.data)
  const last = index === total - 1
  if (data.length > LIMITS.chunkBytes || (!last && data.length !== LIMITS.chunkBytes)) {
    throw new Error('Invalid chunk size')
  }
  transfer.size += data.length
  if (transfer.size > LIMITS.transferBytes) throw new Error('Transfer too large')
  chunks.push(data)
  if (!last) return undefined
  const whole = Buffer.concat(chunks, transfer.size)
  if (transferHash(whole) !== sha256) throw new Error('Transfer hash mismatch')
  return whole
}
