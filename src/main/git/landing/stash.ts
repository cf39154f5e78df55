import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { brokenParent, deleteFile, look, lookInside } from '../checkoutFiles.ts'
import { unmergedFiles } from '../conflicts.ts'
import { withFilesOf, withIndexCopy } from '../indexCopy.ts'
import { announcedFiles } from '../mainCheckout.ts'
import { moveFiles, stageInstead } from './write.ts'
import { keptOriginals, restoreOriginals, savedMeanwhile, takeOriginal } from './originals.ts'
import {
  commitArgs,
  failureText,
  GitError,
  gitWithoutHooks as git,
  headCommit,
  isUnknownToGit,
  NOT_IN_SUBMODULES,
  readGit,
  runGit,
  splitNul,
} from '../run.ts'
import { findTraces } from './traces.ts'

// The user's uncommitted changes, set aside while a task lands.

export const STASH_KEPT =
  'Could not restore your stashed changes. They are still in the stash; run `git stash pop` manually.'

/** What the user has added to a folder stays there, also when the task has renamed it. */
export const KEEP_FOLDERS = ['-c', 'merge.directoryRenames=false']

export interface StashEntry {
  readonly commit: string
  readonly subject: string
}

/** Makes a stash of the user's changes in these files, and of all that is staged. They stay where they are. */
export async function makeStash(
  repo: string,
  message: string,
  files: readonly string[],
  untracked: readonly string[] = [],
): Promise<StashEntry> {
  const replaced = files.find((path) => !canBeMoved(repo, path))
  if (replaced !== undefined) {
    throw new GitError(
      `Your changes can’t be set aside: something else stands where git knows the file ${replaced}. Stage or commit that first.`,
    )
  }
  const [announced] = await announcedFiles(repo)
  if (announced !== undefined) {
    throw new GitError(
      `Your changes can’t be set aside: ${announced} is marked with \`git add -N\`. Stage it or unstage it first.`,
    )
  }
  return { commit: await stashCommit(repo, message, files, untracked), subject: message }
}

/**
 * Puts the stash into git's list and takes its changes out of the checkout; every other file stays as it is. Git's own
 * "stash push" would clear the checkout of whatever it finds there in the end, saved since or not. The originals must have
 * been kept before the stash was made.
 */
export async function clearStashed(
  repo: string,
  entry: StashEntry,
  files: readonly string[],
  untracked: readonly string[] = [],
): Promise<void> {
  await git(repo, ['stash', 'store', '--quiet', '-m', entry.subject, entry.commit])
  const taken: [string, () => void][] = []
  try {
    await stageTree(repo, 'HEAD')
    for (const path of [...files, ...untracked]) taken.push([path, await takeOriginal(repo, path)])
    const known = new Set(splitNul(await readGit(repo, ['ls-files', '-z'])))
    const gone = files.filter((path) => known.has(path))
    const saved = gone.find((path) => look(repo, path))
    if (saved !== undefined) throw new GitError(savedMeanwhile(saved))
    // Without "--force" git writes over nothing that has been saved meanwhile, and fails.
    await git(repo, ['checkout-index', '--index', '-z', '--stdin'], { input: gone.join('\0') })
  } catch (error) {
    await takeBack(repo, entry, taken).catch((failure: unknown) => {
      throw new GitError([...new Set([failureText(error), failureText(failure), STASH_KEPT])].join('\n'))
    })
    throw error
  }
}

/** A file, a link, or nothing in a place where there was one. */
function canBeMoved(repo: string, path: string): boolean {
  return !brokenParent(repo, path)?.exists && !look(repo, path)?.isDirectory()
}

/** A stash as git makes it: the files, with the last commit, the index and untracked files as its parents. */
async function stashCommit(
  repo: string,
  message: string,
  files: readonly string[],
  untracked: readonly string[],
): Promise<string> {
  const commit = async (tree: string, ...parents: readonly string[]): Promise<string> =>
    commitTree(repo, message, tree, ...parents)
  const head = await headCommit(repo)
  const staged = await commit((await git(repo, ['write-tree'])).trim(), head)
  const treeOf = async (start: string, paths: readonly string[]): Promise<string> =>
    withIndexCopy(repo, async (env) => {
      await git(repo, ['read-tree', start], { env })
      const input = paths.join('\0')
      await git(repo, ['update-index', '--add', '--remove', '-z', '--stdin'], { env, input })
      return (await git(repo, ['write-tree'], { env })).trim()
    })
  const others = untracked.length > 0 ? [await commit(await treeOf('--empty', untracked))] : []
  return commit(await treeOf(head, files), head, staged, ...others)
}

