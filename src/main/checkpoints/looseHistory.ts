import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { canonicalPath } from '../base/paths.ts'
import { looseStates } from './loose.ts'
import { CHECKPOINT_LIFE_MS, ensurePrivateDir, resolveStorageRoot, writePrivateJson } from './storage.ts'

// Loose files are changed by whoever is at work in the project, and nobody can tell afterwards who it was. So what has changed
// is noted each time that somebody begins or ends their work.

export interface Worker {
  /** Of a task's run, or of a reply. */
  readonly id: string
  /** The task's. */
  readonly title?: string
}

/** A time in which the same were at work. */
export interface Stretch {
  readonly endedAt: number
  readonly atWork: readonly Worker[]
  /** Relative to the project. Undefined where there were too many files to look at. */
  readonly changed?: readonly string[]
}

interface History {
  readonly stretches: readonly Stretch[]
  readonly atWork: readonly Worker[]
  readonly states?: Readonly<Record<string, string>> | undefined
}

const NAME = /^history-(.*)\.json$/

function fileOf(projectId: string): string {
  return join(resolveStorageRoot(), `history-${projectId}.json`)
}

function readHistory(projectId: string): History {
  const file = fileOf(projectId)
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as History) : { stretches: [], atWork: [] }
}

/** To be called before somebody begins their work, and after they have ended it. `next` tells who is at work from now on. */
export function noteLooseFiles(
  project: { readonly id: string; readonly path: string },
  next: (before: readonly Worker[]) => readonly Worker[],
): void {
  const before = readHistory(project.id)
  const states = looseStates(canonicalPath(project.path))
  const now = Date.now()
  const changed = before.states && states && changedPaths(before.states, states)
  const stretch: Stretch = { endedAt: now, atWork: before.atWork, ...(changed && { changed }) }
  const isTelling = before.atWork.length > 0 && changed?.length !== 0
  const stretches = before.stretches.filter(({ endedAt }) => endedAt > now - CHECKPOINT_LIFE_MS)
  ensurePrivateDir(resolveStorageRoot())
  writePrivateJson(fileOf(project.id), {
    stretches: isTelling ? [...stretches, stretch] : stretches,
    atWork: next(before.atWork),
    states,
  } satisfies History)
}

function changedPaths(
  before: Readonly<Record<string, string>>,
  now: Readonly<Record<string, string>>,
): readonly string[] {
  return [...new Set([...Object.keys(before), ...Object.keys(now)])].filter((path) => before[path] !== now[path])
}

/** In the order of time. */
export function stretchesOf(projectId: string): readonly Stretch[] {
  return readHistory(projectId).stretches
}

export function forgetHistories(projects: ReadonlySet<string>): void {
  const root = resolveStorageRoot()
  for (const name of existsSync(root) ? readdirSync(root) : []) {
    const id = NAME.exec(name)?.[1]
    if (id !== undefined && !projects.has(id)) rmSync(join(root, name), { force: true })
  }
}
