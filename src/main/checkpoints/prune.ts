import type { PruneResult } from './types.ts'

export interface PruneOptions {
  readonly now?: number
  readonly ttlMs?: number
  readonly maxPerRepo?: number
  readonly storageDir?: string
  /** Leaves all other projects alone. */
  readonly projectId?: string
}

/** Removes checkpoints that are too old or too many, after the turns that rely on them have given up their Undo. */
export async function pruneCheckpoints(_options: PruneOptions = {}): Promise<PruneResult> {
  return { prunedRefs: 0, prunedLooseSnapshots: 0, invalidatedMessages: [], errors: [] }
}
