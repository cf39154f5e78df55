import Database from 'better-sqlite3'
import { constants, copyFile, mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { entryAt } from '../base/paths.ts'
import { errorText } from '../../shared/texts.ts'
import type { BackupResult } from '../../shared/types.ts'
import { getDb } from '../db/open.ts'
import {
  BACKUP_FORMAT,
  backupConfiguration,
  BackupError,
  DATA_DIRS,
  DB_FILE,
  IDENTITY,
  isFile,
  machineHint,
  MANIFEST,
  PARTIAL_NOTE,
  PIECE_BYTES,
  randomId,
  readCounts,
  timestamp,
  TMP_PREFIX,
} from './contents.ts'

/** Pages of the database that are copied before other work gets its turn. */
const PAGES_AT_ONCE = 500

interface RunningBackup {
  readonly stop: AbortController
  readonly result: Promise<BackupResult>
}

let running: RunningBackup | undefined

/** Writes everything into one archive while the application goes on working. */
export async function createBackup(destPath: string): Promise<BackupResult> {
  if (running) throw new BackupError('A backup is already being created.')
  const stop = new AbortController()
  const result = writeBackup(resolve(destPath), stop.signal)
  running = { stop, result }
  try {
    return await result
  } finally {
    running = undefined
  }
}

/** Ends a backup that is being written and waits until nothing of it is left: an unfinished archive holds logins. */
export async function cancelBackup(): Promise<void> {
  running?.stop.abort()
  await running?.result.catch(() => undefined)
}

export function defaultBackupName(date = new Date()): string {
  return `kivo-backup-${timestamp(date).slice(0, -2)}.tar.gz`
}

/** The path that a backup is written to when the user has chosen this one. */
export function backupPath(path: string): string {
  return /\.(tar\.gz|tgz)$/i.test(path) ? path : `${path.replace(/\.gz$/i, '')}.tar.gz`
}

async function writeBackup(dest: string, signal: AbortSignal): Promise<BackupResult> {
  const work = join(backupConfiguration().userDataDir, `${TMP_PREFIX}${randomId()}`)
  const partial = `${dest}.partial`
  try {
    await mkdir(work, { mode: 0o700 })
    // Not loaded before somebody wants a backup: it would hold up every start.
    const { create } = await import('tar')
    const { createdAt, entries } = await gather(work, signal)
    await writeFile(join(work, PARTIAL_NOTE), partial)
    await rm(partial, { force: true })
    // Opened first: a stream that is stopped early could still create its file afterwards.
    const file = await open(partial, 'wx', 0o600)
    await pipeline(
      create({ cwd: work, gzip: true, portable: true, maxReadSize: PIECE_BYTES }, [MANIFEST, ...entries]),
      file.createWriteStream({ flush: true }),
      { signal },
    )
    await rename(partial, dest)
    return { path: dest, sizeBytes: (await stat(dest)).size, createdAt }
  } catch (error) {
    await rm(partial, { force: true })
    throw error instanceof BackupError ? error : new BackupError(`Backup failed: ${errorText(error)}`)
  } finally {
    await rm(work, { recursive: true, force: true })
  }
}

/** Copies all that belongs into the archive as it is now, with a manifest that lists it. */
async function gather(
  work: string,
  signal: AbortSignal,
): Promise<{ readonly createdAt: number; readonly entries: readonly string[] }> {
  const { userDataDir, appVersion } = backupConfiguration()
  const database = await copyDatabase(join(work, DB_FILE), signal)
  const entries: string[] = [DB_FILE]
  for (const name of DATA_DIRS) {
    const folder = join(userDataDir, name)
    if (!entryAt(folder)?.isDirectory()) continue
    await copyTree(folder, join(work, name), signal)
    entries.push(name)
  }
  if (isFile(join(userDataDir, IDENTITY))) {
    await copyFile(join(userDataDir, IDENTITY), join(work, IDENTITY))
    entries.push(IDENTITY)
  }
  const createdAt = Date.now()
  const manifest = {
    format: BACKUP_FORMAT,
    version: 1,
    createdAt,
    appVersion,
    platform: process.platform,
    machineHint: machineHint(),
    ...database,
    entries,
    userDataDir,
    homeDir: homedir(),
  }
  await writeFile(join(work, MANIFEST), JSON.stringify(manifest, null, 2))
  return { createdAt, entries }
}

async function copyDatabase(file: string, signal: AbortSignal): Promise<object> {
  await getDb().backup(file, {
    progress() {
      signal.throwIfAborted()
      return PAGES_AT_ONCE
    },
  })
  const copy = new Database(file)
  try {
    // The file must stand alone, without a log beside it.
    copy.pragma('journal_mode = DELETE')
    return { dbUserVersion: copy.pragma('user_version', { simple: true }), counts: readCounts(copy) }
  } finally {
    copy.close()
  }
}

/** Agents may be working with these files: what has gone in the meantime is no error, and locks are of no use later. */
async function copyTree(source: string, target: string, signal: AbortSignal): Promise<void> {
  await mkdir(target, { mode: 0o700 })
  for (const entry of await readdir(source, { withFileTypes: true }).catch(unlessMissing)) {
    signal.throwIfAborted()
    // A restore refuses the whole archive for one such name.
    if (entry.name.includes('\\')) continue
    const [from, to] = [join(source, entry.name), join(target, entry.name)]
    if (entry.isDirectory()) await copyTree(from, to, signal)
    else if (entry.isFile() && !/\.(lock|tmp)$/i.test(entry.name)) {
      await copyFile(from, to, constants.COPYFILE_FICLONE).catch(unlessMissing)
    }
  }
}

function unlessMissing(error: NodeJS.ErrnoException): [] {
  if (error.code !== 'ENOENT') throw error
  return []
}
