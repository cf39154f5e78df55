import { constants, existsSync, lstatSync, readdirSync, type Stats, statSync } from 'node:fs'
import {
  chmod,
  copyFile,
  lstat,
  mkdir,
  readdir,
  readlink,
  rename,
  rm,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { sha256 } from '../../base/digest.ts'
import { readIfExists } from '../../base/files.ts'
import { withLock } from '../../base/locks.ts'
import { inside } from '../../base/paths.ts'
import { goWorkspaceFolders } from '../../toolchain/goWorkspace.ts'
import { readGit, runGit, splitNul, TASK_PLACES } from '../run.ts'
import { registration } from './validate.ts'

// A repository that is built together with others names them as its neighbours, "../common". From a task's worktree that leads
// to .kivo/worktrees/common. What the build needs is lent there: copies that can be read and built, and not written.

/** They name the folders that a build takes up. */
const BUILD_FILES = [
  'go.mod',
  'go.work',
  'Cargo.toml',
  'Gemfile',
  'Package.swift',
  'composer.json',
  'mix.exs',
  'package.json',
  'pubspec.yaml',
  'pyproject.toml',
  'settings.gradle',
  'settings.gradle.kts',
]

/** Files that are copied at the same time. */
const AT_ONCE = 50

/** Around all worktrees: a neighbour further up is lent here. */
const OWN_FOLDER = dirname(TASK_PLACES)

/** Where a copy is made. A killed core leaves it unfinished. */
const NEW_COPY = `${OWN_FOLDER}/.copying`

/** Copies are made and returned one after the other. */
const copying = <T>(checkout: string, fn: () => Promise<T>): Promise<T> => withLock(`copies:${checkout}`, fn)

/** Gives the places of the copies, which hold what the user has there now. */
export async function lendNeighbours(checkout: string, worktree: string): Promise<readonly string[]> {
  const pattern = BUILD_FILES.map((name) => `:(glob)**/${name}`)
  const files = splitNul(await readGit(worktree, ['ls-files', '-z', '--', ...pattern]))
  const named = files.flatMap((file) => namedIn(join(worktree, file), dirname(join(checkout, file))))
  // Outer folders first: they bring the inner ones.
  const needed = new Set([...goWorkspaceFolders(checkout), ...named].sort())
  const lent: string[] = []
  for (const neighbour of needed) {
    const place = resolve(worktree, relative(checkout, neighbour))
    const isNeighbour = !inside(checkout, neighbour) && !inside(neighbour, checkout) && isFolder(neighbour)
    if (!isNeighbour || !inside(join(checkout, OWN_FOLDER), place) || registration(checkout, place)) continue
    if (lent.some((outer) => inside(outer, place))) continue
    const present = await projectFiles(neighbour)
    if (present.length === 0) continue
    await copying(checkout, async () => {
      const making = join(checkout, NEW_COPY)
      // What is left of a copy may be what fills the disk.
      const removeRest = (): Promise<void> => rm(making, { recursive: true, force: true, maxRetries: 3 })
      await lend(neighbour, present, place, making).finally(removeRest)
    })
    lent.push(place)
    // What it needs itself is lent in the same round.
    for (const name of BUILD_FILES) for (const further of namedIn(join(neighbour, name), neighbour)) needed.add(further)
  }
  return lent
}

function namedIn(buildFile: string, folder: string): readonly string[] {
  const text = readIfExists(buildFile) ?? ''
  // Scripts stand in there too, and many copy something to a neighbour that no build needs.
  const known = basename(buildFile) === 'package.json' ? text.replaceAll(/[^":/]\.\.\/[^"]*/g, '') : text
  const paths = known.matchAll(/(?:\.\.\/)+[\w.@+-][\w.@+/-]*/g)
  return Array.from(paths, ([path]) => resolve(folder, path))
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
}

async function lend(neighbour: string, files: readonly string[], place: string, making: string): Promise<void> {
  const note = await copyNote(neighbour, files)
  // An agent may have put a link there instead.
  const known = look(place)?.isDirectory() ? readIfExists(join(place, '.git')) : null
  const isUntouched =
    known?.startsWith(COPY) && known === (await copyNote(place, await withoutBuilt(neighbour, files, place)))
  if (isUntouched && known === note) return
  const [unfinished, outdated] = [join(making, 'new'), join(making, 'old')]
  await rm(making, { recursive: true, force: true })
  for (const folder of new Set(files.map(dirname))) await mkdir(join(unfinished, folder), { recursive: true })
  for (let at = 0; at < files.length; at += AT_ONCE) {
    const some = files.slice(at, at + AT_ONCE)
    await Promise.all(some.map((file) => copyReadOnly(join(neighbour, file), join(unfinished, file))))
  }
  // The user may have changed or deleted some meanwhile.
  await writeFile(join(unfinished, '.git'), await copyNote(unfinished, await filesIn(unfinished)))
  if (known?.startsWith(COPY) && !isUntouched) await rm(join(place, '.git'))
  // Somebody may need what was written there.
  if (look(place)) await rename(place, isUntouched ? outdated : `${place}.written-${Date.now()}`)
  await mkdir(dirname(place), { recursive: true })
  await rename(unfinished, place)
}

/** All that git doesn't ignore; nothing outside of a repository. */
async function projectFiles(folder: string): Promise<readonly string[]> {
  const { root, within } = repositoryOf(folder)
  const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard', '--', `:(literal)${within || '.'}`]
  const files = splitNul(await readGit(root, list).catch(() => '')).map((file) => relative(within, file))
  return [...new Set(files)].filter((file) => isCopied(look(join(folder, file))))
}

/** What lies in a copy, without what the neighbour's repository ignores: some tools build it where it lies. */
async function withoutBuilt(neighbour: string, files: readonly string[], place: string): Promise<readonly string[]> {
  const copied = new Set(files)
  const present = await filesIn(place)
  const { root, within } = repositoryOf(neighbour)
  const input = present.flatMap((file) => (copied.has(file) ? [] : [join(within, file)])).join('\0')
  if (input === '') return present
  const { stdout } = await runGit(root, ['check-ignore', '--no-index', '-z', '--stdin'], { input })
  const built = new Set(splitNul(stdout))
  return present.filter((file) => !built.has(join(within, file)))
}

function repositoryOf(folder: string): { readonly root: string; readonly within: string } {
  let root = folder
  while (!existsSync(join(root, '.git')) && root !== dirname(root)) root = dirname(root)
  return { root, within: relative(root, folder) }
}

function isCopied(entry: Stats | undefined): boolean {
  return entry !== undefined && (entry.isFile() || entry.isSymbolicLink())
}

async function copyReadOnly(from: string, to: string): Promise<void> {
  try {
    const { mode, atime, mtime } = await lstat(from)
    if ((mode & constants.S_IFMT) === constants.S_IFLNK) return await symlink(await readlink(from), to)
    await copyFile(from, to, constants.COPYFILE_FICLONE)
    await utimes(to, atime, mtime)
    await chmod(to, mode & 0o555)
  } catch (error) {
    // Many programs make files for a moment only.
    if (look(from)) throw error
  }
}

const COPY = 'gitdir: none, for this is a copy'

/** Stands in place of a copy's git folder: git would look further up, and commit to the main checkout. */
async function copyNote(folder: string, files: readonly string[]): Promise<string> {
  const state: string[] = []
  for (const [index, file] of files.entries()) {
    // The core goes on meanwhile.
    if (index % 1000 === 999) await setImmediate()
    const entry = look(join(folder, file))
    state.push([file, entry?.size, entry?.isFile() && Math.round(entry.mtimeMs)].join(' '))
  }
  return `${COPY} ${sha256(state.sort().join('\n'))}\n`
}

async function filesIn(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
    .filter((file) => file !== '.git')
}

function look(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false })
}

