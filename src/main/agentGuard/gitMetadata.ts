import { lstatSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { canonicalPath } from '../base/paths.ts'

/** The git folders of a checkout: its own and, for a linked worktree, the one with the branches that all worktrees share. */
export function gitMetadataDirs(repository: string): readonly string[] {
  const entry = join(repository, '.git')
  const found = lstatSync(entry, { throwIfNoEntry: false })
  if (!found) return []
  if (found.isDirectory()) return [canonicalPath(entry)]
  if (!found.isFile()) throw new Error('Unsupported git metadata for a guarded repository')
  const pointer = /^gitdir: (.+)$/m.exec(readFileSync(entry, 'utf8'))?.[1]
  if (pointer === undefined) throw new Error('Unreadable git metadata for a guarded repository')
  const own = canonicalPath(resolve(repository, pointer.trim()))
  return [...new Set([own, commonFolder(own)])]
}

function commonFolder(gitFolder: string): string {
  try {
    return canonicalPath(resolve(gitFolder, readFileSync(join(gitFolder, 'commondir'), 'utf8').trim()))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return gitFolder
    throw error
  }
}