export async function commitTree(
  repo: string,
  message: string,
  tree: string,
  ...parents: readonly string[]
): Promise<string> {
  const args = ['commit-tree', '-m', message, ...parents.flatMap((parent) => ['-p', parent]), tree]
  return (await git(repo, [...(await commitArgs(repo)), ...args])).trim()
}

/** What is staged now, as if it followed on the commit of the stash, which the user may have amended since. */
async function indexCommit(repo: string, stash: string): Promise<string> {
  return commitTree(repo, 'Index', (await git(repo, ['write-tree'])).trim(), `${stash}^1`)
}

/** Undoes a stash that failed halfway. What has been saved since stays. */
async function takeBack(
  repo: string,
  { commit }: StashEntry,
  taken: readonly (readonly [string, () => void])[],
): Promise<void> {
  const { ours } = await findTraces(repo, keptOriginals(repo), ['HEAD'])
  const written = new Set(ours.map(({ path }) => path))
  for (const [path, putBack] of taken) {
    if (!written.has(path)) continue
    deleteFile(repo, path)
    putBack()
  }
  await stageTree(repo, `${commit}^2`)
  await dropStash(repo, commit)
}

async function stageTree(repo: string, tree: string): Promise<void> {
  await git(repo, ['read-tree', '-i', '-m', '--no-recurse-submodules', tree])
}

/**
 * Brings exactly these changes back and stages again what was staged, beside what a landing has staged. `copied` is the
 * tree that an earlier copy of the task has made of the checkout.
 */
export async function restoreStash(repo: string, { commit }: StashEntry, copied?: string): Promise<void> {
  const applied = copied === undefined ? commit : await sinceCopy(repo, commit, copied).catch(() => commit)
  try {
    await unpack(repo, commit, applied)
  } catch (error) {
    const newer = error instanceof RestoreConflict ? [] : await savedSince(repo, commit)
    if (newer.length === 0) throw error
    await unpack(repo, commit, await withoutFiles(repo, applied, newer))
    const lacking = []
    for (const path of newer) if (!(await holdsStashed(repo, commit, path))) lacking.push(path)
    if (lacking.length > 0) throw new RestoreOutdated(lacking)
  }
  await dropStash(repo, commit)
}

/** `applied` is the stash, or as much of it as is to come back. */
async function unpack(repo: string, commit: string, applied: string): Promise<void> {
  const index = await indexWithStaged(repo, commit)
  const landed = new Set(await changedPaths(repo, '--cached', `${commit}^1`))
  let said = ''
  if (!(await mergeBack(repo, applied, index).catch(() => false))) {
    const conflictsBefore = await unmergedFiles(repo)
    try {
      // By its own id: a position in the list means another entry as soon as somebody else stashes.
      said = await git(repo, [...KEEP_FOLDERS, 'stash', 'apply', '--quiet', applied])
    } catch (error) {
      if (!(await allIsBack(repo, commit, error))) {
        const conflicts = await unmergedFiles(repo)
        if (conflicts.length === 0 || conflictsBefore.length > 0) throw error
        // All the rest is back.
        await restoreOriginals(repo, commit, (path) => !landed.has(path) && !conflicts.includes(path))
        throw new RestoreConflict(conflicts)
      }
    }
    if (index !== undefined) await stageTree(repo, index)
  }
  await restoreOriginals(repo, commit, (path) => !landed.has(path))
  removeSecondCopies(repo, said)
}

/** Files that were written while the user's changes in them lay in the stash: by an editor, or by a program that makes them. */
async function savedSince(repo: string, stash: string): Promise<readonly string[]> {
  if ((await unmergedFiles(repo)).length > 0) return []
  const stashed = new Set(await changedPaths(repo, `${stash}^1`, stash))
  return (await changedPaths(repo)).filter((path) => stashed.has(path))
}

/** The same stash without what it holds of these files. */
async function withoutFiles(repo: string, stash: string, files: readonly string[]): Promise<string> {
  const parents = (await readGit(repo, ['rev-parse', `${stash}^@`])).trim().split('\n')
  return commitTree(repo, 'Rest', await withFilesOf(repo, stash, `${stash}^1`, files), ...parents)
}

