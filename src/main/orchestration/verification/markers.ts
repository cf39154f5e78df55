import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, type JsonRecord } from '../../../shared/json.ts'

// How the default checks look at a project: marker files, and never more than two levels of folders.

export function has(worktree: string, path: string): boolean {
  return existsSync(join(worktree, path))
}

/** A file's text with plain line ends; empty when there is no such file. */
export function read(worktree: string, path: string): string {
  return has(worktree, path) ? readFileSync(join(worktree, path), 'utf8').replaceAll('\r\n', '\n') : ''
}

/** The package's description. Null when it can't be read or is no object. */
export function readPackage(worktree: string): JsonRecord | null {
  try {
    const description: unknown = JSON.parse(read(worktree, 'package.json'))
    return isRecord(description) ? description : null
  } catch {
    return null
  }
}

/** The worktree itself (""), its folders and theirs. Links, hidden folders and those with a skipped name are not entered. */
export function moduleFolders(worktree: string, skipped: readonly string[]): readonly string[] {
  const foldersIn = (folder: string): readonly string[] =>
    readdirSync(join(worktree, folder), { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.') && !skipped.includes(entry.name))
      .map(({ name }) => join(folder, name))
  const top = foldersIn('')
  return ['', ...top, ...top.flatMap(foldersIn)]
}
