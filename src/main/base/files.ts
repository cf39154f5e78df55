import { closeSync, openSync, readdirSync, readFileSync, readSync, renameSync, statSync, writeFileSync } from 'node:fs'

/** The largest file that the tools read whole. */
export const MAX_FILE_BYTES = 20 * 1024 * 1024

const BINARY_PROBE_BYTES = 8192

/** Null unless there is a regular file that can be read. A pipe of that name would keep its reader waiting for ever. */
export function readIfExists(path: string): string | null {
  try {
    return statSync(path).isFile() ? readFileSync(path, 'utf8') : null
  } catch {
    return null
  }
}

/** Nothing where there is no folder, or none that can be read. */
export function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** What somebody has put into a folder. The Finder of macOS leaves a file of its own in each that it has shown. */
export function contentsOf(folder: string): readonly string[] {
  return readdirSync(folder).filter((name) => name !== '.DS_Store')
}

export function isBinary(path: string): boolean {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(BINARY_PROBE_BYTES)
    return start.subarray(0, readSync(file, start)).includes(0)
  } finally {
    closeSync(file)
  }
}

/** Whoever reads the file finds the old text or the new one, also when this process is killed meanwhile. */
export function replaceText(path: string, text: string | Uint8Array, mode = 0o666): void {
  const unfinished = `${path}.unfinished`
  writeFileSync(unfinished, text, { mode })
  renameSync(unfinished, path)
}
