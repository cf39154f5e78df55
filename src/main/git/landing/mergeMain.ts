import { commitAll, ConflictMarkersError } from '../commitAll.ts'
import { pendingChanges, unmergedFiles } from '../conflicts.ts'
import { currentBranch, git, headCommit, isMerging, NO_HOOKS, readGit, UNSIGNED } from '../run.ts'
import { commitArgs } from '../settings.ts'
import { writeConflicts } from '../sparse.ts'
import { emptySubmodules } from '../submodules.ts'
import { isAncestor, mergeFrom } from '../mergeFrom.ts'
import { taskBase, isWhereItBegan, rememberBase } from '../taskBase.ts'
import { assertWorktree } from '../worktrees/validate.ts'
import { withWorktreeLock } from '../worktrees/lock.ts'
import { foreseeMerge } from './foresee.ts'
import { readTask } from './prepare.ts'

/** Merges the main checkout's commit into the worktree. Gives the conflicting paths and leaves those to be resolved. */
export function mergeMainIntoWorktree(repo: string, worktree: string): Promise<readonly string[]> {
  return withWorktreeLock(worktree, async () => {
    await assertWorktree(repo, worktree)
    const unmerged = await unmergedFiles(worktree)
    if (unmerged.length > 0) return unmerged
    try {
      await commitAll(worktree, 'kivo: work in progress')
    } catch (error) {
      if (error instanceof ConflictMarkersError) return error.files
      throw error
    }
    await emptySubmodules(worktree)
    // The name that git itself finds unambiguous; on no branch it would mean the worktree's own HEAD.
    const name = (await readGit(repo, ['rev-parse', '--abbrev-ref', 'HEAD'])).trim()
    const main = name === 'HEAD' ? await headCommit(repo) : name
    // As for all that we commit on the task's branch: hooks judge what lands.
    const settings = [...(await commitArgs(worktree)), ...UNSIGNED, ...NO_HOOKS]
    const branch = await currentBranch(worktree)
    const base = await taskBase(repo, worktree)
    await rememberBase(repo, branch, base.main)
    // Somebody has brought the branch up to date with a server, and the user has yet to pull: a merge would take that out again.
    const isAhead = await isAncestor(worktree, base.main, 'HEAD')
    if (isAhead && (await foreseeMerge(repo, branch, base)).conflicts.length === 0) return []
    try {
      await mergeFrom(worktree, base, ['HEAD', main], async (options) =>
        git(worktree, [...settings, 'merge', '--no-ff', '--no-edit', main], options),
      )
      return []
    } catch (error) {
      const conflicts = await unmergedFiles(worktree)
      await writeConflicts(worktree, conflicts)
      if (conflicts.length > 0) return conflicts
      if (!isMerging(worktree)) throw error
      const { marked } = await readTask(repo, worktree)
      // Where git remembers how such a conflict was resolved, it resolves it again and fails all the same.
      if (marked.length === 0) await git(worktree, [...settings, 'commit', '--quiet', '--no-edit', '--cleanup=strip'])
      return marked
    }
  })
}

/**
 * Before a task goes on: settles what of it has landed. Where nothing else is left of it, its worktree gets what the user has
 * made of that. Gives the user's commit that holds it.
 */
export function settleLanded(
  repo: string,
  worktree: string,
): Promise<{ readonly landed: string | undefined; readonly isSettled: boolean }> {
  return withWorktreeLock(worktree, async () => {
    const { commit, landed } = await taskBase(repo, worktree)
    // Who only tries the task on another branch wants to have all of it where it began.
    const isHere = landed !== undefined && !isMerging(worktree) && (await isWhereItBegan(repo, worktree))
    // What has landed on a server alone is not there yet.
    const isSettled = isHere && (await isAncestor(repo, landed, 'HEAD'))
    if (!isSettled) return { landed, isSettled }
    const isAll = commit === (await headCommit(worktree)) && (await pendingChanges(worktree)).paths.length === 0
    if (isAll) await mergeMainIntoWorktree(repo, worktree)
    else await rememberBase(repo, await currentBranch(worktree), commit)
    return { landed, isSettled }
  })
}
