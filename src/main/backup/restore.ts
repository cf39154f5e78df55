import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { entryAt } from '../base/paths.ts'
import { asRecord, isRecord, listOf } from '../../shared/json.ts'
import { errorText } from '../../shared/texts.ts'
import {
  backupConfiguration,
  BackupError,
  DATA_DIRS,
  DB_FILE,
  IDENTITY,
  isFile,
  PARTIAL_NOTE,
  randomId,
  STAGING_PREFIX,
  timestamp,
  TMP_PREFIX,
} from './contents.ts'
import { keepSpending } from './stagedDatabase.ts'

// A restore happens between two runs of the application, when nobody uses the data. It can be killed at every step: the
// marker tells the next start what was begun, and only removing the marker makes the new data final.

const MARKER = 'restore-pending.json'
const PRE_RESTORE_PREFIX = 'pre-restore-'
/** Who tries one backup after the other may want the data from before the first. */
const KEPT_ASIDE_MS = 30 * 24 * 3_600_000
const CHECKPOINTS = 'checkpoints'

/** Moved away in this order. SQLite would replay an old log into another database. */
const LIVE = [DB_FILE, `${DB_FILE}-wal`, `${DB_FILE}-shm`, ...DATA_DIRS, CHECKPOINTS]
const RESTORED = [DB_FILE, ...DATA_DIRS, IDENTITY]

// Request

export function requestRestore(stagingId: string): void {
  const { userDataDir } = backupConfiguration()
  const stagingDir = stagingName(stagingId)
  if (!isFile(join(userDataDir, stagingDir, DB_FILE))) {
    throw new BackupError('The staged backup is gone. Choose the backup file again.')
  }
  writeMarker(userDataDir, { stagingDir, requestedAt: Date.now() })
}

/** A restore that was requested stays requested. */
export function cancelRestore(stagingId: string): void {
  const { userDataDir } = backupConfiguration()
  const stagingDir = stagingName(stagingId)
  if (readMarker(userDataDir)?.stagingDir === stagingDir) return
  rmSync(join(userDataDir, stagingDir), { recursive: true, force: true })
}

/** Removes every backup that was unpacked for a look, but for one whose restore was requested. */
export function cancelUnanswered(userDataDir = backupConfiguration().userDataDir): void {
  const pending = readMarker(userDataDir)?.stagingDir
  for (const name of readdirSync(userDataDir)) {
    if (name.startsWith(STAGING_PREFIX) && name !== pending) discard(join(userDataDir, name))
  }
}

function stagingName(stagingId: unknown): string {
  if (typeof stagingId !== 'string' || !/^[\da-f]{16}$/.test(stagingId)) throw new BackupError('Invalid restore id.')
  return `${STAGING_PREFIX}${stagingId}`
}

// Marker

interface Marker {
  readonly stagingDir: string
  readonly requestedAt: number
  /** Present as soon as a file may have been moved. */
  readonly moves?: Moves
}

interface Moves {
  /** The folder that takes the live data. */
  readonly setAside: string
  readonly out: readonly string[]
  readonly in: readonly string[]
}

type Rename = (from: string, to: string) => void

function writeMarker(userDataDir: string, marker: Marker, rename: Rename = renameSync): void {
  const path = join(userDataDir, MARKER)
  const unfinished = `${path}.${randomId()}.tmp`
  writeFileSync(unfinished, JSON.stringify(marker), { mode: 0o600, flush: true })
  rename(unfinished, path)
  reachDisk(userDataDir)
}

function reachDisk(folder: string): void {
  const opened = openSync(folder, 'r')
  try {
    fsyncSync(opened)
  } finally {
    closeSync(opened)
  }
}

/** Undefined unless the marker names a staging folder. */
function readMarker(userDataDir: string): Marker | undefined {
  let marker: unknown
  try {
    marker = JSON.parse(readFileSync(join(userDataDir, MARKER), 'utf8'))
  } catch {
    return undefined
  }
  const { stagingDir, requestedAt, moves } = asRecord(marker)
  if (typeof stagingDir !== 'string' || !/^\.restore-staging-[\da-f]{16}$/.test(stagingDir)) return undefined
  return { stagingDir, requestedAt: Number(requestedAt), ...(isRecord(moves) ? { moves: readMoves(moves) } : {}) }
}

function readMoves(moves: Readonly<Record<string, unknown>>): Moves {
  const named = (names: readonly string[], list: unknown): readonly string[] =>
    names.filter((name) => listOf(list).includes(name))
  return {
    setAside: String(moves['setAside']),
    out: named([...LIVE, IDENTITY], moves['out']),
    in: named(RESTORED, moves['in']),
  }
}

// Application

type RestoreOutcome =
  | { readonly status: 'none' }
  | { readonly status: 'failed'; readonly error: string }
  | { readonly status: 'applied'; readonly preRestoreDir: string }

/**
 * Replaces the live data by the staged backup, if the user has asked for it. A failure leaves the live data as it was.
 * Throws only while the data is neither the old nor the new: nothing may open the database then, for that would create
 * an empty one. The next start tries again.
 */
