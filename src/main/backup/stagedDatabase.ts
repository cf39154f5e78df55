import Database from 'better-sqlite3'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { asRecord, isRecord, listOf } from '../../shared/json.ts'
import type { RestorePreview } from '../../shared/types.ts'
import { migrate } from '../db/migrate.ts'
import { type Db, isFromNewerVersion } from '../db/open.ts'
import { probe } from '../base/processes.ts'
import { ACCOUNTS_KEY, isManagedDir } from '../accounts/store.ts'
import { PLANTED_SETTINGS_KEY } from '../chat/turns/agentFolders.ts'
import { BackupError, isFile, readCounts, tableExists } from './contents.ts'

const INTEGRITY_TIMEOUT_MS = 600_000

/** Counts what the user gets back, once the database has proved sound. */
export async function checkDatabase(file: string): Promise<RestorePreview['counts']> {
  const answer = await checkIntegrity(file)
  if (answer !== 'ok') throw damaged(answer)
  try {
    return use(new Database(file, { readonly: true }), (db) => {
      if (!tableExists(db, 'projects') || !tableExists(db, 'tasks')) {
        throw new BackupError('The database in the backup is not an kIVO database.')
      }
      // The next start would refuse it, when the live data has already been replaced.
      if (isFromNewerVersion(db)) {
        throw new BackupError('The database in the backup was written by a newer kIVO. Update kIVO to restore it.')
      }
      return readCounts(db)
    })
  } catch (error) {
    throw error instanceof BackupError ? error : damaged((error as Error).message)
  }
}

const INTEGRITY_CHECK = `
  const [library, file, abi] = process.argv.slice(1)
  if (process.versions.modules !== abi) process.exit(3)
  try {
    const db = new (require(library))(file, { readonly: true })
    process.stdout.write(db.pragma('integrity_check', { simple: true }))
  } catch (error) {
    process.stdout.write(error.message)
  }`

/** The check's exit code under another Node than ours, which fails to load our SQLite or crashes with it. */
const OTHER_NODE = 3

/** SQLite reads the whole file in one go, which would hold up everything else, so a process of its own does it. */
async function checkIntegrity(file: string): Promise<string> {
  const library = createRequire(import.meta.url).resolve('better-sqlite3')
  const args = ['-e', INTEGRITY_CHECK, library, file, process.versions.modules]
  const { code, stdout, stderr } = await probe(process.execPath, args, { timeoutMs: INTEGRITY_TIMEOUT_MS })
  if (code === OTHER_NODE) {
    throw new BackupError('Node has been updated since kIVO was started. Quit kIVO, start it again and then restore.')
  }
  return stdout || stderr.trim() || 'the check was stopped'
}

function damaged(detail: string): BackupError {
  return new BackupError(`The database in the backup is damaged (${detail}).`)
}

/** A folder of the computer that made the backup, or "", and what it is here. */
interface Move {
  readonly from: string
  readonly to: string
}

interface Adaptation {
  /** The user-data folder. */
  readonly data: Move
  readonly home: Move
  /** Phones know the desktop by its identity; without it, none of them can connect again. */
  readonly keepDevices: boolean
}

interface Adapted {
  /** Paired devices that had to go. */
  readonly removedDevices: number
  /** Where folders of projects should be and are not. */
  readonly missingProjects: readonly string[]
}

/** Makes the database fit this computer. */
export function adaptDatabase(file: string, { data, home, keepDevices }: Adaptation): Adapted {
  return use(new Database(file), (db) => {
    db.pragma('journal_mode = DELETE')
    return db.transaction(() => {
      const projects = projectPaths(db).map((from) => ({ from, to: placeHere(from, home) }))
      for (const move of [data, ...projects]) moveFiles(db, move)
      adaptAccounts(db, data)
      leaveAgentFolders(db)
      const missingProjects = projects.map(({ to }) => to).filter((path) => !existsSync(path))
      return { removedDevices: keepDevices ? 0 : removeDevices(db), missingProjects }
    })()
  })
}

function projectPaths(db: Db): readonly string[] {
  return db.prepare('SELECT DISTINCT path FROM projects').pluck().all() as readonly string[]
}

/** In the user's home folder here, unless the project is only in its old place. */
function placeHere(path: string, home: Move): string {
  const moved = movedPath(path, home)
  return existsSync(path) && !existsSync(moved) ? path : moved
}

// Whichever of the two databases has heard what a request did cost is right.
const ADD_REQUEST = `
  INSERT OR REPLACE INTO openrouter_requests
    (id, credential_id, week_start, model, reserved_units, actual_units, generation_id, created_at, finished_at, settled_at)
  SELECT @id, @credential_id, @week_start, @model, @reserved_units, @actual_units, @generation_id, @created_at, @finished_at, @settled_at
  WHERE NOT EXISTS (SELECT 1 FROM openrouter_requests WHERE id = @id AND actual_units IS NOT NULL)`