/** Whether the file has every line that the user had added before it was set aside. */
async function holdsStashed(repo: string, stash: string, path: string): Promise<boolean> {
  const linesOf = (text: string): ReadonlySet<string> => new Set(text.split(/\r?\n/))
  const linesIn = async (commit: string): Promise<ReadonlySet<string>> =>
    linesOf(await readGit(repo, ['cat-file', 'blob', `${commit}:${path}`]).catch(() => ''))
  const [before, own] = await Promise.all([linesIn(`${stash}^1`), linesIn(stash)])
  const now = lookInside(repo, path)?.isFile() ? linesOf(readFileSync(join(repo, path), 'utf8')) : new Set()
  return [...own].every((line) => before.has(line) || now.has(line))
}

/**
 * Merges the stash into the files and stages `index`, unless that makes conflicts or needs more of git. "stash apply" looks
 * whether the files are unchanged and writes them all later: what is saved in between would be lost.
 */
async function mergeBack(repo: string, stash: string, index: string | undefined): Promise<boolean> {
  const parents = (await readGit(repo, ['rev-parse', `${stash}^@`])).trim().split('\n')
  // The third holds untracked files.
  if (parents.length > 2) return false
  const now = await indexCommit(repo, stash)
  const merge = ['merge-tree', '--write-tree', '--no-messages', now, stash]
  const merged = (await git(repo, [...KEEP_FOLDERS, ...merge])).trim()
  await moveFiles(repo, now, merged, async () => stageInstead(repo, merged, index ?? now))
  return true
}

/**
 * The same stash, but with the copy as the last commit of those files that conflict otherwise: what a copy has brought is no
 * change of the user's. Where they have taken the copy back since, it stays as it is.
 */
async function sinceCopy(repo: string, stash: string, copied: string): Promise<string> {
  const merge = [
    'merge-tree',
    '--write-tree',
    '--name-only',
    '--no-messages',
    '-z',
    await indexCommit(repo, stash),
    stash,
  ]
  const { code, stdout } = await runGit(repo, [...KEEP_FOLDERS, ...merge])
  if (code !== 1) return stash
  const [, ...conflicts] = splitNul(stdout)
  const changedLines = async (from: string): Promise<ReadonlyMap<string, number>> => {
    const diff = await readGit(repo, ['diff', '--numstat', '--no-renames', '-z', from, stash, '--'])
    return new Map(
      splitNul(diff).map((line) => {
        const [added, deleted, ...path] = line.split('\t')
        return [path.join('\t'), added === '-' ? 1 : Number(added) + Number(deleted)]
      }),
    )
  }
  const [sinceHead, since] = await Promise.all([changedLines(`${stash}^1`), changedLines(copied)])
  const files = conflicts.filter((path) => (since.get(path) ?? 0) < (sinceHead.get(path) ?? 0))
  if (files.length === 0) return stash
  const [head = '', ...others] = (await readGit(repo, ['rev-parse', `${stash}^@`])).trim().split('\n')
  const base = await commitTree(repo, 'Copy', await withFilesOf(repo, head, copied, files), head)
  return commitTree(repo, 'Since the copy', `${stash}^{tree}`, base, ...others)
}

const MOVED_ASIDE = /^WARNING: Untracked file in way of tracked file! +Renaming\n +(.+) -> (.+)\n +to make room\.$/gm

/** Git moves files aside that it was told to skip, and then writes the same ones in their places. */
function removeSecondCopies(repo: string, said: string): void {
  for (const [, path = '', aside = ''] of said.matchAll(MOVED_ASIDE)) {
    const areFiles = [path, aside].every((name) => lookInside(repo, name)?.isFile())
    if (areFiles && readFileSync(join(repo, path)).equals(readFileSync(join(repo, aside)))) deleteFile(repo, aside)
  }
}

/** The changes are back, with conflicts in these files; the stash is still there as well. */
export class RestoreConflict extends Error {
  readonly files: readonly string[]

  constructor(files: readonly string[]) {
    super(`Your stashed changes conflict in ${files.join(', ')}.`)
    this.name = 'RestoreConflict'
    this.files = files
  }
}

/** All else is back, but these files were written anew meanwhile and stay so; what they lack is still in the stash. */
export class RestoreOutdated extends Error {
  readonly files: readonly string[]

