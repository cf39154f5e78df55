/*
 * Decides whether an archive may be unpacked, from its entries' paths, types and sizes alone.
 * validateArchive lists the archive and puts each entry through entryProblem, which accepts only
 * the names that a backup itself writes. It throws a BackupError for an unreadable archive, the
 * first bad entry or too large a total.
 */
import { BackupError, DATA_DIRS, DB_FILE, IDENTITY, MANIFEST, PIECE_BYTES } from './contents.ts'

const FILES: readonly string[] = [MANIFEST, DB_FILE, IDENTITY]
const FOLDERS: readonly string[] = DATA_DIRS

/** What is wrong with an entry of an archive that may come from anywhere, or nothing. */
export function entryProblem(path: string, type: string): string | undefined {
  if (path === '' || path.includes('\0')) return 'an entry with an invalid path'
  if (/^([/\\]|[a-z]:)/i.test(path)) return `an absolute path (${path})`
  if (path.includes('\\')) return `a path with backslashes (${path})`
  // "./attachments//a.png" becomes attachments and a.png, so different spellings of a path meet
  // the same checks.
  const parts = path.split('/').filter((part) => part !== '' && part !== '.')
  if (parts.includes('..')) return `a path outside the archive (${path})`
  const isFolder = type === 'Directory'
  // Links end here, so a later entry can't be written through one.
  if (!isFolder && type !== 'File' && type !== 'OldFile') return `an unsupported entry type ${type} (${path})`
  const [first, ...rest] = parts
  if (first === undefined) return isFolder ? undefined : 'an entry with an empty path'
  if (FILES.includes(first)) return isFolder || rest.length > 0 ? `an unexpected item (${path})` : undefined
  if (!FOLDERS.includes(first)) return `an unexpected item (${first})`
  return isFolder || rest.length > 0 ? undefined : `an unexpected item (${path} is not a folder)`
}

/** Reads the whole archive once, before anything of it is unpacked. */
export async function validateArchive(file: string, maxBytes: number): Promise<void> {
  const { list } = await import('tar')
  let problem: string | undefined
  let size = 0
  try {
    await list({
      file,
      strict: true,
      maxReadSize: PIECE_BYTES,
      onReadEntry(entry) {
        // Keeps the first problem; listing goes on to the end regardless.
        problem ??= entryProblem(entry.path, entry.type)
        // Sizes are those of the unpacked entries, not of the compressed file.
        size += entry.size
      },
    })
  } catch (error) {
    throw new BackupError(`The file is not a valid backup archive (${(error as Error).message}).`)
  }
  if (problem !== undefined) throw new BackupError(`The backup was rejected because it contains ${problem}.`)
  if (size > maxBytes) throw new BackupError(`The backup is too large to restore (${size} bytes uncompressed).`)
}
