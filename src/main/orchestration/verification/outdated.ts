import { join } from 'node:path'
import { present } from '../../../shared/json.ts'
import { namesIn } from '../../base/files.ts'
import { entryAt, isFolder } from '../../base/paths.ts'
import { isCache } from '../../git/worktrees/lent/ignored.ts'
import type { VerifyResult } from '../types.ts'

/** What git ignores and the task has to make anew. */
export interface Build {
  readonly path: string
  /** Where it is looked for, one place after another. */
  readonly places: readonly string[]
  /** When the task has last changed what it is made of. */
  readonly changedAt: number
  /** A copy of the user's. */
  readonly isLent?: boolean
}

/** What of them a check has run with that lacks the task's last change. */
export function outdated(builds: readonly Build[]): Pick<VerifyResult, 'lent' | 'outdated'> {
  const namesOf = (isMeant: (build: Build) => boolean): readonly string[] | undefined => {
    const names = new Set(builds.filter(isMeant).map(({ path }) => path))
    return names.size > 0 ? [...names] : undefined
  }
  const isAbove = ({ places: [own, above = ''] }: Build): boolean => !isFolder(own!) && isFolder(above)
  return present({
    lent: namesOf((build) => (build.isLent ? isOlder(build) : isAbove(build))),
    outdated: namesOf((build) => !build.isLent && isOlder(build)),
  })
}

function isOlder({ places: [own], changedAt }: Build): boolean {
  return entryAt(own!) !== undefined && latestIn(own!) < changedAt
}

/** Checks leave caches beside code, which make it no newer. */
function latestIn(path: string): number {
  const entry = entryAt(path)
  if (!entry?.isDirectory()) return entry?.mtimeMs ?? 0
  const names = namesIn(path).filter((name) => !isCache(name))
  return names.reduce((latest, name) => Math.max(latest, latestIn(join(path, name))), 0)
}

/** When the last of them was changed. */
export function latestOf(folder: string, paths: readonly string[]): number {
  return paths.reduce((latest, path) => Math.max(latest, entryAt(join(folder, path))?.mtimeMs ?? 0), 0)
}
