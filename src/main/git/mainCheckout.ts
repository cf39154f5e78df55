import { existsSync, readdirSync, statfsSync } from 'node:fs'
import { join } from 'node:path'
import { entryAt, targetAt } from '../base/paths.ts'
import { unchangedFiles } from './asCommitted.ts'
import { lookInside, otherSpelling, placeOf } from './checkoutFiles.ts'
import { UNMERGED } from './conflicts.ts'
import { dataLinksAmong } from './dataLinks.ts'
import { lookForChanges, withIndexCopy } from './indexCopy.ts'
import type { RawChange } from './rawChanges.ts'
import { git, gitWithoutHooks, NOT_IN_SUBMODULES, READ_ONLY_ENV, readGit, resolveGitDir, splitNul } from './run.ts'
import { linkedRepositories, linksIn, unsavedSubmodules } from './submodules.ts'

// The user's own checkout, into which tasks land. Nothing of theirs may get lost on the way.

const OPERATIONS = [
  ['MERGE_HEAD', 'merge'],
  ['rebase-merge', 'rebase'],
  // Both go on with patches there, and each refuses to abort the other.
  ['rebase-apply/applying', '`git am`'],
  ['rebase-apply', 'rebase'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
  ['sequencer', 'cherry-pick or revert'],
] as const

/** What the user has begun in the checkout and not finished; a landing would end it or become part of it. */
export function operationInProgress(repo: string): string | undefined {
  const gitDir = resolveGitDir(repo)
  return OPERATIONS.find(([mark]) => existsSync(join(gitDir, mark)))?.[1]
}

/** Uncommitted paths as git words them; only for showing. Without untracked ones when the user doesn't want to see them. */
export async function dirtyFiles(repo: string, ...options: readonly string[]): Promise<readonly string[]> {
  return (await uncommitted(repo, options)).flatMap((change) => (isOurs(change) ? [] : change.path))
}

const isOurs = ({ path }: Uncommitted): boolean => path.startsWith('.kivo/')

/** Changed, and nothing of it staged. */
const EDITED = ' M'

interface Uncommitted {
  /** Git's two letters for what is staged, and for what is not. */
  readonly state: string
  readonly path: string
  /** Of a file that was renamed, both names. */
  readonly names: readonly string[]
}

async function uncommitted(repo: string, options: readonly string[] = []): Promise<readonly Uncommitted[]> {
  const status = ['status', '--porcelain', '-z', NOT_IN_SUBMODULES, ...options]
  // "XY <path>", and then its old name if it has one.
  const pieces = splitNul(await lookForChanges(repo, status)).values()
  const changes = Array.from(pieces, (piece): Uncommitted => {
    const [state, name] = [piece.slice(0, 2), piece.slice(3)]
    const old = /[RC]/.test(state) ? pieces.next().value : undefined
    return old === undefined
      ? { state, path: name, names: [name] }
      : { state, path: `${old} -> ${name}`, names: [old, name] }
  })
  const unchanged = await unchangedFiles(
    repo,
    changes.flatMap(({ path, state }) => (state === EDITED ? path : [])),
  )
  return changes.filter(({ path }) => !unchanged.has(path))
}

/** What the user has in the main checkout and has not committed. */
export interface OwnChanges {
  /** What is in the way of a landing, as git words it. */
  readonly dirty: readonly string[]
  /** Tracked files in which they have changed or staged something. */
  readonly changed: readonly string[]
  /** Those of them with open conflicts. */
  readonly unmerged: readonly string[]
  /** Those of them that are new, and of which they have told git with "git add -N". */
  readonly announced: readonly string[]
}

export async function ownChanges(repo: string): Promise<OwnChanges> {
  const changes = await uncommitted(repo)
  const namesOf = (isWanted: (state: string) => boolean): readonly string[] =>
    changes.flatMap(({ state, names }) => (isWanted(state) ? names : []))
  return {
    dirty: await inTheWay(repo, changes),
    changed: namesOf((state) => state !== '??'),
    unmerged: namesOf((state) => UNMERGED.test(state)),
    announced: namesOf((state) => state === ' A'),
  }
}

/**
 * Uncommitted paths that are in the way of a landing. Repositories inside this one are not: a landing passes them by, and
 * no stash would take them or the changes in them. Nor are submodules of which another commit is checked out than the one
 * that a pull or a landing has brought.
 */
async function inTheWay(repo: string, changes: readonly Uncommitted[]): Promise<readonly string[]> {
  const links = changes.length === 0 ? [] : await linksIn(repo, {})
  const dirty = changes.flatMap((change) =>
    isOurs(change) || (change.state === EDITED && links.includes(change.path)) ? [] : change.path,
  )
  if (!dirty.some((path) => path.endsWith('/'))) return dirty
  const holdingFiles = new Set<string>()
  for (const path of splitNul(await readGit(repo, ['ls-files', '-o', '-z', '--exclude-standard']))) {
    // Where another repository begins git lists its folder in place of files.
    if (path.endsWith('/')) continue
    for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
      holdingFiles.add(path.slice(0, end + 1))
    }
  }
  return dirty.filter((path) => !path.endsWith('/') || holdingFiles.has(path))
}