/**
 * Adds what hosted models have cost until now: the money is spent all the same, and counts against the week's limit.
 * A live database that is damaged, perhaps the very reason for the restore, does not hold it up.
 */
export function keepSpending(live: string, staged: string): void {
  if (!isFile(live)) return
  try {
    use(new Database(live, { readonly: true }), (from) =>
      use(new Database(staged), (into) => {
        // The backup may be older than the table.
        migrate(into)
        const add = into.prepare(ADD_REQUEST)
        into.transaction(() => {
          for (const request of from.prepare('SELECT * FROM openrouter_requests').iterate()) add.run(request)
        })()
      }),
    )
  } catch (error) {
    console.error('What hosted models have cost since the backup could not be kept', error)
  }
}

function use<T>(db: Db, work: (db: Db) => T): T {
  try {
    return work(db)
  } finally {
    db.close()
  }
}

function removeDevices(db: Db): number {
  const removed = ['remote_devices', 'remote_notifications', 'remote_task_watches'].map((table) =>
    tableExists(db, table) ? db.prepare(`DELETE FROM ${table}`).run().changes : 0,
  )
  return removed[0] ?? 0
}

/** A path in the old folder as it is in the new one, whatever system it was written on. */
function movedPath<T>(path: T, { from, to }: Move): T | string {
  if (from === '' || typeof path !== 'string' || !path.startsWith(from)) return path
  const rest = path.slice(from.length)
  return rest === '' || /^[/\\]/.test(rest) ? join(to, ...rest.split(/[/\\]+/)) : path
}

/** Where files and folders are named by their full paths: alone, or within JSON. */
const NAMING_FILES = [
  ['projects', 'path'],
  ['tasks', 'worktree_path'],
  ['tasks', 'attachments'],
  ['tasks', 'request'],
  ['chat_messages', 'attachments'],
] as const

function moveFiles(db: Db, move: Move): void {
  if (move.from === '' || move.from === move.to) return
  for (const [table, column] of NAMING_FILES) {
    const columns = db.pragma(`table_info(${table})`) as readonly { readonly name: string }[]
    if (!columns.some(({ name }) => name === column)) continue
    const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`)
    const rows = db
      .prepare(`SELECT rowid, ${column} AS value FROM ${table} WHERE instr(${column}, ?) OR instr(${column}, ?)`)
      .all(move.from, JSON.stringify(move.from).slice(1, -1)) as readonly {
      readonly rowid: number
      readonly value: string
    }[]
    for (const { rowid, value } of rows) {
      const json = parse(value)
      update.run(json === undefined ? movedPath(value, move) : JSON.stringify(movedWithin(json, move)), rowid)
    }
  }
}

/** The user's own words stay as they are, even when they begin with a path. */
function movedWithin(value: unknown, move: Move): unknown {
  if (Array.isArray(value)) return value.map((entry) => movedWithin(entry, move))
  if (!isRecord(value)) return movedPath(value, move)
  const entries = Object.entries(value).map(([key, entry]) => [
    movedPath(key, move),
    key === 'text' ? entry : movedWithin(entry, move),
  ])
  return Object.fromEntries(entries)
}

/** Agents are sent to an account's folder, and removing the account deletes it, so it can only be one of ours. */
function adaptAccounts(db: Db, data: Move): void {
  if (!tableExists(db, 'app_settings')) return
  const text = db.prepare('SELECT value FROM app_settings WHERE key = ?').pluck().get(ACCOUNTS_KEY)
  if (text === undefined) return
  const stored = asRecord(parse(text))
  const accounts = listOf(stored['accounts'])
    .map((account) => ({ ...asRecord(account), configDir: movedPath(asRecord(account)['configDir'], data) }))
    .filter(({ configDir }) => typeof configDir === 'string' && isManagedDir(configDir))
  db.prepare('UPDATE app_settings SET value = ? WHERE key = ?').run(
    JSON.stringify({ ...stored, accounts }),
    ACCOUNTS_KEY,
  )
}

/** Made during a reply, the backup would have all repositories that are new since, or on this computer, count as its work. */
function leaveAgentFolders(db: Db): void {
  if (!tableExists(db, 'app_settings')) return
  const update = "UPDATE app_settings SET value = json_set(value, '$.atWork', json('{}')) WHERE key = ?"
  db.prepare(update).run(PLANTED_SETTINGS_KEY)
}

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}
