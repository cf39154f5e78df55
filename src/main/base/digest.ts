/*
 * Gives SHA-256 digests in hex: in one call for data already in memory, piece by piece for files.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex')
}

/** For files of any size. */
export async function fileSha256(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of createReadStream(path) as AsyncIterable<Buffer>) hash.update(piece)
  return hash.digest('hex')
}