  constructor(files: readonly string[]) {
    super(`${files.join(', ')} changed while your changes were stashed.`)
    this.name = 'RestoreOutdated'
    this.files = files
  }
}

/**
 * The tree of the index together with what the stash holds as staged; nothing when nothing was. Git's own "--index" takes
 * out of the index what is staged there already, and fails. Where the two don't go together the index stays as it is: the
 * files come back all the same.
 */
async function indexWithStaged(repo: string, stash: string): Promise<string | undefined> {
  const [before, staged] = (await readGit(repo, ['rev-parse', `${stash}^1^{tree}`, `${stash}^2^{tree}`])).split('\n')
  if (before === staged) return undefined
  const now = await indexCommit(repo, stash)
  const merge = ['merge-tree', '--write-tree', '--name-only', '--no-messages', '-z', now, `${stash}^2`]
  try {
    return splitNul(await readGit(repo, [...KEEP_FOLDERS, ...merge]))[0]
  } catch (error) {
    if (!(error instanceof GitError)) throw error
    const [merged, ...conflicts] = splitNul(error.stdout)
    if (merged !== undefined) {
      const landed = new Set(await changedPaths(repo, `${stash}^1`, now))
      const beside = conflicts.filter((path) => !landed.has(path))
      const withLanded = await withFilesOf(repo, merged, now, conflicts)
      // Such as the new name of a file that is gone under its old one.
      return beside.length === 0 ? withLanded : withFilesOf(repo, withLanded, `${stash}^2`, beside)
    }
    // Git can't merge without a checkout yet.
    if (isUnknownToGit(error)) return undefined
    throw error
  }
}

/**
 * Git stumbles over what stands there already: a file that was taken out of the index and stayed on disk is in a stash
 * twice, and a core that was killed may have brought everything back without dropping the stash.
 */
async function allIsBack(repo: string, stash: string, error: unknown): Promise<boolean> {
  const complaints = error instanceof GitError ? error.stderr.match(/^(?:error|fatal): .*/gm)?.join() : undefined
  const onlyUntracked = complaints === 'error: could not restore untracked files from stash'
  if (!onlyUntracked && !complaints?.startsWith('error: Your local changes to the following files')) return false
  if ((await unmergedFiles(repo)).length > 0) return false
  if (!onlyUntracked) {
    const differing = new Set(await changedPaths(repo, stash))
    if ((await changedPaths(repo, `${stash}^1`, stash)).some((path) => differing.has(path))) return false
  }
  const untracked = (await readGit(repo, ['rev-parse', `${stash}^@`])).split('\n')[2]
  if (!untracked) return true
  return withIndexCopy(repo, async (env) => {
    await git(repo, ['read-tree', untracked], { env })
    return (await git(repo, ['diff', '--name-only', NOT_IN_SUBMODULES], { env })) === ''
  })
}

async function changedPaths(repo: string, ...commits: readonly string[]): Promise<readonly string[]> {
  return splitNul(
    await readGit(repo, ['diff', '--no-renames', '--name-only', NOT_IN_SUBMODULES, '-z', ...commits, '--']),
  )
}

/**
 * Git drops by position alone. An entry that has slipped into ours meanwhile is stored again. The list is named in full, for
 * the user may have a branch or tag "stash".
 */
export async function dropStash(repo: string, commit: string): Promise<void> {
  const position = (await stashEntries(repo)).findIndex((entry) => entry.commit === commit)
  if (position === -1) return
  const [dropped] = /[0-9a-f]+(?=\)\s*$)/.exec(await git(repo, ['stash', 'drop', `refs/stash@{${position}}`])) ?? []
  if (dropped === undefined || dropped === commit) return
  const subject = (await readGit(repo, ['log', '-1', '--format=%s', dropped, '--'])).trim()
  await git(repo, ['stash', 'store', '-m', subject, dropped])
  await dropStash(repo, commit)
}

/** The newest first. The list is shared by all worktrees, and agents may stash too. */
export async function stashEntries(repo: string): Promise<readonly StashEntry[]> {
  const lines = (await readGit(repo, ['stash', 'list', '--format=%H %gs'])).split('\n')
  return lines.filter(Boolean).map((line) => {
    const blank = line.indexOf(' ')
    return { commit: line.slice(0, blank), subject: line.slice(blank + 1) }
  })
}
