import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { gitPointer } from '../base/gitFolders.ts'
import { canonicalPath, entryAt, targetAt } from '../base/paths.ts'

/**
 * The git folders of a checkout: its own and, for a linked worktree, the one with the branches that all worktrees share.
 * The guard takes no ".git" that is a symbolic link; git does.
 */
export function gitMetadataDirs(repository: string, links: 'refused' | 'followed' = 'refused'): readonly string[] {
  const entry = join(repository, '.git')
  const found = (links === 'refused' ? entryAt : targetAt)(entry)
  if (!found) return []
  if (found.isDirectory()) return [canonicalPath(entry)]
  if (!found.isFile()) throw new Error('Unsupported git metadata for a guarded repository')
  const pointer = gitPointer(entry)
  if (pointer === undefined) throw new Error('Unreadable git metadata for a guarded repository')
  const own = canonicalPath(resolve(repository, pointer))
  return [...new Set([own, commonFolder(own)])]
}

function commonFolder(gitFolder: string): string {
  try {
    return canonicalPath(resolve(gitFolder, readFileSync(join(gitFolder, 'commondir'), 'utf8').replace(/[\r\n]+$/, '')))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return gitFolder
    throw error
  }
}
