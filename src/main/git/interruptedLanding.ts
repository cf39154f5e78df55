import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { unmergedFiles } from './conflicts.ts'
import { withIndexCopy } from './indexCopy.ts'
import { resetMerge, unsavedFiles } from './mainCheckout.ts'
import { git, headCommit, readGit, resolveGitDir, runGit } from './run.ts'
import { findStash, restoreStash } from './stash.ts'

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
}

const noteFile = (repo: string): string => join(resolveGitDir(repo), 'kivo-landing')

export function noteLanding(repo: string, note: LandingNote): void {
  writeFileSync(noteFile(repo), JSON.stringify(note))
}

export function forgetLanding(repo: string): void {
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
  const { branch, worktree, head, stash } = note
  const landed = ['log', '-1', '--format=%h', '--fixed-strings', `--grep=(${branch})`, `${head}..HEAD`]
  const commit = (await readGit(repo, landed)).trim()
  const entry = stash === null ? undefined : await findStash(repo, stash)
  // Without its stash the checkout was never touched, or is whole again.
  const touched = stash === null || entry !== undefined
  if (touched && (await headCommit(repo)) === head && (await holdsOnlyTheTask(repo, branch))) {
    await resetMerge(repo)
  }
  const stashKept =
    entry !== undefined &&
    !(await restoreStash(repo, entry).then(
      () => true,
      () => false,
    ))
  const landedWhole = commit !== '' && !(existsSync(worktree) && (await unsavedFiles(worktree)).length > 0)
  return { stashKept, ...(landedWhole ? { commit } : {}) }
}

/** What the user has staged, merged or resolved since is not ours to take back. */
async function holdsOnlyTheTask(repo: string, branch: string): Promise<boolean> {
  const { stdout } = await runGit(repo, ['merge-tree', '--write-tree', '--name-only', '--no-messages', 'HEAD', branch])
  const [merged] = stdout.split('\n')
  if ((await unmergedFiles(repo)).length === 0) return (await git(repo, ['write-tree'])).trim() === merged
  // An index with conflicts makes no tree. Git's own merge has written its files as they stand, with their markers.
  return withIndexCopy(repo, async (env) => {
    await git(repo, ['add', '-u'], { env })
    return (await git(repo, ['write-tree'], { env })).trim() === merged
  })
}
