import { existsSync, readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { sha256 } from '../../../base/digest.ts'
import { namesIn, readIfExists } from '../../../base/files.ts'
import { withLock } from '../../../base/locks.ts'
import { entryAt, inside, isFolder, targetAt } from '../../../base/paths.ts'
import { goWorkspaceFolders } from '../../../toolchain/goWorkspace.ts'
import { scanRepos, USUAL_DEPTH } from '../../repos.ts'
import { readGit, runGit, splitNul, TASK_PLACES } from '../../run.ts'
import { isCopy, lendCopy, OWN_FOLDER, removeCopies, stateOf } from './copies.ts'
import { pathsOutside } from './pathsOutside.ts'
import { registration } from '../validate.ts'

// A repository that is built together with others names them by their paths, "../common". From a task's worktree that leads
// to .kivo/worktrees/common, where a copy is lent.

/** Copies are made and returned one after the other. */
const copying = <T>(checkout: string, fn: () => Promise<T>): Promise<T> => withLock(`copies:${checkout}`, fn)

/** Of what git doesn't keep, more than this is data and not needed to build anything. */
const MOST_BYTES = 100_000_000
const MOST_FILES = 10_000

/**
 * Gives the places of the copies, which hold what the user has there now. They are named in `state`: the worktree, or for a guarded
 * task the main checkout, for its agents could name whatever they want to read.
 */
export async function lendNeighbours(checkout: string, worktree: string, state = worktree): Promise<readonly string[]> {
  const lent: string[] = []
  // Outer folders first: they bring the inner ones.
  const neighbours = await neighboursOf(checkout, state)
  for (const neighbour of [...neighbours.keys()].sort()) {
    const place = resolve(worktree, relative(checkout, neighbour))
    if (!isFree(checkout, place) || lent.some((outer) => inside(outer, place))) continue
    try {
      const files = await filesOf(neighbour, neighbours.get(neighbour)!)
      if (files.length === 0) continue
      const findBuilt = (others: readonly string[]): Promise<ReadonlySet<string>> => ignoredIn(neighbour, others)
      await copying(checkout, () => lendCopy(checkout, { from: neighbour, to: place, files, findBuilt }))
      lent.push(place)
    } catch (error) {
      console.warn('A neighbour could not be lent', error)
    }
  }
  return lent
}

function isFree(checkout: string, place: string): boolean {
  const own = join(checkout, OWN_FOLDER)
  if (!inside(own, place) || registration(checkout, place)) return false
  // Around the worktrees lies what is ours.
  return dirname(place) !== own || !existsSync(place) || isCopy(checkout, place)
}

/** Each with the paths by which it is named, also by another neighbour. */
async function neighboursOf(checkout: string, state: string): Promise<ReadonlyMap<string, readonly string[]>> {
  const found = new Map<string, string[]>()
  const add = async (paths: readonly string[]): Promise<void> => {
    for (const path of paths) {
      const neighbour = neighbourAround(checkout, path)
      if (inside(checkout, path) || inside(neighbour, checkout) || isPrivate(neighbour, path)) continue
      const named = found.get(neighbour)
      found.set(neighbour, [...(named ?? []), path])
      if (!named && existsSync(join(neighbour, '.git'))) await add(await pathsOutside(neighbour))
    }
  }
  await add([...goWorkspaceFolders(checkout), ...(await pathsOutside(checkout, state))])
  return found
}

/** The repository that the path lies in. Without one of its own, what lies there beside the checkout. */
function neighbourAround(checkout: string, path: string): string {
  const root = repositoryOf(path)
  if (root !== undefined && !inside(root, checkout)) return root
  const [beside = ''] = /^(?:\.\.\/)+[^/]+/.exec(relative(checkout, path)) ?? []
  return resolve(checkout, beside)
}

/** The user's own settings and secrets are lent to nobody: hidden folders, and files like ".env". */
function isPrivate(neighbour: string, path: string): boolean {
  if (existsSync(join(neighbour, '.git'))) return false
  const names = relative(dirname(neighbour), path).split('/')
  const folders = isFolder(path) ? names : names.slice(0, -1)
  return folders.some((name) => name.startsWith('.')) || basename(path).startsWith('.env')
}

function repositoryOf(path: string): string | undefined {
  if (existsSync(join(path, '.git'))) return path
  return path === dirname(path) ? undefined : repositoryOf(dirname(path))
}

/** All that git knows or would add, and what it ignores and somebody names. */
async function filesOf(neighbour: string, named: readonly string[]): Promise<readonly string[]> {
  const known = isFolder(neighbour) ? await projectFiles(neighbour) : []
  // Git may have refused to look there.
  if (known.length === 0 && existsSync(join(neighbour, '.git'))) return []
  const files = new Set(known)
  // Of what is no repository, all can be needed.
  for (const path of [neighbour, ...named, ...packageFolders(neighbour)]) {
    const name = relative(neighbour, path)
    const isKnown = (file: string): boolean => name === '' || file === name || file.startsWith(`${name}/`)
    if (known.some(isKnown)) continue
    for (const file of await looseFiles(path)) files.add(relative(neighbour, join(path, file)))
  }
  return [...files]
}

/** A package names the files that it consists of, and often git ignores them, for they are built. */
function packageFolders(neighbour: string): readonly string[] {
  const names = (readIfExists(join(neighbour, 'package.json')) ?? '').matchAll(/"(?:\.\/)?([\w-]+)\/?[^"]*"/g)
  return [...new Set(Array.from(names, ([, name = '']) => join(neighbour, name)))].filter(isFolder)
}

/**
 * What git doesn't keep. Nothing of a folder that holds too much, nor of hidden ones. Of the repositories in there, what git
 * knows: a course has one for each student.
 */
async function looseFiles(path: string): Promise<readonly string[]> {
  const repos = isFolder(path) ? (await scanRepos(path, USUAL_DEPTH)).filter((repo) => repo !== '.') : []
  const files: string[] = []
  let size = 0
  const add = (file: string): boolean => {
    if (repos.includes(file)) return true
    // The user may have put a link there.
    const entry = file === '' ? targetAt(path) : entryAt(join(path, file))
    const name = basename(join(path, file))
    if (entry?.isDirectory()) {
      if (name.startsWith('.') || name === 'node_modules') return true
      return namesIn(join(path, file)).every((inner) => add(join(file, inner)))
    }
    if (!entry?.isFile() || name.startsWith('.env')) return true
    size += entry.size
    return files.push(file) <= MOST_FILES && size <= MOST_BYTES
  }
  const found = add('') ? files : []
  for (const repo of repos) found.push(...(await projectFiles(join(path, repo))).map((file) => join(repo, file)))
  return [...new Set(found)]
}

/** With those of filled submodules, and ".git" for each repository itself; nothing outside of one, and no data beside it. */
async function projectFiles(folder: string): Promise<readonly string[]> {
  const root = repositoryOf(folder)
  if (root === undefined) return []
  const within = relative(root, folder)
  const list = [
    'ls-files',
    '-z',
    '-t',
    '--cached',
    '--others',
    '--exclude-standard',
    '--',
    `:(literal)${within || '.'}`,
  ]
  const listed = await readGit(root, list).catch(() => undefined)
  if (listed === undefined) return []
  const files = within === '' ? ['.git'] : []
  let room = MOST_BYTES
  // "? <path>" for what git doesn't keep, another letter for the rest.
  for (const record of new Set(splitNul(listed))) {
    // The core goes on meanwhile.
    if (files.length % 1000 === 999) await setImmediate()
    const name = relative(within, record.slice(2))
    const entry = entryAt(join(folder, name))
    if (record.startsWith('?') && entry?.isFile()) {
      if (entry.size > room) continue
      room -= entry.size
    }
    if (entry?.isFile() || entry?.isSymbolicLink()) files.push(name)
    else if (existsSync(join(folder, name, '.git'))) {
      files.push(...(await projectFiles(join(folder, name))).map((file) => join(name, file)))
    }
  }
  return files
}

/** Some tools build what they take up where it lies. What lies in no repository can be built as well. */
async function ignoredIn(neighbour: string, files: readonly string[]): Promise<ReadonlySet<string>> {
  const roots = files.map((file) => repositoryOf(dirname(join(neighbour, file))))
  const ignored = new Set(files.filter((_, at) => roots[at] === undefined))
  for (const root of new Set(roots)) {
    if (root === undefined) continue
    const input = files.flatMap((file, at) => (roots[at] === root ? relative(root, join(neighbour, file)) : []))
    const ask = ['check-ignore', '--no-index', '-z', '--stdin']
    const { stdout } = await runGit(root, ask, { input: input.join('\0') })
    for (const file of splitNul(stdout)) ignored.add(relative(neighbour, join(root, file)))
  }
  return ignored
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
  return placesOf(checkout).flatMap((path) => {
    const files = registration(checkout, path) ? [] : outsideOfCopies(checkout, path)
    const states = files.map((file) => `${file} ${stateOf(file)}`)
    return files.length === 0 ? [] : [{ path, state: sha256(states.sort().join('\n')) }]
  })
}

/** For when a worktree is gone: after the last one, nobody needs the copies any more. */
export async function returnNeighbours(checkout: string): Promise<void> {
  const kept = [OWN_FOLDER, TASK_PLACES].map((folder) => join(checkout, folder))
  await copying(checkout, async () => {
    if (placesOf(checkout).some((path) => registration(checkout, path))) return
    const around = (await removeCopies(checkout)).map(dirname).filter((path) => !kept.includes(path))
    for (const path of new Set([...around, ...placesOf(checkout)])) {
      if (existsSync(path) && outsideOfCopies(checkout, path).length === 0) rmSync(path, { recursive: true })
    }
  })
}

/** The folders beside a worktree, with itself; but for those that are being removed. */
function placesOf(checkout: string): readonly string[] {
  const places = join(checkout, TASK_PLACES)
  if (!existsSync(places)) return []
  return readdirSync(places, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(places, name))
}

/** What lies in a folder, but not in the copies there. Of whole trees of packages the first files will do. */
function outsideOfCopies(checkout: string, folder: string, found: string[] = []): readonly string[] {
  if (isCopy(checkout, folder)) return found
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (found.length >= MOST_STRAYS) break
    const path = join(folder, entry.name)
    if (entry.isDirectory()) outsideOfCopies(checkout, path, found)
    else if (!isCopy(checkout, path)) found.push(path)
  }
  return found
}
