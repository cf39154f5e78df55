import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { endMarkedProcesses } from '../../base/markedProcesses.ts'
import { operationInProgress, unsavedFiles } from '../mainCheckout.ts'
import { GIT_MARK, gitWithoutHooks, headCommit, isMerging, readGit, resolveGitDir } from '../run.ts'
import { dropStash, stashEntries } from '../stash.ts'
import type { LandingNote } from './note.ts'
import { removeDeadLocks, undoWritten } from './traces.ts'
import { forgetMove } from './write.ts'

/** From SIGTERM, at which git removes its locks, to SIGKILL. */
const GIT_GRACE_MS = 2000

export interface SettledLanding {
  /** Where all of the task's work has landed already. */
  readonly commit?: string
  /** The user's changes have collided with the landing's and are in the stash as well. */
  readonly stashKept: boolean
}

/** Ends what was landing when the core was killed. It can be begun again at any point. */
export async function settleLanding(repo: string, note: LandingNote): Promise<SettledLanding> {
  const { branch, worktree, head, mark } = note
  // One that had only just started stands in no list yet, and would go on beside us.
  if (mark !== undefined && mark !== GIT_MARK) await endMarkedProcesses(mark, GIT_GRACE_MS)
  forgetMove(repo, mark)
  await removeDeadLocks(repo)
  const landed = ['log', '-1', '--format=%h', '--fixed-strings', `--grep=(${branch})`, `${head}..HEAD`, '--']
  const commit = (await readGit(repo, landed)).trim()
  if (commit === '') await undoLanding(repo, note)
  // The branch is moved before it is forgotten that this was a merge.
  else if (isMerging(repo) && (await isMergeOf(repo, branch))) await gitWithoutHooks(repo, ['merge', '--quit'])
  const landedWhole = commit !== '' && !(existsSync(worktree) && (await unsavedFiles(worktree)).length > 0)
  const stashKept = (await stashEntries(repo)).some((entry) => entry.commit === note.stash)
  return { stashKept, ...(landedWhole ? { commit } : {}) }
}

/** Undoes a landing that has committed nothing, unless the user has gone on from there. */
export async function undoLanding(repo: string, { branch, head, trees, stash }: LandingNote): Promise<void> {
  if (trees === undefined || (await headCommit(repo)) !== head) return
  if (operationInProgress(repo) !== undefined && !(isMerging(repo) && (await isMergeOf(repo, branch)))) return
  if ((await undoWritten(repo, ['HEAD', ...trees])) && stash !== undefined) await dropStash(repo, stash)
}

async function isMergeOf(repo: string, branch: string): Promise<boolean> {
  const merged = readFileSync(join(resolveGitDir(repo), 'MERGE_HEAD'), 'utf8').trim()
  // Killed before it had written the name: git itself can't go on with such a merge.
  return merged === '' || merged === (await readGit(repo, ['rev-parse', `refs/heads/${branch}`])).trim()
}
