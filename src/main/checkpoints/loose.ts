import {
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  type Stats,
} from 'node:fs'
import { open, writeFile } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { WORKSPACE_TARGET } from '../../shared/settings.ts'
import type { ChangeRecord } from '../../shared/types.ts'
import { sha256 } from '../base/digest.ts'
import { isCheckout, isGitFolder } from '../base/gitFolders.ts'
import { canonicalPath, entryAt, inside } from '../base/paths.ts'
import { lookInside, otherSpelling } from '../git/checkoutFiles.ts'
import { databaseOf } from './databases.ts'
import {
  CHECKPOINT_LIFE_MS,
  dedupeStrings,
  ensurePrivateDir,
  listed,
  nextCheckpointId,
  resolveStorageRoot,
  writePrivateJson,
} from './storage.ts'
import { CheckpointError, type LooseCheckpoint, type LooseLimit } from './types.ts'
import { isBelowAny, shouldIncludeSymlinkInGuardUncovered } from './uncovered.ts'

// The files of a project folder that is no repository, kept as private copies.

const MAX_LOOSE_BYTES = 20 * 1024 * 1024
const MAX_LOOSE_FILES = 2000
const MAX_LOOSE_DIFF_FILES = 50_000
/** Those whose states are noted: it has to be done at once. */
const MAX_NOTED_FILES = 10_000
/** Entries looked at in one go, before other work gets its turn. */
const BATCH = 1000
/** Files that are named once a snapshot is known to be incomplete; the guard refuses them all anyway. */
const MAX_NAMED_AFTER_LIMIT = 256
const PRIVATE_DIR_NAMES = new Set(['.git', '.kivo', '.codex', '.claude', '.aws', '.ssh', '.gnupg'])

export interface LooseFileEntry {
  /** Relative to the root, with "/" between folders. */
  readonly path: string
  readonly size: number
  /** Permission bits. */
  readonly mode: number
  readonly sha256: string
  /** The copy's name in the folder "blobs". */
  readonly blob: string
  /** Set for a link; the copy then holds what it leads to. */
  readonly link?: true
}

export interface LooseSnapshotManifest extends LooseCheckpoint {
  /** Repositories that the project doesn't know of. */
  readonly unknownRepos: readonly string[]
  readonly files: readonly LooseFileEntry[]
  /** Relative to the root; earlier versions kept copies of them among the files. */
  readonly databases?: readonly string[]
  /** Larger files were left out, if any. */
  readonly maxSize?: number
}

interface LooseOptions {
  readonly now?: number
  readonly ttlMs?: number
  readonly storageDir?: string | undefined
  readonly maxFiles?: number | undefined
  readonly maxBytes?: number | undefined
  readonly excludedRoots?: readonly string[]
  /** Covered by checkpoints of their own. */
  readonly coveredRoots?: readonly string[]
  readonly bundleId?: string
  readonly projectId?: string
}

interface ReadFile {
  readonly bytes: Buffer
  readonly mode: number
}

/** Undefined when no regular file stands there, or only a link to one. */
async function readRegularFileNoFollow(path: string, budget: number): Promise<ReadFile | 'too large' | undefined> {
  // A pipe without a writer would keep its reader waiting for ever.
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
  const file = await open(path, flags).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ELOOP' || error.code === 'ENOENT') return undefined
    throw error
  })
  if (!file) return undefined
  try {
    const stats = await file.stat()
    if (!stats.isFile()) return undefined
    if (stats.size > budget) return 'too large'
    const bytes = await file.readFile()
    return bytes.length > budget ? 'too large' : { bytes, mode: stats.mode & 0o777 }
  } finally {
    await file.close()
  }
}

