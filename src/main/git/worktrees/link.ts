import { randomBytes } from 'node:crypto'
import { existsSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { entryAt } from '../../base/paths.ts'
import { readIfExists } from '../../base/files.ts'
import { isWhole } from '../indexFile.ts'
import { OWN_FILES } from '../ownFiles.ts'
import { commonGitDir, git, NO_HOOKS, readGit, resolveGitDir, runGit, splitNul } from '../run.ts'
import { dropWorktree, REMOVED } from './remove.ts'
import { isTaskPlace, registration } from './validate.ts'
import { sparseArgs } from '../sparse.ts'

/**
 * Binds the task's own folder to its repository again, with all files as they are: agents delete ".git", or begin a
 * repository of their own in its place. What is no folder any more goes, so that the worktree can be made anew.
 */
export async function relinkWorktree(repo: string, worktree: string, branch: string): Promise<void> {
  const found = entryAt(worktree)
  if (!found || !isTaskPlace(repo, worktree)) return
  if (!found.isDirectory()) return dropWorktree(repo, worktree)

  const known = registration(repo, worktree)
  if (known?.lock === 'half-made') return
  if (known && belongsTo(worktree, known.folder)) return repairIndex(worktree)
  const notes = known?.folder ?? (await register(repo, worktree, branch))
  const link = join(worktree, '.git')
  // Another repository's history stays with the task until its worktree goes.
  if (existsSync(link))
    await rename(link, join(notes, `${OWN_FILES.replacedRepository}${randomBytes(4).toString('hex')}`))
  writeFileSync(link, `gitdir: ${notes}\n`)
  if (!known) await git(worktree, [...NO_HOOKS, 'reset', '--quiet'])

  const [tracked, missing] = await Promise.all([
    readGit(worktree, ['ls-files', '-z']),
    readGit(worktree, ['ls-files', '-z', '--deleted']),
  ])
  // The whole worktree was deleted, and something has made the folder again.
  if (splitNul(tracked).length === splitNul(missing).length) await git(worktree, [...NO_HOOKS, 'reset', '--hard'])
}

/**
 * Leads a worktree and its repository to each other again after both have been moved together: git notes full paths. Git's
 * own "worktree repair" would lead the places that they were copied from here, too.
 */
export function followMove(repo: string, worktree: string): void {
  const link = join(worktree, '.git')
  const [, noted] = /^gitdir: (.+)\n$/.exec(readIfExists(link) ?? '') ?? []
  if (noted === undefined) return
  const notes = join(commonGitDir(repo), 'worktrees', basename(noted))
  if (resolve(worktree, noted) === notes || !existsSync(notes)) return
  writeFileSync(join(notes, 'gitdir'), `${link}\n`)
  writeFileSync(link, `gitdir: ${notes}\n`)
}

/**
 * Builds an index anew that git can't read, such as after a power failure. Nothing of the task's is in it alone. A "reset"
 * would also forget a merge that is being resolved.
 */
async function repairIndex(worktree: string): Promise<void> {
  const index = join(resolveGitDir(worktree), 'index')
  if (existsSync(index)) {
    if (isWhole(index)) return
    const { stderr } = await runGit(worktree, ['ls-files', '--', '.git'])
    if (!/^(?:fatal|error): .*(?:\bindex\b|bad signature)/m.test(stderr)) return
    rmSync(index)
  }
  await git(worktree, [...NO_HOOKS, 'read-tree', 'HEAD'])
  if (sparseArgs(worktree).length > 0) await git(worktree, [...NO_HOOKS, 'sparse-checkout', 'reapply'])
}

function belongsTo(worktree: string, notes: string): boolean {
  try {
    return resolveGitDir(worktree) === realpathSync.native(notes)
  } catch {
    return false
  }
}

/** Git registers only folders that it makes itself, so it makes an empty one beside the worktree. */
async function register(repo: string, worktree: string, branch: string): Promise<string> {
  const other = join(dirname(worktree), `${REMOVED}link-${randomBytes(4).toString('hex')}`)
  await git(repo, [...NO_HOOKS, 'worktree', 'add', '--quiet', '--no-checkout', other, branch])
  const notes = resolveGitDir(other)
  writeFileSync(join(notes, 'gitdir'), `${join(worktree, '.git')}\n`)
  rmSync(other, { recursive: true })
  return notes
}
