import {
  closeSync,
  existsSync,
  fstatSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
} from 'node:fs'
import { endianness } from 'node:os'
import { dirname, join } from 'node:path'
import { entryAt, isFolder } from '../base/paths.ts'
import { look, lookInside } from '../git/checkoutFiles.ts'
import { ignoreFromWithin } from '../git/worktrees/worktrees.ts'
import type { ChangeRecord } from '../../shared/types.ts'
import { bundleFolder, rootOf } from './bundle.ts'
import { OWN_FOLDER, resolveStorageRoot, writePrivateJson } from './storage.ts'
import { assertSafeAncestors, makeRoom, replace } from './replaceFile.ts'
import type { TurnCheckpoint } from './types.ts'
import type { Keeper } from './undone.ts'

// A server goes on writing into its database whatever an agent does beside it. A copy of a file in use is torn, and an old
// one in its place would swallow all that the server writes from then on. So a database is not copied, but gets a second
// name for as long as a turn lasts: when the agent deletes it, that very file comes back.

const BEGINNING = 'SQLite format 3\0'
/** Its size is a multiple of the smallest page. */
const PAGE = 512
const ADDED_FILE = /-(?:wal|shm|journal)$/
/** What comes back with a database. A journal of then would take back what was written after it. */
const PARTS = ['', '-wal', '-shm']
/** Files looked at in one go, before other work gets its turn. */
const BATCH = 2000

export interface KeptDatabase {
  /** Relative to the root. */
  readonly path: string
  /** Its second name; those of the files beside it end as theirs do. */
  readonly link: string
  /** Changes with everything that is written. */
  readonly state: string
}

/** Some disks know no second names, and a turn that is over has taken them away. */
const hasLink = ({ link }: KeptDatabase): boolean => existsSync(link)

/** The database that a file belongs to: the file itself, or the one beside it whose latest changes it holds. */
export function databaseOf(root: string, path: string): string | undefined {
  return [path, path.replace(ADDED_FILE, '')].find((place) => isDatabase(root, place))
}

function isDatabase(root: string, path: string): boolean {
  try {
    // Most files are told by that alone.
    const entry = look(root, path)
    if (!entry?.isFile() || entry.size === 0 || entry.size % PAGE !== 0 || !lookInside(root, path)) return false
    const file = openSync(join(root, path), 'r')
    try {
      const start = Buffer.alloc(BEGINNING.length)
      readSync(file, start, 0, start.length, 0)
      return start.toString('latin1') === BEGINNING
    } finally {
      closeSync(file)
    }
  } catch {
    // Nobody can read it, or it is just being deleted.
    return false
  }
}

/** Those of the files that are databases. */
export async function findDatabases(root: string, paths: readonly string[]): Promise<readonly string[]> {
  const found: string[] = []
  for (const [position, path] of paths.entries()) {
    if (position % BATCH === BATCH - 1) await new Promise(setImmediate)
    if (isDatabase(root, path)) found.push(path)
  }
  return found
}

/** Tells the files of these databases. */
export function belongsTo(databases: Iterable<string>): (path: string) => boolean {
  const known = new Set(databases)
  return (path) => known.has(path) || known.has(path.replace(ADDED_FILE, ''))
}

/** The databases of one repository or folder. */
interface Notes {
  readonly root: string
  readonly databases: readonly KeptDatabase[]
}

const NOTES = /^databases-.*\.json$/
const notesFile = (folder: string, id: string): string => join(folder, `databases-${id}.json`)

function readNotes(file: string): Notes {
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as Notes) : { root: '', databases: [] }
}

/** Gives databases their second names, in the folder of a turn. Answers which of them can have none. */
export function keepDatabases(root: string, paths: readonly string[], folder: string, id: string): readonly string[] {
  if (paths.length === 0) return []
  // A file can't have names on two disks.
  const isElsewhere = lstatSync(root).dev !== lstatSync(folder).dev
  const links = join(isElsewhere ? join(root, OWN_FOLDER) : folder, `databases-${id}`)
  const databases = paths.map((path, at): KeptDatabase => ({
    path,
    link: join(links, String(at)),
    state: stateOf(root, path),
  }))
  // First, for the next start has to find what a killed core has linked.
  writePrivateJson(notesFile(folder, id), { root, databases } satisfies Notes)
  if (isElsewhere) ignoreFromWithin(root)
  mkdirSync(links, { recursive: true, mode: 0o700 })
  return databases.filter((database) => !linkParts(root, database)).map(({ path }) => path)
}