/** Copies the loose files of a folder, but for large ones. Too many make it incomplete, which is no failure. */
export async function snapshotLooseFiles(folder: string, options: LooseOptions = {}): Promise<LooseSnapshotManifest> {
  const { now = Date.now(), ttlMs = CHECKPOINT_LIFE_MS, bundleId, projectId, coveredRoots = [] } = options
  const { maxFiles = MAX_LOOSE_FILES, maxBytes = MAX_LOOSE_BYTES } = options
  if (!entryAt(folder)?.isDirectory()) {
    throw new CheckpointError(`Loose snapshot root is missing or not a directory: ${folder}`)
  }
  const rootPath = canonicalPath(folder)
  const storageRoot = ensurePrivateDir(resolveStorageRoot(options.storageDir))
  const id = nextCheckpointId(now)
  const storageDir = join(storageRoot, `loose-${id}`)
  const blobs = join(storageDir, 'blobs')
  try {
    mkdirSync(blobs, { recursive: true, mode: 0o700 })
    const excludedRoots = dedupeStrings([...(options.excludedRoots ?? []).map(canonicalPath), storageRoot])
    const walked = await copyFiles(rootPath, blobs, { excluded: new Set(excludedRoots), maxFiles, maxBytes })
    const { limitExceeded, files, fileCount, totalBytes, unknownRepos, skippedSymlinks } = walked
    const complete = limitExceeded === null
    if (!complete) rmSync(blobs, { recursive: true, force: true })
    const around = {
      projectRoot: rootPath,
      coveredRepos: coveredRoots.map(canonicalPath),
      looseFilesCovered: complete,
      uncoveredPaths: [
        ...walked.uncovered,
        ...unknownRepos,
        ...excludedRoots.filter(
          (root) => root !== storageRoot && !coveredRoots.some((repo) => inside(repo, root) || inside(root, repo)),
        ),
      ],
    }
    const protectedLinks = skippedSymlinks.filter((link) => shouldIncludeSymlinkInGuardUncovered(link, around))
    const manifest: LooseSnapshotManifest = {
      kind: 'loose',
      id,
      ...(bundleId === undefined ? {} : { bundleId }),
      ...(projectId === undefined ? {} : { projectId }),
      repo: WORKSPACE_TARGET,
      rootPath,
      storageDir,
      manifestPath: join(storageDir, 'manifest.json'),
      complete,
      limitExceeded,
      fileCount,
      totalBytes,
      excludedRoots,
      uncoveredPaths: dedupeStrings([...walked.uncovered, ...protectedLinks]),
      skippedSymlinks: dedupeStrings(skippedSymlinks),
      unknownRepos: dedupeStrings(unknownRepos),
      files: complete ? files : [],
      databases: complete ? walked.databases : [],
      ...(walked.maxSize !== undefined && { maxSize: walked.maxSize }),
      createdAt: now,
      expiresAt: now + ttlMs,
    }
    writePrivateJson(manifest.manifestPath, manifest)
    return manifest
  } catch (error) {
    rmSync(storageDir, { recursive: true, force: true })
    throw error
  }
}

interface Walked {
  limitExceeded: LooseLimit | null
  fileCount: number
  totalBytes: number
  readonly files: LooseFileEntry[]
  readonly uncovered: string[]
  readonly skippedSymlinks: string[]
  readonly unknownRepos: string[]
  readonly databases: string[]
  maxSize?: number
}

async function copyFiles(
  root: string,
  blobs: string,
  limits: { readonly excluded: ReadonlySet<string>; readonly maxFiles: number; readonly maxBytes: number },
): Promise<Walked> {
  const found: Walked = {
    limitExceeded: null,
    fileCount: 0,
    totalBytes: 0,
    files: [],
    uncovered: [],
    skippedSymlinks: [],
    unknownRepos: [],
    databases: [],
  }
  const candidates: { readonly path: string; readonly size: number }[] = []
  const giveUp = (reason: LooseLimit, path: string): void => {
    found.limitExceeded ??= reason
    found.uncovered.push(path)
  }
  const keep = async (path: string, bytes: Buffer, more: Pick<LooseFileEntry, 'mode' | 'link'>): Promise<void> => {
    const digest = sha256(bytes)
    const blob = join(blobs, digest)
    if (!existsSync(blob)) await writeFile(blob, bytes, { mode: 0o600, flag: 'wx' })
    found.files.push({ path: relative(root, path), size: bytes.length, sha256: digest, blob: digest, ...more })
  }
  await walk(root, limits.excluded, {
    unreadable: (path) => giveUp('unreadable', path),
    link: async (path) => {
      found.skippedSymlinks.push(path)
      const target = isPrivate(path) ? undefined : linkTarget(path)
      if (target) await keep(path, target, { mode: 0o777, link: true })
    },
    privateFolder: (path) => void found.uncovered.push(path),
    repository: (path) => {
      found.unknownRepos.push(path)
      found.uncovered.push(path)
    },
    special: (path) => void found.uncovered.push(path),
    file: (path, { size }) => {
      const name = relative(root, path)
      const database = databaseOf(root, name)
      if (database !== undefined) {
        if (database === name) found.databases.push(name)
        return
      }
      if (found.limitExceeded !== null) {
        if (found.uncovered.length < MAX_NAMED_AFTER_LIMIT) found.uncovered.push(path)
        return
      }
      if (candidates.length === limits.maxFiles) return giveUp('files', path)
      candidates.push({ path, size })
      found.fileCount += 1
    },
  })
  const maxSize = sizeThatFits(
    candidates.map(({ size }) => size),
    limits.maxBytes,
  )
  if (maxSize !== undefined) found.maxSize = maxSize
  for (const { path, size } of candidates) {
    if (found.limitExceeded !== null) break
    const content =
      size > (maxSize ?? size)
        ? 'too large'
        : await readRegularFileNoFollow(path, limits.maxBytes - found.totalBytes).catch(() => 'unreadable' as const)
    if (content === 'unreadable') giveUp('unreadable', path)
    else if (content === 'too large') found.uncovered.push(path)
    else if (!content) found.skippedSymlinks.push(path)
    else {
      found.totalBytes += content.bytes.length
      await keep(path, content.bytes, { mode: content.mode })
    }
  }
  return found
}

