import { randomUUID } from 'node:crypto'
import { type GitOptions, gitWithoutHooks as git, readGit, runGit, splitNul } from './run.ts'
import { readSetting } from './settings.ts'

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
  // In a shallow clone the ends can be where it was cut off, and git would take away what we put before them.
  const env = { GIT_REPLACE_REF_BASE: refs, GIT_SHALLOW_FILE: '' }
  const base = await commitFiles(folder, commit)
  const ends = (await readGit(folder, ['rev-parse', ...revisions.map((name) => `${name}^{commit}`)])).trim().split('\n')
  try {
    for (const end of new Set(ends)) await git(folder, ['replace', '--graft', end, base], { env })
    return await merge({ env })
  } finally {
    for (const end of new Set(ends)) await git(folder, ['update-ref', '-d', `${refs}${end}`])
  }
}

/**
 * The files that a merge gives, and whether it has no conflicts; with `union`, lines right beside each other both stand. It is
 * only looked at, and often made for each commit of main. Programs that users have for merges can take seconds or install
 * packages, so git merges their files by itself.
 */
export async function mergedTree(
  folder: string,
  base: MergeBase,
  ends: readonly [string, string],
  { union = false } = {},
): Promise<{ readonly tree: string; readonly ok: boolean }> {
  const names = splitNul(await readSetting(folder, ['config', '--list', '-z'])).map((entry) => entry.split('\n', 1)[0]!)
  const drivers = names.filter((name) => /^merge\..+\.driver$/.test(name))
  const settings = [
    ...(union ? ['merge.default=union'] : []),
    ...drivers.map((name) => `${name}=git merge-file --quiet ${union ? '--union' : ''} %A %O %B`),
  ].flatMap((setting) => ['-c', setting])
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

/** Whether git would merge the two from this commit by itself. */
export async function isMergeBase(folder: string, commit: string, one: string, other: string): Promise<boolean> {
  return (await runGit(folder, ['merge-base', '--all', one, other])).stdout.trim() === commit
}

export async function isAncestor(folder: string, ancestor: string, commit: string): Promise<boolean> {
  return (await runGit(folder, ['merge-base', '--is-ancestor', ancestor, commit])).ok
}
