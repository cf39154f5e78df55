import { type CheckpointBundle, type CheckpointDiff, CheckpointError } from './types.ts'

export interface DiffOptions {
  readonly maxUntrackedBytes?: number
  /** The chat message that keeps the changes. */
  readonly messageId?: string
}

/** What has changed in the project's files since the checkpoint. */
export async function diffSinceCheckpoint(
  bundle: CheckpointBundle,
  _options: DiffOptions = {},
): Promise<CheckpointDiff> {
  throw new CheckpointError(`Checkpoints are not available yet; ${bundle.projectPath} was not compared.`)
}
