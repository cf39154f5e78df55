import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { composedName } from '../base/paths.ts'
import { brokenParent, deleteFile, look, lookInside } from './checkoutFiles.ts'
import { pendingChanges, unmergedFiles } from './conflicts.ts'
import { withIndexCopy } from './indexCopy.ts'
import { keepOriginals, putBackOriginals } from './originals.ts'
import { commitArgs, failureText, GitError, gitWithoutHooks as git, isUnknownToGit, readGit, splitNul } from './run.ts'

// The user's uncommitted changes, set aside while a task lands.

export const STASH_KEPT =
  'Could not restore your stashed changes. They are still in the stash; run `git stash pop` manually.'

export interface StashEntry {
  readonly commit: string
  readonly subject: string
}

/** Sets all uncommitted changes aside. Gives nothing when git found none that it can stash. */
export async function stashChanges(repo: string, message: string): Promise<StashEntry | undefined> {
  const obstacle = await whatStashBreaks(repo)
  if (obstacle !== undefined) throw new GitError(`Your changes can’t be set aside: ${obstacle}`)
  await keepOriginals(repo, (await pendingChanges(repo)).paths)
  const before = new Set((await stashEntries(repo)).map((entry) => entry.commit))
  const made = async (): Promise<StashEntry | undefined> =>
    (await stashEntries(repo)).find(({ commit, subject }) => !before.has(commit) && subject.endsWith(message))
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

/** What git refuses to stash without naming the reason, or would delete instead. */
async function whatStashBreaks(repo: string): Promise<string | undefined> {
  const changed = (filter: string, ...args: readonly string[]): Promise<readonly string[]> =>
    readGit(repo, ['diff', '--no-renames', '--name-only', `--diff-filter=${filter}`, '-z', ...args, '--']).then(
      splitNul,
    )
  const [announced, deleted, gone] = await Promise.all([changed('A'), changed('D'), changed('DT', 'HEAD')])
  if (announced.length > 0) {
    return `${announced[0]} is marked with \`git add -N\`. Stage it or unstage it first.`
  }
  const replaced = deleted.find((path) => lookInside(repo, path))
  if (replaced !== undefined) {
    // Such as a folder, which git would take away and could not bring back.
    return `something else stands where git knows the file ${replaced}. Stage or commit that first.`
  }
  const inTheWay = new Set(gone.flatMap((path) => standsAt(repo, path) ?? []))
  if (inTheWay.size === 0) return undefined
  const taken = new Set(splitNul(await readGit(repo, ['ls-files', '-c', '-o', '--exclude-standard', '-z'])))
  const lost = [...inTheWay].find((path) => !holdsOnly(repo, path, taken))
  return lost && `${lost} stands where the last commit has something else, and git would delete it. Move it away first.`
}

/** What git has to take away to bring the file back: a folder in its place, or what is no folder where one of its own was. */
function standsAt(repo: string, path: string): string | undefined {
  const parent = brokenParent(repo, path)
  if (parent) return parent.exists ? parent.path : undefined
  return look(repo, path)?.isDirectory() ? path : undefined
}

function holdsOnly(root: string, path: string, known: ReadonlySet<string>): boolean {
  if (!look(root, path)?.isDirectory()) return known.has(path)
  return readdirSync(join(root, path)).every((name) => holdsOnly(root, `${path}/${composedName(name)}`, known))
}

/** Git first makes the entry and then clears the checkout, where it may fail in the middle. */
async function takeBackHalfStashed(repo: string, { commit }: StashEntry): Promise<void> {
  const deleted = ['diff', '--no-renames', '--diff-filter=D', '--name-only', '-z', `${commit}^1`, commit, '--']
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
  await putBackOriginals(repo, commit, () => true)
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
    said = await git(repo, ['-c', 'merge.directoryRenames=false', 'stash', 'apply', commit])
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
 * takes out of the index what is staged there already, and fails. Fails when the two don't go together.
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
  return splitNul(await readGit(repo, ['diff', '--no-renames', '--name-only', '-z', ...commits, '--']))
}

/** Git drops by position alone. An entry that has slipped into ours meanwhile is stored again. */
async function dropStash(repo: string, commit: string): Promise<void> {
  const position = (await stashEntries(repo)).findIndex((entry) => entry.commit === commit)
  if (position === -1) return
  const [dropped] = /[0-9a-f]+(?=\)\s*$)/.exec(await git(repo, ['stash', 'drop', `stash@{${position}}`])) ?? []
  if (dropped === undefined || dropped === commit) return
  const subject = (await readGit(repo, ['log', '-1', '--format=%s', dropped, '--'])).trim()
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
