import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sha256 } from '../base/digest.ts'
import { READ_ONLY_ENV, readGit, resolveGitDir, runGit } from '../git/run.ts'
import { CheckpointError, type GitCheckpoint, type GitState, type HistoryChange } from './types.ts'

/** Refs that come and go while the application works: checkpoints, and the branches of tasks. */
const OWN_REFS = ['refs/kivo/', 'refs/heads/kivo/']

/**
 * What git leaves in its folder while an operation is unfinished. Not REBASE_HEAD: it stays there after a rebase that has
 * stopped once, also when that has long been finished.
 */
const MID_OPERATION_SENTINELS = [
  'MERGE_HEAD',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
  'BISECT_LOG',
  'rebase-merge',
  'rebase-apply',
]

export async function resolveGitState(repo: string): Promise<GitState> {
  const format = '--format=%(refname)%00%(objectname)%00%(symref)%00%(HEAD)'
  const refs = (await readGit(repo, ['for-each-ref', format])).split('\n').filter(Boolean)
  const counted = refs.filter((line) => !OWN_REFS.some((own) => line.startsWith(own)))
  const refsDigest = sha256(counted.map((line) => line.slice(0, line.lastIndexOf('\0'))).join('\n'))
  const [headRef, head] = refs.find((line) => line.endsWith('\0*'))?.split('\0') ?? []
  if (headRef !== undefined && head !== undefined) return { head, headRef, refsDigest }
  // On no branch, or on one without commits.
  const ask = async (...args: readonly string[]): Promise<string | null> => {
    const { ok, stdout } = await runGit(repo, args, { env: READ_ONLY_ENV })
    return (ok && stdout.trim()) || null
  }
  const [commit, unborn] = await Promise.all([
    ask('rev-parse', '--verify', '--quiet', 'HEAD^{commit}'),
    ask('symbolic-ref', '--quiet', 'HEAD'),
  ])
  return { head: commit, headRef: unborn, refsDigest }
}

/** Undefined when nobody has moved HEAD or any ref since the checkpoint. */
export function historyChange(checkpoint: GitCheckpoint, now: GitState): HistoryChange | undefined {
  const { repo, repoPath, head, headRef, refsDigest } = checkpoint
  if (head === now.head && headRef === now.headRef && refsDigest === now.refsDigest) return undefined
  return {
    repo,
    repoPath,
    expectedHead: head,
    currentHead: now.head,
    expectedHeadRef: headRef,
    currentHeadRef: now.headRef,
    expectedRefsDigest: refsDigest,
    currentRefsDigest: now.refsDigest,
  }
}

/**
 * Refuses a repository in which the user has a merge, a rebase or the like still open. Conflicts alone are no reason: a landing
 * leaves some where it has met the user's own changes, and the assistant is to resolve them.
 */
export async function assertRepoNotConflicted(repo: string, label: string): Promise<void> {
  const gitDir = resolveGitDir(repo)
  const sentinel = MID_OPERATION_SENTINELS.find((name) => existsSync(join(gitDir, name)))
  if (sentinel === undefined) return
  const reason = `unfinished git operation (${sentinel}) in progress`
  throw new CheckpointError(`Cannot checkpoint repository "${label}": ${reason}.`)
}
