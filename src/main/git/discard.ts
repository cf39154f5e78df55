import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { RepoActionResult, RepoFile } from '../../shared/types.ts'
import { brokenParent, deleteFile, isSameFile, look } from './checkoutFiles.ts'
import { isNested, repoStatus } from './repos.ts'
import { git, PATHS_FROM_INPUT, readGit, splitNul } from './run.ts'
import { sparseArgs } from './sparse.ts'

/** Reverts exactly these changed paths to the last commit. Refuses before anything is changed. */
export async function discardChanges(
  folder: string,
  paths: readonly string[],
  nested: readonly string[],
): Promise<RepoActionResult> {
  const status = await repoStatus(folder, '.', nested)
  if (status.error !== undefined) return refuse(status.error)
  // A path has two entries when its file was taken out of the index and stayed on disk.
  const entries = new Map<string, readonly RepoFile[]>()
  for (const file of status.files) entries.set(file.path, [...(entries.get(file.path) ?? []), file])
  const requested = new Set(paths)
  const renames = new Map<string, string>()
  for (const path of requested) {
    const found = entries.get(path)
    if (!found || isNested(path, nested)) return refuse(`No changes to discard in ${path}.`)
    if (path.endsWith('/')) return refuse(`Cannot discard the nested repository ${path}.`)
    for (const { origPath } of found) {
      if (origPath === undefined) continue
      if (origPath.startsWith('.kivo/') || isNested(origPath, nested)) {
        return refuse(`Cannot discard ${path}: it was renamed from the protected path ${origPath}.`)
      }
      renames.set(origPath, path)
    }
  }
  const committed = status.hasCommits
    ? new Set(splitNul(await readGit(folder, ['ls-tree', '-r', '-z', '--name-only', 'HEAD'])))
    : new Set<string>()
  const restored = [...new Set([...requested, ...renames.keys()])].filter((path) => committed.has(path))
  const deleted = [...requested].filter((path) => !committed.has(path))
  const blocked = restored.find((path) => isObstructed(folder, path, requested, renames.get(path)))
  if (blocked !== undefined) return refuse(`Cannot restore ${blocked}: other files are in the way.`)

  const isTracked = (path: string): boolean => entries.get(path)?.some((file) => !file.untracked) ?? false
  await onPaths(folder, ['rm', ...sparseArgs(folder), '--cached', '-q', '-f'], deleted.filter(isTracked))
  for (const path of deleted) deleteFile(folder, path)
  await onPaths(folder, ['restore', '--source=HEAD', '--staged', '--worktree'], restored)
  return { ok: true, message: `Discarded changes in ${requested.size} file(s).` }
}

function refuse(message: string): RepoActionResult {
  return { ok: false, message }
}

async function onPaths(folder: string, command: readonly string[], paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return
  await git(folder, ['--literal-pathspecs', ...command, ...PATHS_FROM_INPUT], { input: paths.join('\0') })
}

/** Whether restoring the path would destroy something that was not asked to be discarded. */
function isObstructed(
  root: string,
  path: string,
  requested: ReadonlySet<string>,
  renamedTo: string | undefined,
): boolean {
  const parent = brokenParent(root, path)
  if (parent) return parent.exists && !requested.has(parent.path)
  const entry = look(root, path)
  if (!entry) return false
  if (entry.isDirectory()) return holdsFiles(join(root, path))
  if (requested.has(path)) return false
  // On a disk that ignores letter case a rename may have changed nothing but that: both names are one file.
  return renamedTo === undefined || !isSameFile(root, path, renamedTo)
}

function holdsFiles(folder: string): boolean {
  return readdirSync(folder, { withFileTypes: true }).some(
    (entry) => !entry.isDirectory() || holdsFiles(join(folder, entry.name)),
  )
}
