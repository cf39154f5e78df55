import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { canonicalPath } from '../base/paths.ts'
import { userDataDir } from '../base/userData.ts'

// Where checkpoints are kept, and how they are named. Agents are kept out of this folder.

export const DAY_MS = 86_400_000
export const CHECKPOINT_LIFE_MS = 30 * DAY_MS
export const CHECKPOINT_REF_PREFIX = 'refs/kivo/chat/'

/** What a project holds of ours: the worktrees of its tasks, and what Undo has taken away. */
export const OWN_FOLDER = '.kivo'

const COUNTER_LIMIT = 36 ** 4

export function resolveStorageRoot(override?: string): string {
  return resolve(override ?? join(userDataDir(), 'checkpoints'))
}

/** Makes the folder, or makes it private. Gives its real path. */
export function ensurePrivateDir(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  chmodSync(folder, 0o700)
  return canonicalPath(folder)
}

/** The file is the old or the new one, never half. */
export function writePrivateJson(file: string, value: unknown): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  const temporary = join(dirname(file), `.tmp-${randomBytes(6).toString('hex')}`)
  try {
    writeFileSync(temporary, JSON.stringify(value, null, 2), { mode: 0o600, flag: 'wx' })
    renameSync(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

let counter = 0

/** Sorts by its time as text, and can name a file or a ref. */
export function nextCheckpointId(now: number): string {
  counter = (counter + 1) % COUNTER_LIMIT
  const time = Math.max(0, Math.trunc(now)).toString(36).padStart(9, '0')
  return `${time}-${counter.toString(36).padStart(4, '0')}-${randomBytes(6).toString('hex')}`
}

export function createdAtFromCheckpointId(id: string): number | null {
  const [time = ''] = id.split('-')
  const createdAt = /^[0-9a-z]+$/.test(time) ? parseInt(time, 36) : 0
  return Number.isSafeInteger(createdAt) && createdAt > 0 ? createdAt : null
}

const NAMED_PATHS = 3

/** The first of them, for a sentence. */
export function listed(paths: readonly string[]): string {
  const more = paths.length > NAMED_PATHS ? `, +${paths.length - NAMED_PATHS} more` : ''
  return paths.slice(0, NAMED_PATHS).join(', ') + more
}

/** Each text once, in the order of its characters' codes and so the same everywhere. */
export function dedupeStrings(texts: Iterable<string>): readonly string[] {
  return [...new Set(texts)].sort()
}