/** Beside the files themselves and the copies of the index: what git notes of each step. */
const SPARE_BYTES = 500_000

/** How large these files of a tree are together. */
export async function bytesOf(repo: string, tree: string, paths: readonly string[]): Promise<number> {
  const input = paths.map((path) => `${tree}:${path}\n`).join('')
  const sizes = await git(repo, ['cat-file', '--batch-check=%(objectsize)'], { env: READ_ONLY_ENV, input })
  return sizes.split('\n').reduce((sum, size) => sum + (Number(size) || 0), 0)
}

/** Whether the disk has room for so many bytes in place of these files, and for what the user has changed in some of them. */
export function hasRoomFor(
  repo: string,
  bytes: number,
  replaced: readonly string[],
  changed: readonly string[],
): boolean {
  const { bavail, bsize } = statfsSync(repo)
  const sizeOf = (path: string): number => lookInside(repo, path)?.size ?? 0
  const index = targetAt(join(resolveGitDir(repo), 'index'))?.size ?? 0
  // Of each there may be a copy, and of theirs also what the stash holds, what the two become together, and one more copy.
  const copies = replaced.reduce((sum, path) => sum + sizeOf(path), SPARE_BYTES + 6 * index)
  return changed.reduce((sum, path) => sum + 3 * sizeOf(path), copies) + bytes < bavail * bsize
}

/** What a worktree holds that is not committed and would go with it. */
export async function unsavedFiles(worktree: string): Promise<readonly string[]> {
  const files = await dirtyFiles(worktree, '--untracked-files=all')
  // Git can't go through submodules that nothing names any more.
  const named = existsSync(join(worktree, '.gitmodules'))
  const submodules = await (named ? unsavedSubmodules(worktree) : linkedRepositories(worktree, {}))
  const links = await dataLinksAmong(worktree, files)
  return [...new Set([...files, ...submodules])].filter((path) => !links.has(path))
}

/**
 * Where the checkout holds something untracked in place of what a landing brings. Git overwrites it when it is
 * ignored, and a stash leaves it where it is.
 */
export async function untrackedInTheWay(repo: string, brought: readonly RawChange[]): Promise<readonly string[]> {
  const found = new Set(brought.flatMap(({ path }) => occupied(repo, path) ?? []))
  if (found.size === 0) return []
  // What git tracks there makes a conflict like any other.
  const files = new Set(splitNul(await readGit(repo, ['ls-files', '-z'])))
  const tracked = new Set<string>()
  for (const path of files) {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) tracked.add(path.slice(0, end))
  }
  const [isFile, isTracked] = [files, tracked].map((paths): IsKnown => {
    const spelled = otherSpelling(repo, paths)
    return (path) => paths.has(path) || spelled(path) !== undefined
  }) as [IsKnown, IsKnown]
  return [...found].flatMap((path) => untrackedAt(repo, path, isFile, isTracked))
}

