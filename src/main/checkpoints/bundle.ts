import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { CheckpointBundle, TurnCheckpoint } from './types.ts'

/** Where the bundle lies that a checkpoint belongs to. */
export function bundleFolder(checkpoint: TurnCheckpoint): string {
  if (checkpoint.kind === 'git') return dirname(checkpoint.manifestPath)
  return join(dirname(checkpoint.storageDir), `turn-${checkpoint.bundleId}`)
}

/** The folder whose files a checkpoint remembers. */
export function rootOf(checkpoint: TurnCheckpoint): string {
  return checkpoint.kind === 'git' ? checkpoint.repoPath : checkpoint.rootPath
}

export function readBundle(checkpoint: TurnCheckpoint): CheckpointBundle {
  return JSON.parse(readFileSync(join(bundleFolder(checkpoint), 'manifest.json'), 'utf8')) as CheckpointBundle
}
