import { readFileSync, readlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setImmediate as nextLoop } from 'node:timers/promises'
import { fileSha256, sha256 } from '../../base/digest.ts'
import { canonicalPath, entryAt } from '../../base/paths.ts'
import { isRepositoryRoot, NOT_IN_SUBMODULES, readGit, splitNul } from '../../git/run.ts'

/** A checkout at one moment. Its texts are git's own. */
export interface GitSnapshot {
  readonly cwd: string
  /** Null before the first commit. */
  readonly head: string | null
  /** Null when no branch is checked out. */
  readonly branch: string | null
  readonly index: string
  readonly status: string
  readonly files: readonly FileState[]
}

type FileState =
  | readonly [path: string, mode: number, kind: 'symlink', target: string]
  | readonly [path: string, mode: number, hashOrKind: string]
  | readonly [path: string, state: 'deleted']

const MAX_AT_ONCE = 1_048_576
const SLICE_MS = 8

/** Looks at the given paths, or at all that git doesn't ignore. */
export async function gitState(folder: string, paths?: readonly string[]): Promise<GitSnapshot> {
  const cwd = canonicalPath(folder)
  if (!(await isRepositoryRoot(cwd))) throw new Error('Repository is unavailable')
  const orNull = (text: Promise<string>): Promise<string | null> => text.catch(() => null)
  const [head, branch, index, status, found] = await Promise.all([
    orNull(readGit(cwd, ['rev-parse', '--verify', 'HEAD'])),
    orNull(readGit(cwd, ['symbolic-ref', '-q', 'HEAD'])),
    readGit(cwd, ['ls-files', '--stage', '-z']),
    readGit(cwd, ['status', '--porcelain=v1', '-z', '--untracked-files=all', NOT_IN_SUBMODULES]),
    paths ?? readGit(cwd, ['ls-files', '--cached', '--others', '--exclude-standard', '-z']).then(splitNul),
  ])
  return { cwd, head, branch, index, status, files: await fileStates(cwd, [...new Set(found)].sort()) }
}

/** Small files are read at once, which takes a tenth of the time, and so many of them in a row that nobody notices. */
async function fileStates(root: string, paths: readonly string[]): Promise<readonly FileState[]> {
  const states: FileState[] = []
  const folders = new Map<string, boolean>()
  let pause = performance.now() + SLICE_MS
  for (const path of paths) {
    states.push(await fileState(root, path, folders))
    if (performance.now() < pause) continue
    await nextLoop()
    pause = performance.now() + SLICE_MS
  }
  return states
}

/** A link counts by its own text, wherever it leads. What lies behind a link is not the repository's, also for git. */
function fileState(root: string, path: string, folders: Map<string, boolean>): FileState | Promise<FileState> {
  if (!isOwnFolder(root, dirname(path), folders)) return [path, 'deleted']
  const place = join(root, path)
  const found = entryAt(place)
  if (!found) return [path, 'deleted']
  const { mode } = found
  if (found.isSymbolicLink()) return [path, mode, 'symlink', readlinkSync(place)]
  if (found.isDirectory()) return [path, mode, 'directory']
  if (!found.isFile()) throw new Error(`Unsupported file: ${path}`)
  if (found.size > MAX_AT_ONCE) return fileSha256(place).then((hash) => [path, mode, hash])
  return [path, mode, sha256(readFileSync(place))]
}

/** Whether only real folders lead from the root to this one. */
function isOwnFolder(root: string, folder: string, known: Map<string, boolean>): boolean {
  if (folder === '.') return true
  const answer =
    known.get(folder) ??
    (isOwnFolder(root, dirname(folder), known) && (entryAt(join(root, folder))?.isDirectory() ?? false))
  known.set(folder, answer)
  return answer
}
