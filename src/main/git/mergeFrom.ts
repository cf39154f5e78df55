import { randomUUID } from 'node:crypto'
import { type GitOptions, gitWithoutHooks as git, readGit, runGit } from './run.ts'

/** The commit from which two histories are merged, whatever they have in common. */
export interface MergeBase {
  readonly commit: string
  /** Git finds it by itself when it merges the two. */
  readonly isCommon: boolean
}

/**
 * Gives `merge` the environment in which git merges the two commits from this base, whatever their histories are: both seem to
 * follow directly on a commit with its files.
 */
export async function mergeFrom<T>(
  folder: string,
  { commit, isCommon }: MergeBase,
  revisions: readonly [string, string],
  merge: (options: GitOptions) => Promise<T>,
): Promise<T> {
  if (isCommon) return merge({})
  const refs = `refs/kivo/${randomUUID()}/`
  const env = { GIT_REPLACE_REF_BASE: refs }
  const base = await commitFiles(folder, commit)
  const ends = (await readGit(folder, ['rev-parse', ...revisions.map((name) => `${name}^{commit}`)])).trim().split('\n')
  try {
    for (const end of new Set(ends)) await git(folder, ['replace', '--graft', end, base], { env })
    return await merge({ env })
  } finally {
    for (const end of new Set(ends)) await git(folder, ['update-ref', '-d', `${refs}${end}`])
  }
}

/** Lets lines right beside each other both stand, in place of a conflict. */
export const UNION = ['-c', 'merge.default=union']

/** The files that a merge gives, and whether it has no conflicts. */
export async function mergedTree(
  folder: string,
  base: MergeBase,
  ends: readonly [string, string],
  settings: readonly string[] = [],
): Promise<{ readonly tree: string; readonly ok: boolean }> {
  const merge = [...settings, 'merge-tree', '--write-tree', '--no-messages', '--allow-unrelated-histories', ...ends]
  const { ok, stdout } = await mergeFrom(folder, base, ends, (options) => runGit(folder, merge, options))
  return { tree: stdout.split('\n', 1)[0]!, ok }
}

const NOBODY = ['-c', 'user.name=kivo', '-c', 'user.email=kivo@localhost']
const ONCE = { GIT_AUTHOR_DATE: '@0 +0000', GIT_COMMITTER_DATE: '@0 +0000' }

/** A commit with these files and without a history. The same files always give the same one. */
export async function commitFiles(folder: string, tree: string): Promise<string> {
  return (await git(folder, [...NOBODY, 'commit-tree', '-m', 'Start', `${tree}^{tree}`], { env: ONCE })).trim()
}

export async function isAncestor(folder: string, ancestor: string, commit: string): Promise<boolean> {
  return (await runGit(folder, ['merge-base', '--is-ancestor', ancestor, commit])).ok
}