/** Those of the paths in which the checkout holds just what the branch brings: a copy that was taken out of the index. */
export async function copiesAmong(
  repo: string,
  revision: string,
  paths: readonly string[],
): Promise<readonly string[]> {
  const files = paths.filter((path) => !path.includes('\n') && lookInside(repo, path)?.isFile())
  if (files.length === 0) return []
  const input = files.map((path) => `${revision}:${path}\n`).join('')
  const [brought, ids] = await Promise.all([
    git(repo, ['cat-file', '--batch-check=%(objectname)'], { env: READ_ONLY_ENV, input }),
    blobIds(repo, files),
  ])
  return files.filter((_, at) => ids[at] !== '' && brought.split('\n')[at] === ids[at])
}

const AT_ONCE = 200

/** Under which names git would keep these files now. */
async function blobIds(repo: string, files: readonly string[]): Promise<readonly string[]> {
  const ids: string[] = []
  for (let start = 0; start < files.length; start += AT_ONCE) {
    const some = files.slice(start, start + AT_ONCE)
    const hashes = await readGit(repo, ['hash-object', '--', ...some]).catch(() => '')
    ids.push(...some.map((_, at) => hashes.split('\n')[at] ?? ''))
  }
  return ids
}

type IsKnown = (path: string) => boolean

/** A tracked folder gives way to a file with all that is in it. A file in the place of such a folder is not tracked. */
function untrackedAt(root: string, path: string, isFile: IsKnown, isTracked: IsKnown): readonly string[] {
  const place = placeOf(root, path)
  const isFolder = entryAt(place)?.isDirectory()
  if (!(isFolder ? isTracked(path) : isFile(path))) return [path]
  if (!isFolder) return []
  return readdirSync(place, 'utf8').flatMap((name) => untrackedAt(root, `${path}/${name}`, isFile, isTracked))
}

/** The path itself when something is there, or the file that stands where one of its folders should be. */
function occupied(repo: string, path: string): string | undefined {
  for (let end = path.indexOf('/'); ; end = path.indexOf('/', end + 1)) {
    const part = end === -1 ? path : path.slice(0, end)
    const entry = entryAt(placeOf(repo, part))
    if (!entry) return undefined
    if (end === -1 || !entry.isDirectory()) return part
  }
}

export interface UnseenFiles {
  /** Outside the chosen folders of a sparse checkout, or marked with "--skip-worktree": git leaves them alone. */
  readonly skipped: ReadonlySet<string>
  /**
   * With edits that the user has told git to overlook ("update-index --assume-unchanged"). No status shows them, and a merge
   * that stumbles over them loses them.
   */
  readonly overlooked: readonly string[]
}

export async function unseenFiles(repo: string): Promise<UnseenFiles> {
  // "H" stands before all that are neither.
  const entries = splitNul(await readGit(repo, ['ls-files', '-v', '-z'])).filter((entry) => !entry.startsWith('H'))
  const marked = (mark: RegExp): ReadonlySet<string> =>
    new Set(entries.flatMap((entry) => (mark.test(entry) ? entry.slice(2) : [])))
  return { skipped: marked(/^S /i), overlooked: await editedAmong(repo, marked(/^h /)) }
}

async function editedAmong(repo: string, overlooked: ReadonlySet<string>): Promise<readonly string[]> {
  if (overlooked.size === 0) return []
  return withIndexCopy(repo, async (env) => {
    const input = [...overlooked].join('\0')
    await gitWithoutHooks(repo, ['update-index', '--no-assume-unchanged', '-z', '--stdin'], { env, input })
    const edited = splitNul(
      await gitWithoutHooks(repo, ['diff', '--name-only', '--no-renames', NOT_IN_SUBMODULES, '-z'], { env }),
    )
    // Of one that is merely gone nothing can get lost.
    return edited.filter((path) => overlooked.has(path) && occupied(repo, path))
  })
}
