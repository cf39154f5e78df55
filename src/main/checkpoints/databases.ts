import { closeSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { lookInside } from '../git/checkoutFiles.ts'

// A server goes on writing into its database whatever an agent does beside it, and nobody can tell whose the changes are.
// With an old copy in the place of the file, all that it writes from then on would be lost without an error.

const BEGINNING = 'SQLite format 3\0'

/** The database that a file belongs to: the file itself, or the one beside it whose latest changes it holds. */
export function databaseOf(root: string, path: string): string | undefined {
  return [path, path.replace(/-(?:wal|shm|journal)$/, '')].find((place) => isDatabase(root, place))
}

function isDatabase(root: string, path: string): boolean {
  try {
    if (!lookInside(root, path)?.isFile()) return false
    const file = openSync(join(root, path), 'r')
    try {
      const start = Buffer.alloc(BEGINNING.length)
      readSync(file, start, 0, start.length, 0)
      return start.toString('latin1') === BEGINNING
    } finally {
      closeSync(file)
    }
  } catch {
    // Nobody can read it, or it is just being deleted.
    return false
  }
}
