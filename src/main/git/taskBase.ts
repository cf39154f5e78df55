import { randomUUID } from 'node:crypto'
import { withFilesOf } from './indexCopy.ts'
import { changesBetween } from './rawChanges.ts'
import {
  checkedOutBranch,
  GitError,
  type GitOptions,
  gitWithoutHooks as git,
  headCommit,
  readGit,
  runGit,
  splitNul,
} from './run.ts'
import { commitArgs, settingValues } from './settings.ts'

// From which commit on a branch holds the task's own work. What both branches have in common is not enough: the user may
// have amended or dropped the commit on which the task began, or have checked out another branch since.

// Git forgets it together with the branch.
const settingOf = (branch: string): string => `branch.${branch}.kivoBase`

/** Remembers a commit of the user's on which the branch begins, or which is being merged into it. */
export async function rememberBase(repo: string, branch: string, commit: string): Promise<void> {
  await git(repo, ['config', '--add', settingOf(branch), commit])
}

const copyOf = (branch: string): string => `branch.${branch}.kivoCopy`

/** Remembers which commit was copied or has landed, and what that has made of the main checkout. */
export async function rememberCopy(repo: string, branch: string, tree: string, commit: string): Promise<void> {
  await git(repo, ['config', copyOf(branch), `${tree} ${commit}`])
}

async function lastCopy(repo: string, branch: string): Promise<readonly string[]> {
  return (await settingValues(repo, copyOf(branch))).at(-1)?.split(' ') ?? []
}

export async function copiedTree(repo: string, branch: string): Promise<string | undefined> {
  return (await lastCopy(repo, branch))[0]
}

/**
 * The same fork point, but with the task's files as they were copied wherever the user has committed all of the copy, be it
 * with more of their own: what the task has changed since then is a change to those.
 */
export async function forkSinceCopy(repo: string, branch: string, fork: ForkPoint): Promise<ForkPoint> {
  const [, copied] = await lastCopy(repo, branch)
  if (copied === undefined) return fork
  const changed = async (from: string, to: string): Promise<readonly string[]> =>
    (await changesBetween(repo, from, to)).map(({ path }) => path)
  try {
    // Their own lines right beside those of the copy are no conflict.
    const both = ['-c', 'merge.default=union']
    const again = [...both, 'merge-tree', '--write-tree', '--name-only', '--no-messages', '-z', fork.main, copied]
    const merging = mergeFrom(repo, fork, [fork.main, copied], async (options) => runGit(repo, again, options))
    const [tree = '', ...conflicts] = splitNul((await merging).stdout)
    const [ofTask, ofMain, missing] = await Promise.all([
      changed(fork.commit, copied),
      changed(fork.commit, fork.main),
      changed(fork.main, tree),
    ])
    const paths = ofTask.filter((path) => ofMain.includes(path) && ![...conflicts, ...missing].includes(path))
    if (paths.length === 0) return fork
    const files = await withFilesOf(repo, fork.commit, copied, paths)
    const start = ['commit-tree', '-m', 'Copied', files]
    return { ...fork, commit: (await git(repo, [...(await commitArgs(repo)), ...start])).trim(), isCommon: false }
  } catch {
    // Git may have forgotten the copy by now.
    return fork
  }
}

/** The latest last. Tasks of earlier versions have none. */
async function knownBases(worktree: string): Promise<readonly string[]> {
  return settingValues(worktree, settingOf(await checkedOutBranch(worktree)))
}

export interface ForkPoint {
  readonly commit: string
  /** The main checkout's commit that this holds for. */
  readonly main: string
  /** Whether the main checkout's branch has it, so that git finds it by itself when it merges the two. */
  readonly isCommon: boolean
}

/** The commit that the task's work is compared with while the main checkout is on this commit. */
export async function forkPoint(repo: string, worktree: string, mainHead?: string): Promise<ForkPoint> {
  const main = mainHead ?? (await headCommit(repo))
  const [{ code, stdout, stderr, failure }, known] = await Promise.all([
    runGit(worktree, ['merge-base', 'HEAD', main]),
    knownBases(worktree),
  ])
  const common = stdout.trim()
  if (code === 0 && known.at(-1) === common) return { commit: common, main, isCommon: true }
  for (const base of [...known].reverse()) {
    if (!(await isAncestor(worktree, base, 'HEAD'))) continue
    // Otherwise something newer of the user's has been merged by hand.
    if (code === 1 || (await isAncestor(worktree, common, base))) return { commit: base, main, isCommon: false }
    break
  }
  if (code === 0) return { commit: common, main, isCommon: true }
  // Such as the branch that holds the project's web pages.
  const unrelated =
    'The main checkout is on a branch that has no commit in common with the task. Check out another one.'
  throw new GitError(
    code === 1 && stderr === ''
      ? unrelated
      : `The task's first commit was not found: ${stderr.trim().replace(/^fatal: /, '') || failure}`,
  )
}

/** Whether the branch holds commits that are neither the task's nor in the main checkout's branch. */
export async function bringsOthers(repo: string, worktree: string): Promise<boolean> {
  for (const base of await knownBases(worktree)) {
    if ((await isAncestor(worktree, base, 'HEAD')) && !(await isAncestor(repo, base, 'HEAD'))) return true
  }
  return false
}

/**
 * Gives `merge` the environment in which git finds this fork point between the two commits, whatever their histories are:
 * both seem to follow directly on a commit with its files.
 */
export async function mergeFrom<T>(
  folder: string,
  { commit, isCommon }: ForkPoint,
  revisions: readonly [string, string],
  merge: (options: GitOptions) => Promise<T>,
): Promise<T> {
  if (isCommon) return merge({})
  const refs = `refs/kivo/${randomUUID()}/`
  const env = { GIT_REPLACE_REF_BASE: refs }
  const start = ['commit-tree', '-m', 'Start', `${commit}^{tree}`]
  const base = (await git(folder, [...(await commitArgs(folder)), ...start])).trim()
  const ends = (await readGit(folder, ['rev-parse', ...revisions.map((name) => `${name}^{commit}`)])).trim().split('\n')
  try {
    for (const end of new Set(ends)) await git(folder, ['replace', '--graft', end, base], { env })
    return await merge({ env })
  } finally {
    for (const end of new Set(ends)) await git(folder, ['update-ref', '-d', `${refs}${end}`])
  }
}

export async function isAncestor(folder: string, ancestor: string, commit: string): Promise<boolean> {
  return (await runGit(folder, ['merge-base', '--is-ancestor', ancestor, commit])).ok
}