export function applyPendingRestore(userDataDir: string, rename: Rename = renameSync): RestoreOutcome {
  if (!exists(join(userDataDir, MARKER))) return { status: 'none' }
  const marker = readMarker(userDataDir)
  const staging = marker && join(userDataDir, marker.stagingDir)
  if (!marker || !staging || (!marker.moves && !isFile(join(staging, DB_FILE)))) {
    rmSync(join(userDataDir, MARKER))
    if (staging) discard(staging)
    console.error('Pending restore skipped: the staged backup is missing.')
    return { status: 'failed', error: 'The staged backup is missing.' }
  }

  if (!marker.moves) keepSpending(join(userDataDir, DB_FILE), join(staging, DB_FILE))
  const moves = marker.moves ?? planMoves(userDataDir, staging)
  const exchange = { live: userDataDir, staging, aside: join(userDataDir, moves.setAside), moves, rename }
  try {
    if (!marker.moves) writeMarker(userDataDir, { ...marker, moves }, rename)
    moveForward(exchange)
    rmSync(join(userDataDir, MARKER))
  } catch (error) {
    moveBack(exchange)
    rmSync(join(userDataDir, MARKER))
    discard(staging)
    discard(exchange.aside)
    console.error('Restore failed; kIVO starts with the original data.', error)
    return { status: 'failed', error: errorText(error) }
  }

  // A marker that a power failure brought back would undo the restore as soon as anything below is gone.
  reachDisk(userDataDir)
  discard(staging)
  // They belong to the replaced data and can be large.
  discard(join(exchange.aside, CHECKPOINTS))
  const oldestKept = setAsideName(Date.now() - KEPT_ASIDE_MS)
  for (const name of readdirSync(userDataDir)) {
    if (name.startsWith(PRE_RESTORE_PREFIX) && name < oldestKept) discard(join(userDataDir, name))
  }
  console.info(`Restored kIVO data from a backup; previous data kept in ${exchange.aside}`)
  return { status: 'applied', preRestoreDir: exchange.aside }
}

/** In the order of their names the oldest comes first. */
const setAsideName = (time: number): string => `${PRE_RESTORE_PREFIX}${timestamp(new Date(time))}`

function planMoves(userDataDir: string, staging: string): Moves {
  const base = setAsideName(Date.now())
  let setAside = base
  for (let count = 1; exists(join(userDataDir, setAside)); count += 1) setAside = `${base}-${count}`
  const restored = RESTORED.filter((name) => exists(join(staging, name)))
  // This computer's identity stays unless the backup brings its own.
  const replaced = restored.includes(IDENTITY) ? [...LIVE, IDENTITY] : LIVE
  return { setAside, out: replaced.filter((name) => exists(join(userDataDir, name))), in: restored }
}

interface Exchange {
  readonly live: string
  readonly staging: string
  readonly aside: string
  readonly moves: Moves
  readonly rename: Rename
}

/** Goes on from wherever an earlier start was killed: each file's place tells whether it was moved. */
function moveForward({ live, staging, aside, moves, rename }: Exchange): void {
  mkdirSync(aside, { recursive: true, mode: 0o700 })
  for (const name of moves.out) {
    if (!exists(join(aside, name))) rename(join(live, name), join(aside, name))
  }
  for (const name of moves.in) {
    if (!exists(join(live, name))) rename(join(staging, name), join(live, name))
  }
  reachDisk(aside)
  reachDisk(live)
}

/** Stops at the first failure, so that every file is still where the next start looks for it. */
function moveBack({ live, staging, aside, moves, rename }: Exchange): void {
  try {
    mkdirSync(staging, { recursive: true, mode: 0o700 })
    for (const name of moves.in.toReversed()) {
      const isOriginal = moves.out.includes(name) && !exists(join(aside, name))
      if (exists(join(live, name)) && !isOriginal) rename(join(live, name), join(staging, name))
    }
    for (const name of moves.out.toReversed()) {
      if (exists(join(aside, name))) rename(join(aside, name), join(live, name))
    }
    reachDisk(live)
  } catch (error) {
    const reason = (error as Error).message
    throw new Error(
      `A backup could be neither restored nor put aside (${reason}). Your previous data is kept in ${aside}; the next start tries again.`,
      { cause: error },
    )
  }
}

/** Removes what unfinished backups and restores have left behind. */
export function sweepBackupLeftovers(userDataDir: string): void {
  cancelUnanswered(userDataDir)
  for (const name of readdirSync(userDataDir)) {
    if (![TMP_PREFIX, `${MARKER}.`].some((prefix) => name.startsWith(prefix))) continue
    if (name.startsWith(TMP_PREFIX)) discardPartial(join(userDataDir, name, PARTIAL_NOTE))
    discard(join(userDataDir, name))
  }
}

/** An archive that a killed core has left unfinished beside the user's backups holds logins. */
function discardPartial(note: string): void {
  if (!isFile(note)) return
  const partial = readFileSync(note, 'utf8')
  if (partial.endsWith('.partial') && isFile(partial)) discard(partial)
}

/** What can't be removed only takes up room. */
function discard(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true })
  } catch (error) {
    console.error(`Could not remove ${path}`, error)
  }
}

/** A link counts as itself: the user may keep a folder on another disk. */
function exists(path: string): boolean {
  return entryAt(path) !== undefined
}