function linkParts(root: string, { path, link }: KeptDatabase): boolean {
  try {
    for (const part of PARTS) if (look(root, path + part)) linkSync(join(root, path + part), link + part)
    return true
  } catch (error) {
    // A server may end just now, and its files with it.
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}

function stateOf(root: string, path: string): string {
  const entries = ['', '-wal'].map((part) => look(root, path + part))
  return entries.map((entry) => `${entry?.size} ${entry?.mtimeMs}`).join()
}

/** The databases that were there when the turn began, by their paths. */
export function keptDatabases(checkpoint: TurnCheckpoint): ReadonlyMap<string, KeptDatabase> {
  const { databases } = readNotes(notesFile(bundleFolder(checkpoint), checkpoint.id))
  return new Map(databases.map((database) => [database.path, database]))
}

/** The second names of all databases of the turn: one can have been moved into another repository. */
function linksOf(checkpoint: TurnCheckpoint): readonly string[] {
  return allNotes(bundleFolder(checkpoint)).flatMap(({ databases }) => databases.map(({ link }) => link))
}

interface DatabaseChanges {
  /** Of those that are gone, or have been moved. */
  readonly changes: readonly ChangeRecord[]
  readonly written: readonly string[]
  /** Those in whose places others stand. */
  readonly replaced: readonly KeptDatabase[]
}

/** What has become of the databases since. `present` are those that are there now. */
export function databaseChanges(checkpoint: TurnCheckpoint, present: ReadonlySet<string>): DatabaseChanges {
  const { repo } = checkpoint
  const root = rootOf(checkpoint)
  const kept = keptDatabases(checkpoint)
  const links = linksOf(checkpoint)
  const moved = [...present].filter((path) => !kept.has(path) && links.some((link) => isStillThere(root, path, link)))
  const left = [...kept.values()].filter(hasLink).filter(({ path, link }) => !isStillThere(root, path, link))
  const replaced = left.filter(({ path }) => isDatabase(root, path))
  const lost = left.filter((database) => !replaced.includes(database)).map(({ path }) => path)
  const isWritten = (path: string): boolean => {
    const before = kept.get(path)
    return before ? !left.includes(before) && before.state !== stateOf(root, path) : !moved.includes(path)
  }
  return {
    changes: [
      ...moved.map((path) => ({ repo, path, status: 'added' }) as const),
      ...lost.map((path) => ({ repo, path, status: lookInside(root, path) ? 'modified' : 'deleted' }) as const),
    ],
    written: [...new Set([...kept.keys(), ...present])].filter(isWritten),
    replaced,
  }
}

/** Whether the path leads to the file that has this second name. */
function isStillThere(root: string, path: string, link: string): boolean {
  const [entry, kept] = [lookInside(root, path), entryAt(link)]
  return entry !== undefined && entry.ino === kept?.ino && entry.dev === kept.dev
}

/** Keeps the database that stood at the path where Undo keeps what it takes away. */
export function keepDatabase(path: string, link: string, keeper: Keeper): void {
  for (const part of PARTS) if (existsSync(link + part)) keeper.keep(path + part, link + part)
}

/** What an Undo does about one database. */
export interface DatabaseStep {
  readonly change: ChangeRecord
  readonly root: string
  readonly link: string
}

/** Undefined for a change of an ordinary file. */
export function databaseStep(change: ChangeRecord, checkpoint: TurnCheckpoint | undefined): DatabaseStep | undefined {
  if (!checkpoint) return undefined
  const root = rootOf(checkpoint)
  const link =
    change.status === 'added'
      ? linksOf(checkpoint).find((each) => isStillThere(root, change.path, each))
      : keptDatabases(checkpoint).get(change.path)?.link
  return link === undefined ? undefined : { change, root, link }
}

/** Puts the file itself back, so that a server that has it open goes on in it. */
export async function restoreDatabase({ change, root, link }: DatabaseStep, keeper: Keeper): Promise<void> {
  const { path, status } = change
  const target = join(root, path)
  if (status === 'added') {
    for (const part of PARTS) if (isStillThere(root, path + part, link + part)) rmSync(target + part)
    return
  }
  if (isStillThere(root, path, link)) return
  // A server may be writing into that one.
  if (isDatabase(root, path)) return keepDatabase(target, link, keeper)
  assertSafeAncestors(root, path)
  makeRoom(root, path)
  // The database itself comes last: it is not read without its latest changes.
  const parts = isOutdated(link) ? [''] : PARTS.toReversed()
  for (const part of PARTS.slice(1)) {
    const isOwn = parts.includes(part) && isStillThere(root, path + part, link + part)
    if (!isOwn && look(root, path + part)) keeper.move(target + part)
  }
  for (const part of parts) {
    if (!existsSync(link + part) || isStillThere(root, path + part, link + part)) continue
    await replace(target + part, keeper, (temporary) => linkSync(link + part, temporary))
  }
}

/** Takes the second names away, of a turn that is over, from all databases that still are where they were. */
export function releaseDatabases(folder: string): void {
  for (const { root, databases } of allNotes(folder)) {
    for (const { path, link } of databases) if (isStillThere(root, path, link)) removeLink(link)
    if (!databases.some(hasLink)) removeLinks(databases)
  }
}

/** The same for all turns, when none is at work. */
export function releaseAllDatabases(): void {
  const root = resolveStorageRoot()
  for (const name of existsSync(root) ? readdirSync(root) : []) releaseDatabases(join(root, name))
}

/** Takes all second names away, before the turn's folder goes. */
export function forgetDatabases(folder: string): void {
  for (const { databases } of allNotes(folder)) removeLinks(databases)
}

/** With their folder, which can lie in the project. */
function removeLinks(databases: readonly KeptDatabase[]): void {
  for (const folder of new Set(databases.map(({ link }) => dirname(link)))) {
    rmSync(folder, { recursive: true, force: true })
  }
}

function allNotes(folder: string): readonly Notes[] {
  const names = isFolder(folder) ? readdirSync(folder).filter((name) => NOTES.test(name)) : []
  return names.map((name) => readNotes(join(folder, name)))
}

function removeLink(link: string): void {
  for (const part of PARTS) rmSync(link + part, { force: true })
}

/** Of a log: its head, and what stands before each page. */
const LOG_HEAD = 32
const FRAME_HEAD = 24

/**
 * Whether the log was closed, and the database has gone on without it: it would take back what was written since. One that is
 * still in use agrees with the database, or has pages that are not in there yet.
 */
function isOutdated(link: string): boolean {
  if (!existsSync(`${link}-wal`) || !existsSync(`${link}-shm`)) return false
  const index = readFileSync(`${link}-shm`)
  if (index.length < 100) return false
  const number = endianness() === 'LE' ? 'readUInt32LE' : 'readUInt32BE'
  const [written, taken] = [index[number](16), index[number](96)]
  if (taken < written) return false
  const log = readFileSync(`${link}-wal`)
  if (log.length < LOG_HEAD) return false
  const size = log.readUInt32BE(8)
  const pages = new Map<number, number>()
  let count = 0
  for (let at = LOG_HEAD; at + FRAME_HEAD + size <= log.length; at += FRAME_HEAD + size) {
    if (!log.subarray(at + 8, at + 16).equals(log.subarray(16, 24))) break
    pages.set(log.readUInt32BE(at), at + FRAME_HEAD)
    count = log.readUInt32BE(at + 4) || count
  }
  const database = openSync(link, 'r')
  try {
    const page = Buffer.alloc(size)
    const isInThere = ([number, at]: readonly [number, number]): boolean =>
      readSync(database, page, 0, size, (number - 1) * size) === size && page.equals(log.subarray(at, at + size))
    return pages.size > 0 && (fstatSync(database).size !== count * size || ![...pages].every(isInThere))
  } finally {
    closeSync(database)
  }
}
