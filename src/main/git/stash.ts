import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { brokenParent, deleteFile, look, lookInside } from './checkoutFiles.ts'
import { unmergedFiles } from './conflicts.ts'
import { withIndexCopy } from './indexCopy.ts'
import { keepOriginals, putBackOriginals, savedMeanwhile, takeOriginal } from './originals.ts'
import {
  commitArgs,
  failureText,
  GitError,
  gitWithoutHooks as git,
  headCommit,
  isUnknownToGit,
  NOT_IN_SUBMODULES,
  readGit,
  splitNul,
} from './run.ts'

// The user's uncommitted changes, set aside while a task lands.

export const STASH_KEPT =
  'Could not restore your stashed changes. They are still in the stash; run `git stash pop` manually.'

export interface StashEntry {
  readonly commit: string
  readonly subject: string
}

/**
 * Sets the user's changes in these files aside, and all that is staged; every other file stays as it is. Git's own
 * "stash push" would clear the checkout of whatever it finds there in the end, saved since or not.
 */
export async function stashChanges(repo: string, message: string, files: readonly string[]): Promise<StashEntry> {
  const replaced = files.find((path) => !canBeMoved(repo, path))
  if (replaced !== undefined) {
    throw new GitError(
      `Your changes can’t be set aside: something else stands where git knows the file ${replaced}. Stage or commit that first.`,
    )
  }
  const [announced] = splitNul(
    await readGit(repo, ['diff', '--no-renames', '--name-only', '--diff-filter=A', NOT_IN_SUBMODULES, '-z']),
  )
  if (announced !== undefined) {
    throw new GitError(
      `Your changes can’t be set aside: ${announced} is marked with \`git add -N\`. Stage it or unstage it first.`,
    )
  }
  await keepOriginals(repo, files)
  const entry = { commit: await stashCommit(repo, message, files), subject: message }
  await git(repo, ['stash', 'store', '--quiet', '-m', message, entry.commit])
  const taken: [string, () => void][] = []
  try {
    await stageTree(repo, 'HEAD')
    for (const path of files) taken.push([path, await takeOriginal(repo, path)])
    const known = new Set(splitNul(await readGit(repo, ['ls-files', '-z'])))
    const gone = files.filter((path) => known.has(path))
    const saved = gone.find((path) => look(repo, path))
    if (saved !== undefined) throw new GitError(savedMeanwhile(saved))
    // Without "--force" git writes over nothing that has been saved meanwhile, and fails.
    await git(repo, ['checkout-index', '--index', '-z', '--stdin'], { input: gone.join('\0') })
  } catch (error) {
    await takeBack(repo, entry, taken).catch((failure: unknown) => {
      throw new GitError([failureText(error), failureText(failure), STASH_KEPT].join('\n'))
    })
    throw error
  }
  return entry
}

/** A file, a link, or nothing in a place where there was one. */
function canBeMoved(repo: string, path: string): boolean {
  return !brokenParent(repo, path)?.exists && !look(repo, path)?.isDirectory()
}

/** A stash as git makes it: the files, with the last commit and the index as its parents. */
async function stashCommit(repo: string, message: string, files: readonly string[]): Promise<string> {
  const commit = async (tree: string, ...parents: readonly string[]): Promise<string> => {
    const args = ['commit-tree', '-m', message, ...parents.flatMap((parent) => ['-p', parent]), tree]
    return (await git(repo, [...(await commitArgs(repo)), ...args])).trim()
  }
  const head = await headCommit(repo)
  const staged = await commit((await git(repo, ['write-tree'])).trim(), head)
  const tree = await withIndexCopy(repo, async (env) => {
    await git(repo, ['read-tree', head], { env })
    const input = files.join('\0')
    await git(repo, ['update-index', '--add', '--remove', '-z', '--stdin'], { env, input })
    return (await git(repo, ['write-tree'], { env })).trim()
  })
  return commit(tree, head, staged)
}

/** Undoes a stash that failed halfway. What has been saved since stays. */
async function takeBack(
  repo: string,
  { commit }: StashEntry,
  taken: readonly (readonly [string, () => void])[],
): Promise<void> {
  const saved = new Set(await changedPaths(repo))
  for (const [path, putBack] of taken) {
    if (look(repo, path) && saved.has(path)) continue
    deleteFile(repo, path)
    putBack()
  }
  await stageTree(repo, `${commit}^2`)
  await dropStash(repo, commit)
}

async function stageTree(repo: string, tree: string): Promise<void> {
  await git(repo, ['read-tree', '-i', '-m', '--no-recurse-submodules', tree])
}

/** The newest stash with this message. */
export async function findStash(repo: string, message: string): Promise<StashEntry | undefined> {
  return (await stashEntries(repo)).find(({ subject }) => subject.endsWith(message))
}

/** Brings exactly these changes back and stages again what was staged, beside what a landing has staged. */
export async function restoreStash(repo: string, { commit }: StashEntry): Promise<void> {
  const index = await indexWithStaged(repo, commit)
  const landed = new Set(await changedPaths(repo, '--cached', `${commit}^1`))
  const conflictsBefore = await unmergedFiles(repo)
  let said = ''
  try {
    // By its own id: a position in the list means another entry as soon as somebody else stashes.
    // What the user has added to a folder stays there, also when the task has renamed it.
    said = await git(repo, ['-c', 'merge.directoryRenames=false', 'stash', 'apply', '--quiet', commit])
  } catch (error) {
    if (!(await allIsBack(repo, commit, error))) {
      const conflicts = await unmergedFiles(repo)
      if (conflicts.length === 0 || conflictsBefore.length > 0) throw error
      // All the rest is back.
      await putBackOriginals(repo, commit, (path) => !landed.has(path) && !conflicts.includes(path))
      throw new RestoreConflict(conflicts)
    }
  }
  if (index !== undefined) await stageTree(repo, index)
  await putBackOriginals(repo, commit, (path) => !landed.has(path))
  removeSecondCopies(repo, said)
  await dropStash(repo, commit)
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

/**
 * The tree of the index together with what the stash holds as staged; nothing when nothing was. Git's own "--index"
 * takes out of the index what is staged there already, and fails. Nothing either when the two don't go together: the
 * files come back all the same.
 */
async function indexWithStaged(repo: string, stash: string): Promise<string | undefined> {
  const [before, staged] = (await readGit(repo, ['rev-parse', `${stash}^1^{tree}`, `${stash}^2^{tree}`])).split('\n')
  if (before === staged) return undefined
  const tree = (await git(repo, ['write-tree'])).trim()
  const now = await git(repo, [...(await commitArgs(repo)), 'commit-tree', '-p', 'HEAD', '-m', 'Index', tree])
  try {
    const merge = [
      '-c',
      'merge.directoryRenames=false',
      'merge-tree',
      '--write-tree',
      '--no-messages',
      now.trim(),
      `${stash}^2`,
    ]
    return (await readGit(repo, merge)).trim()
  } catch (error) {
    // Otherwise git has printed a tree with conflicts, or can't merge without a checkout yet.
    if (error instanceof GitError && (error.stdout !== '' || isUnknownToGit(error))) return undefined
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