/** The size up to which all files fit in together; undefined when all do. What is larger are backups and media. */
function sizeThatFits(sizes: readonly number[], maxBytes: number): number | undefined {
  let total = 0
  const first = sizes.toSorted((a, b) => a - b).find((size) => (total += size) > maxBytes)
  return first === undefined ? undefined : first - 1
}

/** What a walk can meet; paths are absolute. */
type Visitor = Readonly<
  Partial<
    Record<
      'unreadable' | 'link' | 'privateFolder' | 'repository' | 'special' | 'file',
      (path: string, stats: Stats) => void | Promise<void>
    >
  >
>

async function walk(root: string, excluded: ReadonlySet<string>, visitor: Visitor): Promise<void> {
  let count = 0
  for (const [kind, path, stats] of entriesBelow(root, excluded)) {
    await visitor[kind]?.(path, stats)
    count += 1
    if (count % BATCH === 0) await new Promise(setImmediate)
  }
}

/** Everything below a folder in the order of names, but for what lies in excluded folders and in repositories. */
function* entriesBelow(
  folder: string,
  excluded: ReadonlySet<string>,
  own = lstatSync(folder),
): Generator<readonly [kind: keyof Visitor, path: string, stats: Stats]> {
  let names: readonly string[]
  try {
    names = readdirSync(folder).sort()
  } catch {
    return yield ['unreadable', folder, own]
  }
  for (const name of names) {
    const path = join(folder, name)
    let stats: Stats | undefined
    try {
      stats = entryAt(path)
    } catch {
      yield ['unreadable', path, own]
    }
    if (!stats) continue
    if (stats.isSymbolicLink()) yield ['link', path, stats]
    else if (isPrivate(path)) yield ['privateFolder', path, stats]
    else if (excluded.has(path)) continue
    else if (stats.isDirectory()) {
      if (isCheckout(path) || isGitFolder(path)) yield ['repository', path, stats]
      else yield* entriesBelow(path, excluded, stats)
    } else yield [stats.isFile() ? 'file' : 'special', path, stats]
  }
}

/** What tells whether a file has changed, by the path of each: nobody has to read any. Undefined where there are too many. */
export function looseStates(root: string): Readonly<Record<string, string>> | undefined {
  const states: Record<string, string> = {}
  let left = MAX_NOTED_FILES
  for (const [kind, path, { ino, size, mode, mtimeMs, ctimeMs }] of entriesBelow(root, new Set())) {
    if (kind !== 'file' && kind !== 'link') continue
    if (left === 0) return undefined
    left -= 1
    const name = relative(root, path)
    // Servers write into databases all the time.
    states[name] = (databaseOf(root, name) === undefined ? [ino, size, mode, mtimeMs, ctimeMs] : [ino]).join(' ')
  }
  return states
}

function isPrivate(path: string): boolean {
  return PRIVATE_DIR_NAMES.has(basename(path))
}

/** Undefined when no link stands there any more. */
function linkTarget(path: string): Buffer | undefined {
  try {
    return readlinkSync(path, 'buffer')
  } catch {
    return undefined
  }
}

/** Reads back what a snapshot holds. It must lie in the snapshot's own folder. */
export function readLooseManifest(manifestPath: string, storageDir: string): LooseSnapshotManifest {
  const folder = canonicalPath(storageDir)
  if (manifestPath === folder || !inside(folder, manifestPath)) {
    throw new CheckpointError('Loose checkpoint manifest path escapes private storage directory.')
  }
  if (!lstatSync(manifestPath).isFile()) {
    throw new CheckpointError('Loose checkpoint manifest is missing or invalid.')
  }
  const manifest: unknown = JSON.parse(readFileSync(manifestPath, 'utf8'))
  if (!isLooseManifest(manifest)) throw new CheckpointError('Malformed loose checkpoint manifest.')
  return manifest
}

