import { constants, lstatSync, type Stats } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { canonicalPath } from '../../base/paths.ts'

// The files of an agent's tools. Their paths are canonical.

const READ_PIECE = 262_144

export function notRegular(path: string): string {
  return `Not a regular file: ${path}`
}

/** Null when there is more than the limit. The size that the system tells is no measure: some files have none and no end. */
export async function readRegular(path: string, limit = Infinity): Promise<Buffer | null> {
  return withRegular(path, constants.O_RDONLY, async (file) => {
    const pieces: Buffer[] = []
    let size = 0
    while (size <= limit) {
      const { bytesRead, buffer } = await file.read({ buffer: Buffer.allocUnsafe(READ_PIECE) })
      if (bytesRead === 0) return Buffer.concat(pieces)
      pieces.push(buffer.subarray(0, bytesRead))
      size += bytesRead
    }
    return null
  })
}

export function writeRegular(path: string, bytes: Buffer): Promise<void> {
  return withRegular(path, constants.O_WRONLY | constants.O_CREAT, async (file) => {
    await file.truncate()
    await file.writeFile(bytes)
  })
}

/** Opens a file without waiting for anybody, as a pipe would. */
async function withRegular<T>(path: string, flags: number, use: (file: FileHandle) => Promise<T>): Promise<T> {
  const file = await open(path, flags | constants.O_NONBLOCK | constants.O_NOFOLLOW)
  try {
    const opened = await file.stat()
    if (!opened.isFile()) throw new Error(notRegular(path))
    if (!isAt(path, opened)) throw new Error(`Not where it was a moment ago: ${path}`)
    return await use(file)
  } finally {
    await file.close()
  }
}

/** Whether no folder on the way has become a link: a command that an agent has left running can put one there. */
function isAt(path: string, opened: Stats): boolean {
  const folder = dirname(path)
  const found = lstatSync(path, { throwIfNoEntry: false })
  return canonicalPath(folder) === folder && found?.ino === opened.ino && found.dev === opened.dev
}
