import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { lstat, readlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { canonicalPath } from '../../base/paths.ts'
import { isRepositoryRoot, readGit, splitNul } from '../../git/run.ts'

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

export type FileState =
  | readonly [path: string, mode: number, kind: 'symlink', target: string]
  | readonly [path: string, mode: number, hashOrKind: string]
  | readonly [path: string, state: 'deleted']

/** So many files are read at the same time. */
const READERS = 8

/** Looks at the given paths, or at all that git doesn't ignore. */
export async function gitState(folder: string, paths?: readonly string[]): Promise<GitSnapshot> {
  const cwd = canonicalPath(folder)
  if (!(await isRepositoryRoot(cwd))) throw new Error('Repository is unavailable')
  const orNull = (text: Promise<string>): Promise<string | null> => text.catch(() => null)
  const [head, branch, index, status, found] = await Promise.all([
    orNull(readGit(cwd, ['rev-parse', '--verify', 'HEAD'])),
    orNull(readGit(cwd, ['symbolic-ref', '-q', 'HEAD'])),
    readGit(cwd, ['ls-files', '--stage', '-z']),
    readGit(cwd, ['status', '--porcelain=v1', '-z', '--untracked-files=all']),
    paths ?? readGit(cwd, ['ls-files', '--cached', '--others', '--exclude-standard', '-z']).then(splitNul),
  ])
  return { cwd, head, branch, index, status, files: await fileStates(cwd, [...new Set(found)].sort()) }
}

async function fileStates(root: string, paths: readonly string[]): Promise<readonly FileState[]> {
  const states: FileState[] = []
  const folders = new Map<string, Promise<boolean>>()
  const queue = paths.entries()
  const read = async (): Promise<void> => {
    for (const [position, path] of queue) states[position] = await fileState(root, path, folders)
  }
  await Promise.all(Array.from({ length: READERS }, read))
  return states
}

/** A link counts by its own text, wherever it leads. What lies behind a link is not the repository's, also for git. */
async function fileState(root: string, path: string, folders: Map<string, Promise<boolean>>): Promise<FileState> {
  if (!(await isOwnFolder(root, dirname(path), folders))) return [path, 'deleted']
  const place = join(root, path)
  try {
    const found = await lstat(place)
    if (found.isSymbolicLink()) return [path, found.mode, 'symlink', await readlink(place)]
    if (found.isDirectory()) return [path, found.mode, 'directory']
    if (found.isFile()) return [path, found.mode, await hashFile(place)]
  } catch (error) {
    if (isMissing(error)) return [path, 'deleted']
    throw error
  }
  throw new Error(`Unsupported file: ${path}`)
}

/** Whether only real folders lead from the root to this one. */
function isOwnFolder(root: string, folder: string, known: Map<string, Promise<boolean>>): Promise<boolean> {
  const look = async (): Promise<boolean> => {
    if (folder === '.') return true
    if (!(await isOwnFolder(root, dirname(folder), known))) return false
    try {
      return (await lstat(join(root, folder))).isDirectory()
    } catch (error) {
      if (isMissing(error)) return false
      throw error
    }
  }
  const answer = known.get(folder) ?? look()
  known.set(folder, answer)
  return answer
}

async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of createReadStream(path) as AsyncIterable<Buffer>) hash.update(piece)
  return hash.digest('hex')
}

function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')
}
