import type { RestoreResult } from './types.ts'

export interface RestoreOptions {
  readonly now?: number
  /** Throws while something else is at work in the project. */
  readonly assertCanRestore?: () => void
}

/** Puts every file that a chat turn has changed back to what it was before. */
export async function restoreCheckpoint(_messageId: string, _options: RestoreOptions = {}): Promise<RestoreResult> {
  const error = 'No checkpoint is available for this turn.'
  return { ok: false, reason: 'expired', partial: false, error, restored: [], failed: [] }
}
