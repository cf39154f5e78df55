import { WORKSPACE_TARGET } from '../../shared/settings.ts'
import type { ChangeRecord, ChatMessage } from '../../shared/types.ts'

/** A refusal, told to the user as it stands. */
export class CheckpointError extends Error {
  override readonly name = 'CheckpointError'
}

/** Where an agent may write, because a checkpoint can undo it there. */
export interface CheckpointCoverage {
  readonly roots: readonly string[]
  readonly repos: readonly string[]
  readonly forbiddenRoots: readonly string[]
  /** What the agent may not touch at all. */
  readonly uncoveredPaths: readonly string[]
  /** Whether files of the project outside every repository can be brought back. */
  readonly looseSnapshot: boolean
}

/** What must not have moved between a checkpoint and its Undo. */
export interface GitState {
  /** Null before the first commit. */
  readonly head: string | null
  /** Null on no branch. */
  readonly headRef: string | null
  /** Stands for all refs but those of our own. */
  readonly refsDigest: string
}

interface TurnCheckpointBase {
  readonly id: string
  readonly manifestPath: string
  /** Absolute, sorted. */
  readonly uncoveredPaths: readonly string[]
  readonly createdAt: number
  /** 0 once it has been pruned. */
  readonly expiresAt: number
  /** When it was found out what has changed since. Null when that has failed, and Undo has to look again. */
  readonly comparedAt?: number | null
}

/** The files of one repository, kept as a commit under a ref of our own. */
export interface GitCheckpoint extends TurnCheckpointBase, GitState {
  readonly kind: 'git'
  readonly bundleId: string
  readonly projectId: string
  /** Relative to the project; "." is the project folder itself. */
  readonly repo: string
  readonly repoPath: string
  readonly ref: string
  readonly commit: string
  readonly tree: string
  /** Relative to the repository, as are the submodules. */
  readonly nestedRepos: readonly string[]
  readonly submodules: readonly string[]
}

export type LooseLimit = 'files' | 'unreadable'

/** The files of a project folder that is no repository, kept as copies. */
export interface LooseCheckpoint extends TurnCheckpointBase {
  readonly kind: 'loose'
  readonly bundleId?: string
  readonly projectId?: string
  readonly repo: typeof WORKSPACE_TARGET
  readonly rootPath: string
  readonly storageDir: string
  /** An incomplete one holds no file and brings nothing back. */
  readonly complete: boolean
  readonly limitExceeded: LooseLimit | null
  readonly fileCount: number
  readonly totalBytes: number
  readonly excludedRoots: readonly string[]
  readonly skippedSymlinks: readonly string[]
}

export type TurnCheckpoint = GitCheckpoint | LooseCheckpoint

/** Git's state at the checkpoint, and what it is now. */
export interface HistoryChange {
  readonly repo: string
  readonly repoPath: string
  readonly expectedHead: string | null
  readonly currentHead: string | null
  readonly expectedHeadRef: string | null
  readonly currentHeadRef: string | null
  readonly expectedRefsDigest: string
  readonly currentRefsDigest: string
}

/** The state of a whole project before a turn. */
export interface CheckpointBundle {
  readonly id: string
  readonly projectId: string
  readonly projectPath: string
  readonly manifestPath: string
  readonly createdAt: number
  readonly expiresAt: number
  readonly coverage: CheckpointCoverage
  readonly repos: readonly GitCheckpoint[]
  /** Null when the project folder is a repository itself. */
  readonly loose: LooseCheckpoint | null
  /** What Undo can work from; empty when nothing of the project is covered. */
  readonly checkpoints: readonly TurnCheckpoint[]
  readonly changes: readonly ChangeRecord[]
  readonly historyChanges: readonly HistoryChange[]
  readonly warnings: readonly string[]
}

export interface CheckpointDiff {
  readonly changes: readonly ChangeRecord[]
  /** There are more than a message shows. */
  readonly changesTruncated: boolean
  readonly historyChanges: readonly HistoryChange[]
  readonly warnings: readonly string[]
  readonly checkpoints: readonly TurnCheckpoint[]
}

export type RestoreRefusal =
  | 'not_found'
  | 'running'
  | 'already_undone'
  | 'no_changes'
  | 'later_turn'
  | 'expired'
  | 'invalid_state'
  | 'busy'
  | 'history_changed'
  | 'partial_failure'

export interface RestoreFailure extends ChangeRecord {
  readonly reason: string
}

export type RestoreResult =
  | { readonly ok: true; readonly message: ChatMessage; readonly restored: readonly ChangeRecord[] }
  | {
      readonly ok: false
      readonly reason: RestoreRefusal
      /** Some files have been restored. */
      readonly partial: boolean
      /** For the user. */
      readonly error: string
      readonly restored: readonly ChangeRecord[]
      readonly failed: readonly RestoreFailure[]
      readonly historyChanges?: readonly HistoryChange[]
    }

export interface PruneResult {
  readonly prunedRefs: number
  readonly prunedLooseSnapshots: number
  /** Messages that can't be undone any more. */
  readonly invalidatedMessages: readonly string[]
  readonly errors: readonly string[]
}

const TEXTS = {
  git: ['repo', 'repoPath', 'ref', 'commit', 'tree', 'refsDigest'],
  loose: ['rootPath', 'storageDir', 'manifestPath'],
} as const

/** Whether a value from the store is a checkpoint that can be worked from. */
export function isTurnCheckpoint(value: unknown): value is TurnCheckpoint {
  if (typeof value !== 'object' || value === null) return false
  const record = value as Readonly<Record<string, unknown>>
  const { kind, repo } = record
  if (kind !== 'git' && !(kind === 'loose' && repo === WORKSPACE_TARGET)) return false
  return TEXTS[kind].every((field) => typeof record[field] === 'string')
}
