import { readlinkSync, type Stats } from 'node:fs'
import { lstat, mkdir, open, readdir, readlink, statfs, symlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { canonicalPath, entryAt, inside, isFolder } from '../../../base/paths.ts'
import { brokenParent, look } from '../../checkoutFiles.ts'
import { readGit, splitNul } from '../../run.ts'
import { alsoIgnoredIn, copyAsOld, ignoredIn, isCache, isOfServer, withinReach } from './ignored.ts'
import { beginLoan } from './loans.ts'

// Packages, generated code and what else a project is tested with can lie in folders that git ignores. Nobody can tell which of them
// the checks need, or what they were made of. So a check gets all that it lacks, but only once it fails without, and a pass says so.

/** What can be copied in a moment. */
const MOST_BYTES = 2_000_000_000
const MOST_FILES = 50_000
const PART_OF_DISK = 1 / 4
const AT_ONCE = 16

/** Lent in ways of their own, or never. */
const OTHERS = ['node_modules', '.venv', 'venv', '.bundle', '.kivo']

export interface FolderLoan {
  readonly folders: readonly string[]
  /** What is too large. */
  readonly leftOut: readonly string[]
  readonly giveBack: () => void
}

/** The folders that git ignores in a checkout and that can be lent, with a slash at the end. */
export async function foldersToLend(checkout: string): Promise<readonly string[]> {
  const folders = (await ignoredIn(checkout)).filter(
    (name) => name.endsWith('/') && !name.split('/').some((part) => OTHERS.includes(part) || isCache(part)),
  )
  const ignored = await alsoIgnoredIn(checkout, folders)
  return ignored.filter((name) => !ignored.some((other) => other !== name && name.startsWith(other)))
}

/** Changes when anything comes or goes right in one of them. */
export function datesOf(checkout: string, folders: readonly string[]): string {
  return JSON.stringify(folders.map((name) => [name, entryAt(join(checkout, name))?.mtimeMs]))
}

/**
 * Lends a worktree what it lacks of the folders, as they are in the main checkout: each whole, or not at all where a file in it names
 * that checkout, for such a folder is built anew. The largest are left out first.
 */
export async function lendFolders(
  worktree: string,
  repoPath: string,
  folders: readonly string[],
  forMs: number,
): Promise<FolderLoan> {
  const found: Found[] = []
  const leftOut: string[] = []
  const present = folders.filter((name) => isFolder(join(repoPath, name)))
  for (const name of await alsoIgnoredIn(worktree, present)) {
    const contents = await lendable(join(repoPath, name), repoPath)
    if (contents === 'too large') {
      if (!isFolder(join(worktree, name))) leftOut.push(name)
    } else if (contents) {
      const missing = missingOf(contents, repoPath, worktree)
      if (missing.places.size > 0) found.push({ name, ...missing })
    }
  }
  const { bavail, bsize } = await statfs(worktree)
  const mostBytes = Math.min(MOST_BYTES, bavail * bsize * PART_OF_DISK)
  const shareOf = ({ bytes, files }: Found): number => Math.max(bytes / mostBytes, files.length / MOST_FILES)
  let [bytes, count] = [0, 0]
  const lent = found
    .toSorted((a, b) => shareOf(a) - shareOf(b))
    .filter((folder) => (bytes += folder.bytes) <= mostBytes && (count += folder.files.length) <= MOST_FILES)
  const giveBack = beginLoan(worktree, [...new Set(lent.flatMap(({ places }) => [...places]))], forMs)
  try {
    for (const { name, ...contents } of lent) await copyFolder(join(repoPath, name), join(worktree, name), contents)
  } catch (error) {
    giveBack()
    throw error
  }
  leftOut.push(...found.filter((folder) => !lent.includes(folder)).map(({ name }) => name))
  return { folders: lent.map(({ name }) => name).sort(), leftOut, giveBack }
}

interface Contents {
  /** With links, and without what only this folder may have. */
  readonly files: readonly Entry[]
  readonly folders: readonly string[]
  readonly bytes: number
}

interface Missing extends Contents {
  /** The uppermost of what the worktree lacks. */
  readonly places: ReadonlySet<string>
}

interface Found extends Missing {
  readonly name: string
}

interface Entry {
  readonly path: string
  readonly stats: Stats
}

/** Tests write into such folders, too, so a worktree can have a part of one. */
function missingOf(contents: Contents, repoPath: string, worktree: string): Missing {
  const places = new Set<string>()
  const isMissing = (path: string): boolean => {
    const name = relative(repoPath, path)
    const place = brokenParent(worktree, name) ?? { path: name, exists: look(worktree, name) !== undefined }
    if (!place.exists) places.add(place.path)
    return !place.exists
  }
  const folders = new Set(contents.folders.filter(isMissing))
  const files = contents.files.filter(({ path }) => folders.has(dirname(path)) || isMissing(path))
  return { files, folders: [...folders], bytes: bytesOf(files), places }
}

function bytesOf(files: readonly Entry[]): number {
  return files.reduce((sum, { stats }) => sum + (stats.isFile() ? stats.size : 0), 0)
}

async function lendable(folder: string, home: string): Promise<Contents | 'too large' | undefined> {
  if (isKnownToName(folder)) return undefined
  const contents = await contentsOf(folder)
  if (contents === 'too large') return contents
  if (await namesPlace(folder, contents.files, home)) return undefined
  return { ...contents, files: contents.files.filter((file) => mayBeLent(file, folder)) }
}

function mayBeLent({ path, stats }: Entry, folder: string): boolean {
  if (stats.isSymbolicLink()) return !leadsOut(path, folder)
  return stats.isFile() && (stats.mode & OTHERS_READ) !== 0
}

const OTHERS_READ = 0o044

function leadsOut(link: string, folder: string): boolean {
  const target = readlinkSync(link)
  return isAbsolute(target) || !inside(folder, resolve(dirname(link), target))
}

async function contentsOf(folder: string): Promise<Contents | 'too large'> {
  const folders = [folder]
  const paths: string[] = []
  // It grows meanwhile.
  for (const place of folders) {
    const entries = (await withinReach(() => readdir(place, { withFileTypes: true }))) ?? []
    for (const entry of entries.filter(({ name }) => !isCache(name) && !isOfServer(name) && !isSecret(name))) {
      ;(entry.isDirectory() ? folders : paths).push(join(place, entry.name))
    }
    if (folders.length + paths.length > MOST_FILES) return 'too large'
  }
  const files: Entry[] = []
  await forEach(paths, async (path) => {
    const stats = await withinReach(() => lstat(path))
    if (stats) files.push({ path, stats })
  })
  const bytes = bytesOf(files)
  return bytes > MOST_BYTES ? 'too large' : { files, folders, bytes }
}

const isSecret = (name: string): boolean => name.startsWith('.env')

async function copyFolder(from: string, to: string, { files, folders }: Contents): Promise<void> {
  const copyOf = (path: string): string => join(to, relative(from, path))
  for (const folder of folders) await mkdir(copyOf(folder), { recursive: true })
  await forEach(files, async ({ path, stats }) => {
    const copy = copyOf(path)
    await withinReach(async () =>
      stats.isSymbolicLink() ? symlink(await readlink(path), copy) : copyAsOld(path, copy, stats),
    )
  })
}

async function forEach<T>(items: readonly T[], work: (item: T) => Promise<void>): Promise<void> {
  const left = items.values()
  const next = async (): Promise<void> => {
    for (const item of left) await work(item)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, next))
}

