import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceText } from '../../base/files.ts'
import { endMarkedProcesses } from '../../base/markedProcesses.ts'
import { operationInProgress, unsavedFiles } from '../mainCheckout.ts'
import { forgetMove } from './write.ts'
import { forgetOriginals } from './originals.ts'
import {
  branchRevision,
  GIT_MARK,
  gitWithoutHooks,
  headCommit,
  isMerging,
  readGit,
  resolveGitDir,
  runGit,
} from '../run.ts'
import { commitTree, dropStash, KEEP_FOLDERS, restoreStash, stashEntries, type StashEntry } from './stash.ts'
import { copiedTree } from '../taskBase.ts'
import { removeDeadLocks, takeBackLanding, takeBackRestored } from './traces.ts'

/**
 * What a landing is about to do to the main checkout. Stands in its git folder until the result is recorded, beside the
 * originals of all that the landing touches. Should the core be killed meanwhile, the next start takes everything back to
 * them; once the task's commit is on the branch, it brings back the user's changes beside that instead. Whichever it is, it
 * can be begun again at any point.
 */
interface LandingNote {
  readonly branch: string
  readonly worktree: string
  /** The commit that the checkout was on. */
  readonly head: string
  /** What the landing makes of it. Unknown when git has to merge by itself. */
  readonly tree?: string | undefined
  /** Holds the user's uncommitted changes, if there were any in the way. */
  readonly stash?: StashEntry | undefined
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
  // The note needs them.
  rmSync(noteFile(repo), { force: true })
  forgetOriginals(repo)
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
  const { branch, worktree, head, mark } = note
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
  const landedWhole = commit !== '' && !(existsSync(worktree) && (await unsavedFiles(worktree)).length > 0)
  const stashKept = !(await bringBack(repo, note, commit !== ''))
  return { stashKept, ...(landedWhole ? { commit } : {}) }
}

/** Gives the user back what they had changed. False when that is still in the stash. */
async function bringBack(repo: string, note: LandingNote, isCommitted: boolean): Promise<boolean> {
  const { branch, stash } = note
  const isStashed = stash !== undefined && (await stashEntries(repo)).some(({ commit }) => commit === stash.commit)
  // It is dropped when all is back.
  if (isCommitted && !isStashed) return true
  if (await isInOperationOfTheirs(repo, branch)) return !isStashed
  if (isCommitted) await takeBackRestored(repo, await writtenTrees(repo, note))
  else if (await takeBack(repo, note)) return true
  if (!isStashed) return true
  return restoreStash(repo, stash, await copiedTree(repo, branch)).then(
    () => true,
    () => false,
  )
}

/** Takes back a landing that has committed nothing. False when the user has gone on from what it had staged. */
export async function takeBack(repo: string, note: LandingNote): Promise<boolean> {
  if ((await headCommit(repo)) !== note.head) return false
  if (!(await takeBackLanding(repo, await writtenTrees(repo, note)))) return false
  if (note.stash) await dropStash(repo, note.stash.commit)
  return true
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

/** All that the landing may have been writing when it was killed, and first what the last commit has. */
async function writtenTrees(repo: string, { branch, tree, stash }: LandingNote): Promise<readonly string[]> {
  const landed = tree ?? (await branchRevision(repo, branch))
  const trees = ['HEAD', landed]
  if (!stash) return trees
  const staged = `${stash.commit}^2`
  trees.push(stash.commit, staged)
  for (const base of ['HEAD', await commitTree(repo, 'Copy', `${landed}^{tree}`, 'HEAD')]) {
    for (const own of [stash.commit, staged]) {
      const merge = ['merge-tree', '--write-tree', '--name-only', '--no-messages', base, own]
      const [merged] = (await runGit(repo, [...KEEP_FOLDERS, ...merge])).stdout.split('\n')
      if (merged) trees.push(merged)
    }
  }
  return trees
}
