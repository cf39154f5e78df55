import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceText } from '../base/files.ts'
import { endMarkedProcesses } from '../base/markedProcesses.ts'
import { operationInProgress, unsavedFiles } from './mainCheckout.ts'
import { forgetMove } from './moveFiles.ts'
import { forgetOriginals } from './originals.ts'
import {
  branchRevision,
  commitArgs,
  git,
  GIT_MARK,
  type GitOptions,
  gitWithoutHooks,
  headCommit,
  isMerging,
  readGit,
  resolveGitDir,
  runGit,
} from './run.ts'
import { findStash, restoreStash, type StashEntry } from './stash.ts'
import { copiedTree, forkPoint, mergeFrom } from './taskBase.ts'
import { removeDeadLocks, takeBackWritten, type WrittenTree } from './unfinished.ts'

/**
 * What a landing is about to do to the main checkout. Stands in its git folder until the result is recorded:
 * a core that is killed meanwhile leaves the task's changes staged and the user's own in the stash.
 */
export interface LandingNote {
  readonly branch: string
  readonly worktree: string
  /** The commit that the checkout was on. */
  readonly head: string
  /** The message of the stash with the user's uncommitted changes; null when there were none. */
  readonly stash: string | null
  /** A stash of that name which an earlier landing has left. */
  readonly olderStash?: string | undefined
  /** What the git commands of that core carry. */
  readonly mark?: string
}

/** From SIGTERM, at which git removes its locks, to SIGKILL. */
const GIT_GRACE_MS = 2000

const noteFile = (repo: string): string => join(resolveGitDir(repo), 'kivo-landing')

export function noteLanding(repo: string, note: LandingNote): void {
  replaceText(noteFile(repo), JSON.stringify({ ...note, mark: GIT_MARK }))
}

export function forgetLanding(repo: string): void {
  forgetOriginals(repo)
  rmSync(noteFile(repo), { force: true })
}

export function interruptedLanding(repo: string): LandingNote | undefined {
  const file = noteFile(repo)
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as LandingNote) : undefined
}

export interface SettledLanding {
  /** Where all of the task's work has landed already. */
  readonly commit?: string
  /** The user's changes could not be brought back and are still in the stash. */
  readonly stashKept: boolean
}

export async function settleLanding(repo: string, note: LandingNote): Promise<SettledLanding> {
  const { branch, worktree, head, stash, mark } = note
  // One that had only just started stands in no list yet, and would go on beside us.
  if (mark !== undefined && mark !== GIT_MARK) await endMarkedProcesses(mark, GIT_GRACE_MS)
  forgetMove(repo, mark)
  await removeDeadLocks(repo)
  const landed = ['log', '-1', '--format=%h', '--fixed-strings', `--grep=(${branch})`, `${head}..HEAD`, '--']
  const commit = (await readGit(repo, landed)).trim()
  // Git commits a merge before it forgets that it was merging.
  if (commit !== '' && isMerging(repo) && (await isMergeOf(repo, branch))) {
    await gitWithoutHooks(repo, ['merge', '--quit'])
  }
  const found = stash === null ? undefined : await findStash(repo, stash)
  const entry = found?.commit === note.olderStash ? undefined : found
  const isTheirs = await isInOperationOfTheirs(repo, branch)
  // Without its stash the checkout was never touched, or is whole again.
  const touched = entry !== undefined || (stash === null && commit === '')
  if (touched && !isTheirs && (commit !== '' || (await headCommit(repo)) === head)) {
    await takeBackWritten(repo, await writtenTrees(repo, note, entry))
  }
  const stashKept =
    entry !== undefined &&
    (isTheirs ||
      !(await restoreStash(repo, entry, await copiedTree(repo, branch)).then(
        () => true,
        () => false,
      )))
  const landedWhole = commit !== '' && !(existsSync(worktree) && (await unsavedFiles(worktree)).length > 0)
  return { stashKept, ...(landedWhole ? { commit } : {}) }
}

/** What the user has begun since is not ours to take back. */
async function isInOperationOfTheirs(repo: string, branch: string): Promise<boolean> {
  if (operationInProgress(repo) === undefined) return false
  return !isMerging(repo) || !(await isMergeOf(repo, branch))
}

async function isMergeOf(repo: string, branch: string): Promise<boolean> {
  const merged = readFileSync(join(resolveGitDir(repo), 'MERGE_HEAD'), 'utf8').trim()
  // Killed before it had written the name: git itself can't go on with such a merge.
  return merged === '' || merged === (await readGit(repo, ['rev-parse', `refs/heads/${branch}`])).trim()
}

/** All that the landing may have been writing when it was killed. */
async function writtenTrees(
  repo: string,
  { branch, worktree }: LandingNote,
  stash: StashEntry | undefined,
): Promise<readonly WrittenTree[]> {
  const merge = async (one: string, other: string, options?: GitOptions): Promise<string | undefined> => {
    const args = ['merge-tree', '--write-tree', '--name-only', '--no-messages', one, other]
    const { stdout } = await runGit(repo, args, options)
    return stdout.split('\n')[0] || undefined
  }
  const revision = await branchRevision(repo, branch)
  const task = await mergeFrom(repo, await forkPoint(repo, worktree), ['HEAD', revision], async (options) =>
    merge('HEAD', revision, options),
  )
  const trees = [task]
  const staged: (string | undefined)[] = []
  const asTrees = (names: readonly (string | undefined)[]): readonly WrittenTree[] =>
    [...new Set(names)].flatMap((tree) => (tree ? [{ tree }] : []))
  if (stash === undefined) return asTrees(trees)
  const [, index = '', untracked] = (await readGit(repo, ['rev-parse', `${stash.commit}^@`])).split('\n')
  trees.push(stash.commit)
  staged.push(index)
  const bases = ['HEAD']
  if (task) {
    const copied = [...(await commitArgs(repo)), 'commit-tree', '-p', 'HEAD', '-m', 'Copy', task]
    bases.push((await git(repo, copied)).trim())
  }
  for (const base of bases) {
    trees.push(await merge(base, stash.commit))
    staged.push(await merge(base, index))
  }
  return [
    ...asTrees(trees),
    ...asTrees(staged).map((tree) => ({ ...tree, onlyStaged: true })),
    ...(untracked ? [{ tree: untracked, onlyNew: true }] : []),
  ]
}
