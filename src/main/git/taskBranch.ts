import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { withIndexCopy } from './indexCopy.ts'
import { isAncestor } from './mergeFrom.ts'
import { checkedOutBranch, git, hasCommits, headCommit, NO_HOOKS, readGit, resolveGitDir, runGit } from './run.ts'
import { commitTree } from './settings.ts'
import { stageAll } from './sparse.ts'
import { withWorktreeLock } from './worktrees/lock.ts'

/** How a worktree came back to the task's branch. */
export interface ReturnToBranch {
  /** For the timeline and for whoever goes on there. */
  readonly note: string
  /** The worker has commits that are not on the task's branch. */
  readonly astray: boolean
}

/**
 * Agents like to work on a branch of their own making, rename the task's, or leave a rebase behind. Takes the worktree
 * back to the task's branch: with the worker's commits where they build on it, otherwise they stay where they are. Never
 * fails: whoever goes on in the worktree checks its branch.
 */
export async function returnToBranch(
  repo: string,
  worktree: string,
  branch: string,
): Promise<ReturnToBranch | undefined> {
  try {
    return await withWorktreeLock(worktree, () => comeBack(repo, worktree, branch))
  } catch (error) {
    console.warn('A worktree could not be taken back to its branch', error)
    return undefined
  }
}

async function comeBack(repo: string, worktree: string, branch: string): Promise<ReturnToBranch | undefined> {
  const aborted = await abortRebase(worktree)
  const current = await checkedOutBranch(worktree)
  if (current === branch) return aborted === undefined ? undefined : { note: aborted, astray: false }
  const tell = (note: string, astray = false): ReturnToBranch => ({
    note: [aborted, note].filter(Boolean).join(' '),
    astray,
  })
  const broughtBack = `The worker had left the task's branch for ${current}; its work was brought back.`

  if (!(await hasCommits(worktree))) {
    // Begun with "checkout --orphan": git remembers no way back.
    const kept = await keepFiles(worktree, `refs/heads/${branch}`, '-A')
    await git(worktree, [...NO_HOOKS, 'checkout', '--quiet', '--force', branch, '--'])
    return tell(`The worker had left the task's branch for ${current}; the worktree is back on its branch.${kept}`)
  }

  const moves = await readMoves(worktree)
  if (!(await isCommit(worktree, `refs/heads/${branch}`))) {
    if (moves.renamed && current !== 'HEAD') {
      await git(worktree, ['branch', '-m', current, branch])
      return tell(broughtBack)
    }
    // Deleted: its last commit is where the worktree left it.
    await git(worktree, ['branch', '--', branch, leftAt(moves, branch) ?? 'HEAD'])
  }

  const main = await headCommit(repo)
  const arrival = moves.checkouts[0]?.to
  const ownWork = leftInPlace(moves, branch) || (arrival !== undefined && (await isAncestor(worktree, arrival, main)))
  if (ownWork && (await isAncestor(worktree, `refs/heads/${branch}`, 'HEAD'))) {
    await git(worktree, [...NO_HOOKS, 'checkout', '--quiet', '-B', branch])
    return tell(broughtBack)
  }

  const since = ['rev-list', '--count', 'HEAD', '--not', `refs/heads/${branch}`, ...(arrival ? [arrival] : []), '--']
  const commits = Number(await readGit(worktree, since))
  const place = current === 'HEAD' ? `commit ${(await headCommit(worktree)).slice(0, 10)}` : current
  const kept = await checkOut(worktree, branch)
  const left = `The worker had left the task's branch for ${place}`
  return commits > 0
    ? tell(`${left} and committed there. These commits are not part of the task.${kept}`, true)
    : tell(`${left}; the worktree is back on its branch.${kept}`)
}

/** Takes uncommitted changes along where git can, and keeps them in a commit of their own where it can't. */
async function checkOut(worktree: string, branch: string): Promise<string> {
  try {
    await git(worktree, [...NO_HOOKS, 'checkout', '--quiet', branch, '--'])
    return ''
  } catch {
    const kept = await keepFiles(worktree)
    await git(worktree, [...NO_HOOKS, 'checkout', '--quiet', '--force', branch, '--'])
    return kept
  }
}

async function abortRebase(worktree: string): Promise<string | undefined> {
  const gitDir = resolveGitDir(worktree)
  const applies = existsSync(join(gitDir, 'rebase-apply')) && !existsSync(join(gitDir, 'rebase-apply/applying'))
  if (!applies && !existsSync(join(gitDir, 'rebase-merge'))) return undefined
  const kept = await keepFiles(worktree)
  await git(worktree, [...NO_HOOKS, 'rebase', '--abort']).catch(() => git(worktree, ['rebase', '--quit']))
  return `An unfinished rebase was aborted; the task's branch has all its commits.${kept}`
}

/** Commits the changed files to no branch, before they are reset. Gives a sentence that tells where. */
export async function keepFiles(worktree: string, base = 'HEAD', which: '-A' | '-u' = '-u'): Promise<string> {
  const commit = await withIndexCopy(worktree, async (env) => {
    await stageAll(worktree, { env }, which)
    const tree = (await git(worktree, ['write-tree'], { env })).trim()
    if (tree === (await readGit(worktree, ['rev-parse', `${base}^{tree}`])).trim()) return undefined
    return commitTree(worktree, 'kivo: files of an unfinished change', tree, base)
  })
  return commit === undefined ? '' : ` What its files held is kept in commit ${commit.slice(0, 10)}.`
}

async function isCommit(folder: string, name: string): Promise<boolean> {
  return (await runGit(folder, ['rev-parse', '--quiet', '--verify', `${name}^{commit}`])).ok
}

// Where the worktree has been

interface Moves {
  /** The latest first. */
  readonly checkouts: readonly Checkout[]
  /** The latest move was that the branch got another name. */
  readonly renamed: boolean
}

interface Checkout {
  /** A branch, or a commit. */
  readonly from: string
  readonly fromCommit: string | undefined
  readonly to: string
}

async function readMoves(worktree: string): Promise<Moves> {
  const log = (await readGit(worktree, ['reflog', '--format=%H %gs'])).split('\n')
  const checkouts = log.flatMap((entry, index): readonly Checkout[] => {
    const [, to, from] = /^(\S+) checkout: moving from (\S+) /.exec(entry) ?? []
    return to && from ? [{ from, fromCommit: log[index + 1]?.split(' ')[0], to }] : []
  })
  const last = log.find((entry) => /^\S+ (?:checkout: moving|Branch: renamed) /.test(entry))
  return { checkouts, renamed: last?.includes(' Branch: renamed ') ?? false }
}

function leftAt({ checkouts }: Moves, branch: string): string | undefined {
  return checkouts.find(({ from }) => from === branch)?.fromCommit
}

/** Whether the worktree has changed its branch, but not its commit by that, since it was on the task's branch. */
function leftInPlace({ checkouts }: Moves, branch: string): boolean {
  for (const { from, fromCommit, to } of checkouts) {
    if (fromCommit !== to) return false
    if (from === branch) return true
  }
  return false
}
