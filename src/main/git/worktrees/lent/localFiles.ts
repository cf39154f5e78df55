import { constants, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { copyFile, lstat, mkdir, opendir, readFile, readlink, symlink, utimes } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { isBinary } from '../../../base/files.ts'
import { canonicalPath, entryAt, inside, isFolder } from '../../../base/paths.ts'
import { brokenParent, look } from '../../checkoutFiles.ts'
import { readGit, runGit, splitNul } from '../../run.ts'

/** Larger ones are data or logs. */
const MOST_BYTES = 200_000
const MOST_BUILT_BYTES = 50_000_000
const MOST_BUILT_FILES = 2000
/** More are what a program keeps, such as sessions. */
const MOST_IN_A_FOLDER = 100

/** So much older they look, so that tools build anew what was built. Each change still shows in their dates. */
const AGED_MS = 20 * 365 * 24 * 3_600_000

/**
 * Lends a worktree the single text files that git ignores and a project is built and run with, such as "local_settings.py" or
 * "local.properties". Gives what removes them again: the task could change what git ignores, and bring them along.
 */
export async function lendLocalFiles(worktree: string, source: string, withSecrets: boolean): Promise<() => void> {
  const files = (await ignoredIn(source)).filter((name) => !name.endsWith('/'))
  const counts = new Map<string, number>()
  for (const folder of files.map((name) => dirname(name))) counts.set(folder, (counts.get(folder) ?? 0) + 1)
  const wanted: string[] = []
  for (const name of files) {
    const isAlone = counts.get(dirname(name))! <= MOST_IN_A_FOLDER
    if (isAlone && (await withinReach(() => isLent(worktree, source, name, withSecrets)))) wanted.push(name)
  }
  const lent = await alsoIgnoredIn(worktree, wanted)
  for (const name of lent) await withinReach(() => copyAsOld(join(source, name), join(worktree, name)))
  return () => {
    for (const name of lent) rmSync(join(worktree, name), { force: true })
  }
}

/**
 * Gives a place without the task the folders that the task has built in its own worktree, as they are built in the main checkout.
 * For want of them its tests would fail in another way, and old failures would count as the task's.
 */
export async function copyBuiltFolders(place: string, repoPath: string, task: string): Promise<void> {
  await copyFolders(place, repoPath, await ignoredIn(task))
}

/**
 * Lends a worktree the code that was generated in the main checkout: without it, whatever imports it can't be tested. What lies
 * beside such a folder can be what it was made of. A task that has `changed` that makes it again. Gives what removes the copies.
 */
export async function lendGeneratedFolders(
  worktree: string,
  repoPath: string,
  changed: readonly string[],
): Promise<() => void> {
  const isOther = (name: string): boolean => changed.every((path) => !inside(dirname(name), path))
  const names: string[] = []
  for (const name of (await ignoredIn(repoPath)).filter((name) => name.endsWith('/') && isOther(name))) {
    // A package that the task doesn't have must not appear there: Cargo would look for its description.
    if (await withinReach(() => hasRoomFor(worktree, name) && holdsCode(join(repoPath, name)))) names.push(name)
  }
  const lent = await copyFolders(worktree, repoPath, names, MOST_BUILT_FILES)
  return () => {
    // Without the slash at the end, which would lead through a link that has taken its place.
    for (const name of lent) rmSync(resolve(worktree, name), { recursive: true, force: true })
  }
}

/** What tools keep for themselves is hidden, or no text. */
function holdsCode(folder: string): boolean {
  const entries = readdirSync(folder, { withFileTypes: true })
  const file = entries.find((entry) => entry.isFile() && !entry.name.startsWith('.'))
  return !basename(folder).startsWith('.') && (file === undefined || !isBinary(join(folder, file.name)))
}

/** Without secrets. Gives the names of the copies. */
async function copyFolders(
  place: string,
  repoPath: string,
  names: readonly string[],
  limit = Infinity,
): Promise<readonly string[]> {
  const isMissing = (name: string): boolean => !existsSync(join(place, name)) && !brokenParent(place, name)?.exists
  const missing = names.filter((name) => name.endsWith('/') && isFolder(join(repoPath, name)) && isMissing(name))
  const copied: string[] = []
  let count = 0
  for (const name of await alsoIgnoredIn(place, missing)) {
    const folder = join(repoPath, name)
    const files = ((await withinReach(() => filesToCopy(folder, repoPath))) ?? []).filter(
      (file) => !basename(file).startsWith('.env') && entryAt(file)?.isFile(),
    )
    count += files.length
    if (files.length === 0 || count > limit) continue
    copied.push(name)
    for (const file of files) await withinReach(() => copyAsOld(file, join(place, name, relative(folder, file))))
  }
  return copied
}

/** Gives it the task's links to what lies elsewhere as well, such as the user's data, or a cache of installed packages. */
export async function copyLinksOutside(place: string, task: string): Promise<void> {
  const others = splitNul(await readGit(task, ['ls-files', '-z', '--others', '--exclude-standard']).catch(() => ''))
  const files: string[] = []
  for (const name of [...others, ...(await ignoredIn(task))]) {
    const path = join(task, name)
    files.push(...(name.endsWith('/') ? ((await withinReach(() => filesToCopy(path, task))) ?? []) : [path]))
  }
  for (const file of files) {
    const path = relative(task, file)
    const isOutside = look(task, path)?.isSymbolicLink() && !inside(canonicalPath(task), canonicalPath(file))
    if (!isOutside || look(place, path) || brokenParent(place, path)?.exists) continue
    await mkdir(dirname(join(place, path)), { recursive: true })
    await symlink(await readlink(file), join(place, path))
  }
}

/**
 * With links. Nothing of a folder that is large, or has notes made for that one place. Python and others leave caches among the
 * files, which name that place, too, and are made again.
 */
async function filesToCopy(folder: string, home: string): Promise<readonly string[]> {
  const files: string[] = []
  for await (const entry of await opendir(folder, { recursive: true })) {
    if (!entry.isDirectory()) files.push(join(entry.parentPath, entry.name))
    if (files.length > MOST_BUILT_FILES) return []
  }
  let room = MOST_BUILT_BYTES
  const wanted: string[] = []
  for (const file of files) {
    const entry = await lstat(file)
    room -= entry.isFile() ? entry.size : 0
    const namesPlace = entry.isFile() && room >= 0 && (await readFile(file)).includes(home)
    if (room < 0 || (namesPlace && !isBinary(file))) return []
    if (!namesPlace) wanted.push(file)
  }
  return wanted
}

async function copyAsOld(file: string, copy: string): Promise<void> {
  await mkdir(dirname(copy), { recursive: true })
  await copyFile(file, copy, constants.COPYFILE_FICLONE)
  const date = new Date((await lstat(file)).mtimeMs - AGED_MS)
  await utimes(copy, date, date)
}

/** Servers and containers keep files there, too, which only they may read, and remove them at any moment. */
async function withinReach<T>(act: () => T): Promise<Awaited<T> | undefined> {
  try {
    return await act()
  } catch (error) {
    if (['ENOENT', 'EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}

/** The folders' names end with a slash. */
async function ignoredIn(checkout: string): Promise<readonly string[]> {
  const list = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory']
  return splitNul(await readGit(checkout, list).catch(() => ''))
}

async function alsoIgnoredIn(worktree: string, names: readonly string[]): Promise<readonly string[]> {
  if (names.length === 0) return []
  return splitNul((await runGit(worktree, ['check-ignore', '-z', '--stdin'], { input: names.join('\0') })).stdout)
}

function hasRoomFor(worktree: string, name: string): boolean {
  const folder = dirname(join(worktree, name))
  return isFolder(folder) && inside(canonicalPath(worktree), canonicalPath(folder))
}

function isLent(worktree: string, source: string, path: string, withSecrets: boolean): boolean {
  const [file, name] = [join(source, path), basename(path)]
  if ((!withSecrets && name.startsWith('.env')) || !hasRoomFor(worktree, path)) return false
  const present = readdirSync(dirname(join(worktree, path)))
  // What was made of another file is made again, and may only be true beside other things that were built. Hidden ones are settings,
  // such as ".env" beside ".env.example".
  const isMade = !name.startsWith('.') && present.some((other) => withoutEnding(other) === withoutEnding(name))
  const entry = entryAt(file)
  if (isMade || present.includes(name) || !entry?.isFile() || entry.size > MOST_BYTES || isBinary(file)) return false
  // Notes that a tool has made for that one folder.
  return !readFileSync(file, 'utf8').includes(source)
}

function withoutEnding(name: string): string {
  return name.replace(/(?<=.)\.[^.]*$/, '')
}
