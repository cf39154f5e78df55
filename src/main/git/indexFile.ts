import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'

// What an index tells without a process of git: each holds up whoever asks.

/** The mode of a link to a file or folder. */
export const LINK = '120000'

const CHECKSUM_BYTES = 20

/** Behind this stands the name of another index, which holds most entries. */
const isSplit = (bytes: Buffer): boolean => bytes.includes('link\0\0')

/** Whether the index ends as git has ended it. Of one that doesn't, git alone can tell whether it is damaged. */
export function isWhole(index: string): boolean {
  const bytes = readFileSync(index)
  const content = createHash('sha1').update(bytes.subarray(0, -CHECKSUM_BYTES)).digest()
  return content.equals(bytes.subarray(-CHECKSUM_BYTES)) && !isSplit(bytes)
}

/** Whether the index may hold entries of this mode, such as `LINK`. Most hold none of some kinds. */
export function mayHold(index: string, mode: string): boolean {
  if (!existsSync(index)) return false
  const bytes = readFileSync(index)
  if (isSplit(bytes)) return true
  const wanted = Buffer.alloc(4)
  wanted.writeUInt32BE(Number.parseInt(mode, 8))
  // Before version 4 all entries begin at every eighth byte. Elsewhere the same bytes are part of a time or an inode.
  const isPacked = bytes[7] === 4
  for (let at = bytes.indexOf(wanted); at !== -1; at = bytes.indexOf(wanted, at + 1)) {
    if (isPacked || at % 8 === 4) return true
  }
  return false
}
