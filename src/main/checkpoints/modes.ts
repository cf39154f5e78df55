import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { look, lookInside } from '../git/checkoutFiles.ts'
import { readGit, splitNul } from '../git/run.ts'
import { writePrivateJson } from './storage.ts'
import type { GitCheckpoint } from './types.ts'

// Git keeps only whether a file can be run. Who may read it is noted beside the checkpoint.

/** What git gives to a file, and so needs no note. */
const USUAL: ReadonlySet<number> = new Set([0o644, 0o755])
/** Files looked at in one go, before other work gets its turn. */
const BATCH = 2000

type Place = Pick<GitCheckpoint, 'id' | 'manifestPath'>

function notes({ id, manifestPath }: Place): string {
  return join(dirname(manifestPath), `modes-${id}.json`)
}

/** Notes the permissions of all files in the tree that have unusual ones. */
export async function keepModes(repo: string, tree: string, place: Place): Promise<void> {
  const paths = splitNul(await readGit(repo, ['ls-tree', '-r', '-z', '--name-only', tree]))
  const modes: [string, number][] = []
  for (const [position, path] of paths.entries()) {
    if (position % BATCH === BATCH - 1) await new Promise(setImmediate)
    const entry = look(repo, path)
    const mode = (entry?.mode ?? 0) & 0o777
    if (entry?.isFile() && !USUAL.has(mode)) modes.push([path, mode])
  }
  writePrivateJson(notes(place), modes)
}

/** Private files that are not as private any more, or the other way round. */
export function changedModes(checkpoint: GitCheckpoint): readonly string[] {
  return [...(keptModes(checkpoint) ?? [])].flatMap(([path, mode]) => {
    const entry = lookInside(checkpoint.repoPath, path)
    return entry?.isFile() && (entry.mode & 0o777) !== mode ? [path] : []
  })
}

/** Undefined for a checkpoint of a version that kept none. */
export function keptModes(checkpoint: Place): ReadonlyMap<string, number> | undefined {
  const file = notes(checkpoint)
  if (!existsSync(file)) return undefined
  return new Map(JSON.parse(readFileSync(file, 'utf8')) as readonly [string, number][])
}
