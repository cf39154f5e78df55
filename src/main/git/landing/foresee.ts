import { join } from 'node:path'
import type { ConflictReport } from '../../../shared/types.ts'
import { makePrivateTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import { unmergedFiles } from '../conflicts.ts'
import {
  branchRevision,
  currentBranch,
  GitError,
  type GitOptions,
  gitWithoutHooks as git,
  isMerging,
  pathOf,
  readGit,
  splitNul,
} from '../run.ts'
import { commitArgs, settingValues } from '../settings.ts'
import { mergeFrom } from '../mergeFrom.ts'
import { type TaskBase, taskBase } from '../taskBase.ts'
import { assertWorktree } from '../worktrees/validate.ts'
import { withWorktreeLock } from '../worktrees/lock.ts'

/** What a merge makes of the files, computed without a checkout. */
export interface Merge {
  /** With the conflicts marked in its files. */
  readonly tree: string
  readonly conflicts: readonly string[]
  /** What the index holds of these, a line for each side: "<mode> <id> <stage>\t<path>". */
  readonly entries: readonly string[]
}

const mergeOf = (tree: string, entries: readonly string[]): Merge => ({
  tree,
  conflicts: [...new Set(entries.map(pathOf))],
  entries,
})

/** A commit as git is to be given it, so that conflicts are marked with a word. It takes this for what "git describe" prints. */
export const named = (name: string, commit: string): string => `${name}-0-g${commit.slice(0, 12)}`

/** Merges two commits. `settings` are git's own, such as `-c` and what follows it. */
export async function mergeCommits(
  repo: string,
  one: string,
  other: string,
  settings: readonly string[] = [],
  options?: GitOptions,
): Promise<Merge> {
  const merge = [...settings, 'merge-tree', '--write-tree', '--no-messages', '-z', one, other]
  // It fails of conflicts too, and says then what it has made all the same.
  const output = await git(repo, merge, options).catch((error: unknown) => {
    if (error instanceof GitError && /^[0-9a-f]{40,64}\0/.test(error.stdout)) return error.stdout
    throw error
  })
  const [tree = '', ...entries] = splitNul(output)
  return mergeOf(tree, entries)
}

/** What landing this revision would make of the main checkout's last commit. */
export async function foreseeMerge(repo: string, revision: string, base: TaskBase): Promise<Merge> {
  const rules = await mergeRules(repo)
  if (rules !== undefined) return mergeByRules(repo, revision, base, rules)
  return mergeFrom(repo, base, [base.main, revision], async (options) =>
    mergeCommits(repo, named('main', base.main), revision, [], options),
  )
}

/** How the user has told git to merge into this branch, if they have: such as "-X theirs". */
async function mergeRules(repo: string): Promise<string | undefined> {
  const options = (await settingValues(repo, `branch.${await currentBranch(repo)}.mergeOptions`)).at(-1) ?? ''
  return /(^|\s)(-X|-s|--strategy)/.test(options) ? options : undefined
}

/** Git knows such rules only where it merges in a checkout: it gets one of its own, with no more files than it writes. */
async function mergeByRules(repo: string, revision: string, base: TaskBase, rules: string): Promise<Merge> {
  const folder = makePrivateTemp('merge')
  const checkout = join(folder, 'checkout')
  try {
    await git(repo, ['worktree', 'add', '--quiet', '--detach', '--no-checkout', checkout, base.main])
    await git(checkout, ['read-tree', 'HEAD'])
    const how = ['--squash', '--ff', '--no-commit', '--no-verify-signatures']
    // Git splits an alias into words as it does with the rules.
    const merge = [...(await commitArgs(repo)), '-c', `alias.kivo-merge=merge ${rules}`, 'kivo-merge', ...how, revision]
    await mergeFrom(checkout, base, ['HEAD', revision], async (options) => git(checkout, merge, options)).catch(
      async (error: unknown) => {
        if ((await unmergedFiles(checkout)).length === 0) throw error
      },
    )
    const entries = splitNul(await readGit(checkout, ['ls-files', '--unmerged', '-z']))
    const input = [...new Set(entries.map(pathOf))].join('\0')
    if (input !== '') await git(checkout, ['update-index', '--add', '--remove', '-z', '--stdin'], { input })
    return mergeOf((await git(checkout, ['write-tree'])).trim(), entries)
  } finally {
    await git(repo, ['worktree', 'remove', '--force', checkout]).catch(() => undefined)
    removePrivateTemp(folder)
  }
}

/** Foresees the conflicts of a landing and touches neither checkout. Only committed work counts. */
export function checkConflicts(repo: string, worktree: string, branch: string): Promise<ConflictReport> {
  return withWorktreeLock(worktree, async () => {
    const reading = readConflicts(repo, worktree, branch)
    const [withMain, inWorktree] = await checked(assertWorktree(repo, worktree, branch), reading)
    const resolved = inWorktree.length === 0 && isMerging(worktree)
    return { withMain: resolved ? [] : withMain, inWorktree }
  })
}

async function readConflicts(
  repo: string,
  worktree: string,
  branch: string,
): Promise<readonly [withMain: readonly string[], inWorktree: readonly string[]]> {
  const revision = await branchRevision(repo, branch)
  const base = await taskBase(repo, worktree)
  const [merge, inWorktree] = await Promise.all([foreseeMerge(repo, revision, base), unmergedFiles(worktree)])
  return [merge.conflicts, inWorktree]
}

/** Reads while the worktree is being checked. A broken worktree is told as such, not by what it made fail. */
export async function checked<T>(check: Promise<void>, reading: Promise<T>): Promise<T> {
  const [checking, result] = await Promise.allSettled([check, reading])
  if (checking.status === 'rejected') throw checking.reason
  if (result.status === 'rejected') throw result.reason
  return result.value
}