function isLooseManifest(value: unknown): value is LooseSnapshotManifest {
  const { kind, files } = (value ?? {}) as { readonly kind?: unknown; readonly files?: unknown }
  return kind === 'loose' && Array.isArray(files)
}

interface LooseDiff {
  readonly changes: readonly ChangeRecord[]
  readonly warnings: readonly string[]
}

/** What has changed among the loose files since their snapshot. */
export async function diffLooseFiles({ manifestPath, storageDir }: LooseCheckpoint): Promise<LooseDiff> {
  const manifest = readLooseManifest(manifestPath, storageDir)
  const { rootPath, maxSize = Infinity } = manifest
  const known = new Map(manifest.files.map((file) => [file.path, file]))
  const links = new Set(manifest.skippedSymlinks)
  const uncovered = new Set(manifest.uncoveredPaths)
  const changes: ChangeRecord[] = []
  const warnings: string[] = []
  const large: string[] = []
  const seen = new Set<string>()
  let count = 0
  const record = (path: string, status: ChangeRecord['status']): void => {
    changes.push({ repo: WORKSPACE_TARGET, path, status })
  }
  const compare = async (path: string, entry: LooseFileEntry, stats: Stats): Promise<void> => {
    seen.add(path)
    if (await differs(join(rootPath, path), entry, stats)) record(path, 'modified')
  }

  const visit = async (absolute: string, stats: Stats): Promise<void> => {
    const path = relative(rootPath, absolute)
    const entry = known.get(path)
    if (entry) await compare(path, entry, stats)
    // Deleting what stands in the place of a link that was not kept would not bring the link back.
    else if (links.has(absolute) || isBelowAny(absolute, uncovered)) return
    // It may be one that was left out, and has moved.
    else if (stats.size > maxSize) large.push(path)
    else record(path, 'added')
  }

  if (isCheckout(rootPath)) {
    warnings.push('A .git directory appeared at the workspace root during the turn.')
  }
  await walk(rootPath, new Set(manifest.excludedRoots), {
    unreadable: (path) => {
      if (entryAt(path)?.isDirectory()) {
        warnings.push(`Could not read directory "${relative(rootPath, path) || '.'}" while diffing loose files.`)
      }
    },
    link: (path, stats) => (isPrivate(path) ? undefined : visit(path, stats)),
    repository: (path) => {
      if (manifest.unknownRepos.includes(path)) return
      warnings.push(`New git repository "${relative(rootPath, path)}" appeared in loose workspace files.`)
    },
    file: async (absolute, stats) => {
      count += 1
      if (count <= MAX_LOOSE_DIFF_FILES) await visit(absolute, stats)
    },
  })
  if (count > MAX_LOOSE_DIFF_FILES) {
    warnings.push(`Loose file diff scan hit the ${MAX_LOOSE_DIFF_FILES}-file safety cap.`)
  }
  if (large.length > 0) warnings.push(`Undo will leave large files where they are now: ${listed(large)}.`)
  const addedPaths = changes.filter(({ status }) => status === 'added').map(({ path }) => path)
  const respelled = otherSpelling(rootPath, addedPaths)
  // The walk reaches neither what lies beyond the cap nor what lies in a folder that can't be read.
  for (const entry of manifest.files) {
    if (seen.has(entry.path)) continue
    let stats: Stats | undefined
    try {
      stats = lookInside(rootPath, entry.path)
    } catch {
      continue
    }
    if ((stats?.isFile() || stats?.isSymbolicLink()) && respelled(entry.path) === undefined)
      await compare(entry.path, entry, stats)
    else record(entry.path, 'deleted')
  }
  return { changes, warnings }
}

async function differs(path: string, entry: LooseFileEntry, stats: Stats): Promise<boolean> {
  if (stats.isSymbolicLink() || entry.link) {
    const target = entry.link && linkTarget(path)
    return !target || sha256(target) !== entry.sha256
  }
  if ((stats.mode & 0o777) !== entry.mode || stats.size !== entry.size) return true
  const content = await readRegularFileNoFollow(path, Math.max(MAX_LOOSE_BYTES, entry.size)).catch(() => undefined)
  return content === undefined || content === 'too large' || sha256(content.bytes) !== entry.sha256
}
