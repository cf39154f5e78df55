import type { Project } from '../../shared/types.ts'
import { getProject } from '../db/projects.ts'
import { type CheckpointBundle, CheckpointError } from './types.ts'

export interface CreateOptions {
  readonly now?: number
  readonly ttlMs?: number
  /** Larger files that git doesn't track stay out. */
  readonly maxUntrackedBytes?: number
  readonly storageDir?: string
  readonly maxLooseFiles?: number
  readonly maxLooseBytes?: number
}

/** Remembers the files of a project, so that what an agent does to them can be shown and undone. */
export async function createCheckpoints(
  projectOrId: Project | string,
  _options: CreateOptions = {},
): Promise<CheckpointBundle> {
  const project = typeof projectOrId === 'string' ? getProject(projectOrId) : projectOrId
  throw new CheckpointError(`Checkpoints are not available yet; the files of ${project.name} were left as they are.`)
}
