import { dirname } from 'node:path'
import { inside } from '../base/paths.ts'
import { realPath } from '../base/realPath.ts'
import { groupBy } from '../base/grouped.ts'
import { dedupeStrings } from './storage.ts'
import { type CheckpointBundle, CheckpointError, type LooseLimit } from './types.ts'

// What no checkpoint holds, and so no agent may touch.

/** The guard takes no longer list. */
const MAX_GUARD_UNCOVERED_PATHS = 2000
const MAX_PASSES = 8

/** Whether a path, or a folder that holds it, is in the set. */
export function isBelowAny(path: string, places: ReadonlySet<string>): boolean {
  if (places.size === 0) return false
  for (let place = path; ; place = dirname(place)) {
    if (places.has(place)) return true
    if (dirname(place) === place) return false
  }
}

const TOO_MUCH: Readonly<Record<LooseLimit, string>> = {
  files: 'has more than 2,000 files',
  unreadable: 'has something in it that can’t be read',
}

/** Why an agent may write nowhere in the project, and what the user can do about it. */
export function whyNothingIsCovered({ projectPath, loose }: CheckpointBundle): string {
  const limit = loose?.limitExceeded
  if (!limit) return 'No writable checkpoint coverage is available for this Agent turn.'
  return `Agent mode could not be undone here: ${projectPath} is no git repository and ${TOO_MUCH[limit]}. Make it a repository with "git init", and Agent mode works.`
}

interface LinkSurroundings {
  readonly projectRoot: string
  readonly coveredRepos: readonly string[]
  readonly looseFilesCovered: boolean
  readonly uncoveredPaths: readonly string[]
}

/**
 * Whether the guard must be told of a symbolic link. It protects what a link leads to: a link to covered files would lock
 * the agent out of them, and one that leads nowhere is no place.
 */
export function shouldIncludeSymlinkInGuardUncovered(link: string, around: LinkSurroundings): boolean {
  const target = realPath(link)
  if (target === undefined || inside(target, around.projectRoot)) return false
  if (!inside(around.projectRoot, target)) return true
  const isUncovered = around.uncoveredPaths.some((path) => inside(path, target))
  const overlapping = around.coveredRepos.some((repo) => inside(repo, target) || inside(target, repo))
  if (overlapping) return isUncovered && !around.coveredRepos.some((repo) => inside(target, repo))
  return isUncovered || !around.looseFilesCovered
}

/**
 * Shortens the list to what the guard takes: folders that hold many of the paths stand for them. The protected roots and
 * what holds them never do.
 */
export function boundUncoveredPaths(paths: Iterable<string>, protectedRoots: readonly string[]): readonly string[] {
  let kept = withoutNested(dedupeStrings(paths))
  for (let pass = 0; pass < MAX_PASSES && kept.length > MAX_GUARD_UNCOVERED_PATHS; pass += 1) {
    const children = groupBy(kept, (path) => dirname(path))
    const candidates = [...children]
      .filter(([parent, { length }]) => length > 1 && !protectedRoots.some((root) => inside(parent, root)))
      .sort(([, a], [, b]) => b.length - a.length)
    if (candidates.length === 0) break
    const collapsed = new Set<string>()
    let count = kept.length
    for (const [parent, { length }] of candidates) {
      if (count <= MAX_GUARD_UNCOVERED_PATHS) break
      collapsed.add(parent)
      count -= length - 1
    }
    kept = withoutNested(dedupeStrings(kept.map((path) => (collapsed.has(dirname(path)) ? dirname(path) : path))))
  }
  if (kept.length > MAX_GUARD_UNCOVERED_PATHS) {
    throw new CheckpointError(
      `Too many uncovered paths (${kept.length} > ${MAX_GUARD_UNCOVERED_PATHS}) to pass safely to the agent guard.`,
    )
  }
  return kept
}

function withoutNested(paths: readonly string[]): readonly string[] {
  const all = new Set(paths)
  return paths.filter((path) => dirname(path) === path || !isBelowAny(dirname(path), all))
}
