import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceText } from '../../base/files.ts'
import { OWN_FILES } from '../ownFiles.ts'
import { GIT_MARK, resolveGitDir } from '../run.ts'
import { forgetOriginals } from './originals.ts'

/** What a landing is doing to the main checkout. Stands in its git folder until the result is recorded. */
export interface LandingNote {
  readonly branch: string
  readonly worktree: string
  /** The commit that the checkout was on. */
  readonly head: string
  /** What files and index are taken from and to. Absent while nothing is written yet. */
  readonly trees?: readonly string[]
  /** A copy of the user's changes that git's list got because they collide with the landing's. */
  readonly stash?: string | undefined
  /** Files of the user's that git can't join with the landing's, and whose place these take. */
  readonly unjoined?: readonly string[] | undefined
  /** What the git commands of that core carry. */
  readonly mark?: string
}

const noteFile = (repo: string): string => join(resolveGitDir(repo), OWN_FILES.landing)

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
