import type { ReviewRange } from '../git/review.ts'

// The captured change that a reviewer judges. Types only: a tool server imports this file too.

/** One changed file of a commit range, exactly as git names it. */
export interface ReviewFile {
  /** "f0", "f1", … in git's order. */
  readonly id: string
  /** Git's letter; for renames and copies with the similarity score. */
  readonly status: string
  readonly changeKind: 'added' | 'modified' | 'deleted' | 'renamed' | 'copied' | 'typechanged' | 'submodule' | 'other'
  readonly oldPath: string
  readonly path: string
  readonly oldMode: string
  readonly mode: string
  readonly oldObject: string
  readonly object: string
  readonly binary: boolean
  /** Absent for binary files. */
  readonly insertions?: number
  readonly deletions?: number
}

/** The immutable commits that a reviewer judges. */
export interface ReviewContext {
  readonly id: string
  /** The task's worktree. */
  readonly cwd: string
  /** The main checkout. */
  readonly repo: string
  readonly cumulative: ReviewRange
  readonly files: readonly ReviewFile[]
  /** What the previous review asked for. */
  readonly outstandingFindings: readonly string[]
  readonly previousReviewedHead?: string
  readonly previousReviewedBase?: string
  /** The commits since the previous review; only when the branch has merely grown. */
  readonly fix?: ReviewRange
  readonly fixFiles?: readonly ReviewFile[]
}

export type ReviewRangeName = 'cumulative' | 'fix'

/** A patch that is short enough for a prompt, or its length. */
export type InlinePatch =
  { readonly inline: true; readonly patch: string } | { readonly inline: false; readonly totalChars: number }
