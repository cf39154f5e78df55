import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { entryAt } from '../../base/paths.ts'
import { startProcess } from '../../base/processes.ts'
import { returnNeighbours } from './lent/neighbours.ts'
import { git, GitError, isRepositoryRoot } from '../run.ts'
import { assertWorktree, isTaskPlace, registration } from './validate.ts'
import { withWorktreeLock } from './lock.ts'

export const REMOVED = '.removed-'

/**
 * Removes the task's worktree with all that is in it, and its branch when asked. In the task's own place that is whatever
 * its agents have made of it; anywhere else only the worktree that the task knows.
 */
export async function removeWorktree(
  repo: string,
  worktree: string | null | undefined,
  branch: string | null | undefined,
  deleteBranch: boolean,
): Promise<void> {
  if (!(await isRepositoryRoot(repo))) {
    throw new GitError(
      `Remove worktree ${worktree} failed in ${repo}: repository root is missing. Files and history were kept.`,
    )
  }
  if (worktree && existsSync(worktree)) {
    await withWorktreeLock(worktree, async () => {
      if (!isTaskPlace(repo, worktree)) await assertWorktree(repo, worktree, branch)
      await dropWorktree(repo, worktree)
    })
  } else if (worktree) await dropWorktree(repo, worktree)
  await returnNeighbours(repo).catch((error: unknown) => console.warn('Copies of neighbours were left behind', error))
  // The branch may be gone already.
  if (deleteBranch && branch) await git(repo, ['branch', '-D', '--', branch]).catch(() => undefined)
}

/**
 * Moves the folder away in one step before git forgets it. Git would delete file by file: whatever still writes there
 * makes that fail halfway, and leaves a folder that is neither a worktree nor gone. A program that writes by full names
 * makes the folder anew at once, and "git worktree remove" refuses that one, so git's own note is deleted here.
 * Only this one entry: "git worktree prune" would also forget the user's worktrees on disks that are not mounted.
 */
export async function dropWorktree(repo: string, worktree: string): Promise<void> {
  const known = registration(repo, worktree)
  if (known?.lock === 'user') {
    throw new GitError(
      `The task’s worktree is locked. Unlock it with \`git worktree unlock '${worktree}'\` and try again.`,
    )
  }
  const parent = dirname(worktree)
  const moveAway = async (): Promise<void> => {
    if (!entryAt(worktree)) return
    await rename(worktree, join(parent, `${REMOVED}${basename(worktree)}-${randomBytes(4).toString('hex')}`))
  }
  await moveAway()
  if (known) await rm(known.folder, { recursive: true, force: true, maxRetries: 3 })
  await moveAway()
  clearRemoved(parent)
}

let clearing: Promise<void> = Promise.resolve()

/**
 * Begins to delete the folders moved away, also those that a quit or a kill has left. With all packages that are installed
 * there it takes its time, and nobody has to wait for it. Links are not followed.
 */
export function clearRemoved(parent: string): void {
  clearing = clearing.then(async () => {
    const names = await readdir(parent).catch(() => [])
    for (const name of names.filter((name) => name.startsWith(REMOVED))) await deleteFolder(join(parent, name))
  })
}

/** For who needs the room. */
export function removedCleared(): Promise<void> {
  return clearing
}

async function deleteFolder(folder: string): Promise<void> {
  // Its ".git" goes last: without it, an agent that still stops there would commit to the main checkout.
  const allElse = ['-mindepth', '1', '-maxdepth', '1', '!', '-name', '.git', '-exec', 'rm', '-rf', '{}', '+']
  try {
    // By a program of its own: from here, tens of thousands of files would hold up the whole core.
    const { stopped } = await startProcess('find', [folder, ...allElse]).end
    if (!stopped) await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
  } catch (error) {
    console.warn('A removed worktree could not be deleted yet', error)
  }
}
