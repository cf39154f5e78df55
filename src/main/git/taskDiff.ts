import { unquoteNames } from '../../shared/gitNames.ts'
import type { DiffFile, DiffSummary } from '../../shared/types.ts'
import { git, GitError, isMerging, isRepositoryRoot, PLAIN_PATCH, readGit } from './run.ts'
import { isAncestor } from './mergeFrom.ts'
import { taskBase, isRemembered } from './taskBase.ts'
import { withTempIndex } from './commitAll.ts'
import { assertWorktree } from './worktrees/validate.ts'
import { holdsWorktreeLock, withWorktreeLock } from './worktrees/lock.ts'

// What a task has changed, committed or not.

const waiting = new Map<string, Promise<DiffSummary>>()
const running = new Map<string, Promise<DiffSummary>>()

/**
 * The files that the task has changed, committed or not. Asked for at every change of a task record, also while its
 * agent works: one summary runs, one waits, and whoever comes later shares the one that waits.
 */
export function diffSummary(repo: string, worktree: string, branch?: string | null): Promise<DiffSummary> {
  const read = async (): Promise<DiffSummary> =>
    parseNumstat(await diffAgainstBase(repo, worktree, branch, ['--numstat']))
  // A holder of the lock must not wait for a summary that waits for the lock.
  if (holdsWorktreeLock(worktree)) return read()
  const key = [repo, worktree, branch].join('\0')
  const shared = waiting.get(key)
  if (shared) return shared
  const run = async (): Promise<DiffSummary> => {
    await running.get(key)?.catch(() => undefined)
    waiting.delete(key)
    running.set(key, turn)
    try {
      return await read()
    } finally {
      running.delete(key)
    }
  }
  const turn = run()
  waiting.set(key, turn)
  return turn
}

export function fullDiff(repo: string, worktree: string, branch?: string | null): Promise<string> {
  return diffAgainstBase(repo, worktree, branch, PLAIN_PATCH)
}

interface TaskContent {
  /** How much each file has changed, for people. */
  readonly stat: string
  /** Of all files, whether they are committed or not. */
  readonly tree: string
}

export function taskContent(repo: string, worktree: string, branch?: string | null): Promise<TaskContent> {
  return withWorktreeLock(worktree, async () => {
    await assertWorktree(repo, worktree, branch)
    const base = await comparedCommit(repo, worktree)
    return withTempIndex(worktree, async (env) => {
      const tree = (await git(worktree, ['write-tree'], { env })).trim()
      return {
        stat: await git(worktree, ['diff', '--stat', '--no-color', '--no-ext-diff', base, tree, '--'], { env }),
        tree,
      }
    })
  })
}

function diffAgainstBase(
  repo: string,
  worktree: string,
  branch: string | null | undefined,
  format: readonly string[],
): Promise<string> {
  return withWorktreeLock(worktree, async () => {
    await assertWorktree(repo, worktree, branch)
    const finding = comparedCommit(repo, worktree)
    const reading = withTempIndex(worktree, async (env) =>
      git(worktree, ['diff', '--cached', ...format, await finding, '--'], { env }),
    )
    const [, diff] = await Promise.all([finding, reading])
    return diff
  })
}

/** While main is being merged into the worktree, its own changes stand there too, and not yet in the branch's history. */
async function comparedCommit(repo: string, worktree: string): Promise<string> {
  const { commit } = await taskBase(repo, worktree)
  if (!isMerging(worktree)) return commit
  const merged = (await readGit(worktree, ['rev-parse', 'MERGE_HEAD'])).trim()
  const isMains = (await isRemembered(worktree, merged)) || (await isAncestor(repo, merged, 'HEAD'))
  return isMains ? merged : commit
}

/** The same for a task that has landed. Empty when its commit is gone. */
export async function appliedDiff(repo: string, commit: string, numstat = false): Promise<string> {
  if (!(await isRepositoryRoot(repo))) {
    throw new GitError(
      `Read applied diff failed in ${repo}: repository root is missing. Restore the task's repository binding.`,
    )
  }
  const format = numstat ? ['--numstat'] : PLAIN_PATCH
  return readGit(repo, ['diff', ...format, `${commit}^1`, commit, '--']).catch(() => '')
}

export function parseNumstat(output: string): DiffSummary {
  // Git prints "-" in place of a count for files that are no text.
  const count = (text: string | undefined): number => Number(text) || 0
  const files = output
    .split('\n')
    .filter(Boolean)
    .map((line): DiffFile => {
      const [insertions, deletions, ...path] = line.split('\t')
      return { path: unquoteNames(path.join('\t')), insertions: count(insertions), deletions: count(deletions) }
    })
  return {
    files,
    insertions: files.reduce((sum, file) => sum + file.insertions, 0),
    deletions: files.reduce((sum, file) => sum + file.deletions, 0),
    hasChanges: files.length > 0,
  }
}