const MOST_STRAYS = 1000

interface StrayFolder {
  readonly path: string
  /** Another one as soon as something in it changes. */
  readonly state: string
}

/**
 * What was written beside the worktrees, as if the neighbours were there. It belongs to no task and to no repository, and no
 * landing brings it anywhere.
 */
export async function strayFolders(checkout: string): Promise<readonly StrayFolder[]> {
  const strays: StrayFolder[] = []
  for (const path of placesOf(checkout)) {
    if (registration(checkout, path) || isCopy(path)) continue
    const files = outsideOfCopies(path).map((file) => relative(path, file))
    if (files.length > 0) strays.push({ path, state: await copyNote(path, files) })
  }
  return strays
}

/** For when a worktree is gone: after the last one, nobody needs the copies any more. */
export async function returnNeighbours(checkout: string): Promise<void> {
  const own = join(checkout, OWN_FOLDER)
  await copying(checkout, async () => {
    if (placesOf(checkout).some((path) => registration(checkout, path))) return
    const copies = copiesIn(own)
    for (const path of [join(checkout, NEW_COPY), ...copies]) await rm(path, { recursive: true, force: true })
    const around = copies.map(dirname).filter((path) => ![own, join(checkout, TASK_PLACES)].includes(path))
    for (const path of new Set([...around, ...placesOf(checkout)])) {
      if (outsideOfCopies(path).length === 0) await rm(path, { recursive: true })
    }
  })
}

/** Few builds name a neighbour that lies deeper. */
function copiesIn(folder: string, levels = 4): readonly string[] {
  if (isCopy(folder)) return [folder]
  return levels === 0 ? [] : foldersIn(folder).flatMap((inner) => copiesIn(inner, levels - 1))
}

/** The folders beside a worktree, with itself; but for those that are being removed. */
function placesOf(checkout: string): readonly string[] {
  return foldersIn(join(checkout, TASK_PLACES))
}

function foldersIn(folder: string): readonly string[] {
  if (!existsSync(folder)) return []
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(folder, name))
}

function isCopy(folder: string): boolean {
  return readIfExists(join(folder, '.git'))?.startsWith(COPY) ?? false
}

/** What lies in a folder, but not in the copies there. Of whole trees of packages the first files will do. */
function outsideOfCopies(folder: string, found: string[] = []): readonly string[] {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (found.length >= MOST_STRAYS) break
    const path = join(folder, entry.name)
    if (!entry.isDirectory()) found.push(path)
    else if (!isCopy(path)) outsideOfCopies(path, found)
  }
  return found
}
