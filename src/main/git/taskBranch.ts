import { checkedOutBranch, git, NO_HOOKS, readGit } from './run.ts'

/**
 * Agents like to work on a branch of their own making. Takes the worktree back to the task's branch with all that was
 * committed since, and names the other branch. Does nothing when that is not safe, and never fails: whoever goes on in
 * the worktree checks its branch.
 */
export async function returnToBranch(worktree: string, branch: string): Promise<string | undefined> {
  try {
    const current = await checkedOutBranch(worktree)
    if (current === branch || !(await leftInPlace(worktree, branch))) return undefined
    // Fails when only the task's branch has some commits.
    await readGit(worktree, ['merge-base', '--is-ancestor', `refs/heads/${branch}`, 'HEAD'])
    await git(worktree, [...NO_HOOKS, 'checkout', '--quiet', '-B', branch])
    return current
  } catch (error) {
    console.warn('A worktree could not be taken back to its branch', error)
    return undefined
  }
}

/** Whether the worktree has changed its branch, but not its commit by that, since it was on the task's branch. */
async function leftInPlace(worktree: string, branch: string): Promise<boolean> {
  const log = (await readGit(worktree, ['reflog', '--format=%H %gs'])).split('\n')
  for (const [index, entry] of log.entries()) {
    const [, commit, from] = /^(\S+) checkout: moving from (\S+) /.exec(entry) ?? []
    if (!commit) continue
    if (!log[index + 1]?.startsWith(commit)) return false
    if (from === branch) return true
  }
  return false
}
