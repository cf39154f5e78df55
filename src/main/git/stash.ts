import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { deleteFile, lookInside } from './checkoutFiles.ts'
import { unmergedFiles } from './conflicts.ts'
import { withIndexCopy } from './indexCopy.ts'
import { commitArgs, failureText, git, GitError, isUnknownToGit, readGit, splitNul } from './run.ts'

// The user's uncommitted changes, set aside while a task lands.

export const STASH_KEPT =
  'Could not restore your stashed changes. They are still in the stash; run `git stash pop` manually.'

export interface StashEntry {
  readonly commit: string
  readonly subject: string
  /** Of the files in it, as they were on disk. */
  readonly modes?: FileModes
}

type FileModes = ReadonlyMap<string, number>

/** Sets all uncommitted changes aside. Gives nothing when git found none that it can stash. */
export async function stashChanges(repo: string, message: string): Promise<StashEntry | undefined> {
  const deleted = splitNul(await readGit(repo, ['diff', '--name-only', '--diff-filter=D', '-z']))
  const replaced = deleted.filter((path) => existsSync(join(repo, path)))
  if (replaced.length > 0) {
    // Such as a folder, which git would take away and could not bring back.
    throw new GitError(
      `Your changes can’t be set aside: something else stands where git knows the file ${replaced[0]}. Stage or commit that first.`,
    )
  }
  const modes = await changedModes(repo)
  const before = new Set((await stashEntries(repo)).map((entry) => entry.commit))
  const made = async (): Promise<StashEntry | undefined> => {
    const entries = await stashEntries(repo)
    const entry = entries.find(({ commit, subject }) => !before.has(commit) && subject.endsWith(message))
    return entry && { ...entry, modes }
  }
  const undo = async (): Promise<void> => {
    const entry = await made()
    if (!entry) return
    await takeBackHalfStashed(repo, entry).catch((error: unknown) => {
      throw new GitError(`${failureText(error)}\n${STASH_KEPT}`)
    })
  }
  await git(repo, ['stash', 'push', '--quiet', '-u', '-m', message], { undo })
  const entry = await made()
  const left = entry ? [] : splitNul(await readGit(repo, ['diff', '--cached', '--name-only', '-z']))
  if (left.length === 0) return entry
  throw new GitError(
    `Your changes can’t be set aside: git does not stash the submodule ${left[0]} alone. Commit or unstage it first.`,
  )
}

/** Git first makes the entry and then clears the checkout, where it may fail in the middle. */
async function takeBackHalfStashed(repo: string, { commit, modes }: StashEntry): Promise<void> {
  const deleted = ['diff', '--no-renames', '--diff-filter=D', '--name-only', '-z', `${commit}^1`, commit]
  for (const path of splitNul(await readGit(repo, deleted))) deleteFile(repo, path)
  const parents = (await readGit(repo, ['rev-parse', `${commit}^@`])).split('\n').filter(Boolean)
  for (const tree of [commit, ...parents.slice(2)]) {
    await withIndexCopy(repo, async (env) => {
      await git(repo, ['read-tree', tree], { env })
      const missing = await git(repo, ['diff', '--name-only', '--ignore-submodules', '-z'], { env })
      await git(repo, ['checkout-index', '--force', '-z', '--stdin'], { env, input: missing })
    })
  }
  await stageTree(repo, `${commit}^2`)
  restoreModes(repo, modes)
  await dropStash(repo, commit)
}

async function changedModes(repo: string): Promise<FileModes> {
  const paths = splitNul(await readGit(repo, ['ls-files', '--modified', '--others', '--exclude-standard', '-z']))
  return new Map(
    paths.flatMap((path) => {
      const entry = lookInside(repo, path)
      return entry?.isFile() ? [[path, entry.mode]] : []
    }),
  )
}

/** Git itself knows only whether a file can be run: a private key would come back readable for everybody. */
function restoreModes(repo: string, modes: FileModes = new Map()): void {
  const others = 0o066
  for (const [path, mode] of modes) {
    const entry = lookInside(repo, path)
    const wanted = ((entry?.mode ?? 0) & ~others) | (mode & others)
    if (entry?.isFile() && entry.mode !== wanted) chmodSync(join(repo, path), wanted)
  }
}

async function stageTree(repo: string, tree: string): Promise<void> {
  await git(repo, ['read-tree', '-i', '-m', '--no-recurse-submodules', tree])
}

/** The newest stash with this message. */
export async function findStash(repo: string, message: string): Promise<StashEntry | undefined> {
  return (await stashEntries(repo)).find(({ subject }) => subject.endsWith(message))
}

/** Brings exactly these changes back and stages again what was staged, beside what a landing has staged. */
export async function restoreStash(repo: string, { commit, modes }: StashEntry): Promise<void> {
  const index = await indexWithStaged(repo, commit)
  try {
    // By its own id: a position in the list means another entry as soon as somebody else stashes.
    await git(repo, ['stash', 'apply', commit])
  } catch (error) {
    if (!(await allIsBack(repo, commit, error))) throw error
  }
  if (index !== undefined) await stageTree(repo, index)
  restoreModes(repo, modes)
  await dropStash(repo, commit)
}

/**
 * The tree of the index together with what the stash holds as staged; nothing when nothing was. Git's own "--index"
 * takes out of the index what is staged there already, and fails. Fails when the two don't go together.
 */
async function indexWithStaged(repo: string, stash: string): Promise<string | undefined> {
  const [before, staged] = (await readGit(repo, ['rev-parse', `${stash}^1^{tree}`, `${stash}^2^{tree}`])).split('\n')
  if (before === staged) return undefined
  const tree = (await git(repo, ['write-tree'])).trim()
  const now = await git(repo, [...(await commitArgs(repo)), 'commit-tree', '-p', 'HEAD', '-m', 'Index', tree])
  try {
    const merge = ['merge-tree', '--write-tree', '--no-messages', now.trim(), `${stash}^2`]
    return (await readGit(repo, merge)).trim()
  } catch (error) {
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
    return (await git(repo, ['diff', '--name-only'], { env })) === ''
  })
}

async function changedPaths(repo: string, ...commits: readonly string[]): Promise<readonly string[]> {
  return splitNul(await readGit(repo, ['diff', '--no-renames', '--name-only', '-z', ...commits]))
}

/** Git drops by position alone. An entry that has slipped into ours meanwhile is stored again. */
async function dropStash(repo: string, commit: string): Promise<void> {
  const position = (await stashEntries(repo)).findIndex((entry) => entry.commit === commit)
  if (position === -1) return
  const [dropped] = /[0-9a-f]+(?=\)\s*$)/.exec(await git(repo, ['stash', 'drop', `stash@{${position}}`])) ?? []
  if (dropped === undefined || dropped === commit) return
  const subject = (await readGit(repo, ['log', '-1', '--format=%s', dropped])).trim()
  await git(repo, ['stash', 'store', '-m', subject, dropped])
  await dropStash(repo, commit)
}

/** The newest first. The list is shared by all worktrees, and agents may stash too. */
async function stashEntries(repo: string): Promise<readonly StashEntry[]> {
  const lines = (await readGit(repo, ['stash', 'list', '--format=%H %gs'])).split('\n')
  return lines.filter(Boolean).map((line) => {
    const blank = line.indexOf(' ')
    return { commit: line.slice(0, blank), subject: line.slice(blank + 1) }
  })
}
