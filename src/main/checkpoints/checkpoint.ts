import type { Project } from '../../shared/types.ts'

export class CheckpointError extends Error {
  override readonly name = 'CheckpointError'
}

/** Where an agent may write, because a checkpoint can undo it there. */
export interface CheckpointCoverage {
  readonly roots: readonly string[]
  readonly repos: readonly string[]
  readonly forbiddenRoots: readonly string[]
  readonly uncoveredPaths: readonly string[]
  readonly looseSnapshot: boolean
}

export interface CheckpointBundle {
  readonly coverage: CheckpointCoverage
}

/** Guarded work that needs a checkpoint is refused as long as none can be taken. */
export async function createCheckpoints(project: Project): Promise<CheckpointBundle> {
  throw new CheckpointError(`Checkpoints are not available yet; the files of ${project.name} were left as they are.`)
}