// Which folders are built anew?

/** For each folder, until when its files were searched for the path of their checkout, and the one that has it. */
const searched = new Map<string, { readonly until: number; readonly file: string | undefined }>()
/** Disks date changes a moment too early. */
const LATE_MS = 1000

function isKnownToName(folder: string): boolean {
  const known = searched.get(folder)
  const entry = known?.file === undefined ? undefined : entryAt(known.file)
  return entry !== undefined && entry.ctimeMs < known!.until
}

async function namesPlace(folder: string, files: readonly Entry[], home: string): Promise<boolean> {
  const known = searched.get(folder)
  const since = known && known.file === undefined ? known.until : 0
  const until = Date.now() - LATE_MS
  const names = [...new Set([home, canonicalPath(home)])]
  let file: string | undefined
  await forEach(files, async ({ path, stats }) => {
    if (file !== undefined || !stats.isFile() || stats.ctimeMs < since) return
    if (await withinReach(() => holdsPath(path, stats.size, names))) file = path
  })
  searched.set(folder, { until, file })
  return file !== undefined
}

const CHUNK = 1 << 20
/** What a neighbour's name would go on with: "/code/shop-dep" is not in "/code/shop". */
const GOES_ON = /[\w.-]/

async function holdsPath(file: string, size: number, paths: readonly string[]): Promise<boolean> {
  const handle = await open(file)
  try {
    const wanted = paths.map((path) => Buffer.from(path))
    const overlap = Math.max(...wanted.map(({ length }) => length))
    const piece = Math.min(CHUNK, size + 1)
    const buffer = Buffer.allocUnsafe(overlap + piece)
    for (let kept = 0; ;) {
      const { bytesRead } = await handle.read(buffer, kept, piece)
      const bytes = buffer.subarray(0, kept + bytesRead)
      for (const path of wanted) {
        for (let at = bytes.indexOf(path); at !== -1; at = bytes.indexOf(path, at + 1)) {
          const next = bytes[at + path.length]
          // At the end of a piece the next one tells.
          if (next === undefined ? bytesRead === 0 : !GOES_ON.test(String.fromCharCode(next))) return true
        }
      }
      if (bytesRead === 0) return false
      kept = Math.min(overlap, bytes.length)
      bytes.copyWithin(0, bytes.length - kept)
    }
  } finally {
    await handle.close()
  }
}

/**
 * Gives a place without the task the task's links to what lies elsewhere, such as the user's data, or a cache of installed packages.
 * Nothing of a folder that names the task's own, as an environment does.
 */
export async function copyLinksOutside(place: string, task: string): Promise<void> {
  const others = splitNul(await readGit(task, ['ls-files', '-z', '--others', '--exclude-standard']).catch(() => ''))
  const isOutside = (path: string): boolean =>
    entryAt(path)?.isSymbolicLink() === true && !inside(canonicalPath(task), canonicalPath(path))
  const links = [...others, ...(await ignoredIn(task))].map((name) => join(task, name)).filter(isOutside)
  for (const name of await foldersToLend(task)) {
    const contents = await contentsOf(join(task, name))
    const leading = contents === 'too large' ? [] : contents.files.map(({ path }) => path).filter(isOutside)
    if (contents === 'too large' || leading.length === 0) continue
    if (!(await namesPlace(join(task, name), contents.files, task))) links.push(...leading)
  }
  for (const link of links) {
    const path = relative(task, link)
    if (look(place, path) || brokenParent(place, path)?.exists) continue
    await mkdir(dirname(join(place, path)), { recursive: true })
    await symlink(await readlink(link), join(place, path))
  }
}
