import Database from 'better-sqlite3'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { asRecord, listOf } from '../../shared/json.ts'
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

interface Adaptation {
  /** The user-data folder of the computer that made the backup, or "". */
  readonly from: string
  readonly to: string
  /** Phones know the desktop by its identity; without it, none of them can connect again. */
  readonly keepDevices: boolean
}

/** Makes the database fit this computer. Gives the number of paired devices that had to go. */
export function adaptDatabase(file: string, { from, to, keepDevices }: Adaptation): number {
  return use(new Database(file), (db) => {
    db.pragma('journal_mode = DELETE')
    return db.transaction(() => {
      const move = (path: unknown): unknown => (from === '' ? path : movedPath(path, from, to))
      if (from !== '' && from !== to) {
        for (const [table, column] of NAMING_FILES) moveFiles(db, table, column, from, move)
      }
      adaptAccounts(db, move)
      leaveAgentFolders(db)
      return keepDevices ? 0 : removeDevices(db)
    })()
  })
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

/** A path below the old user-data folder as it is below the new one, whatever system it was written on. */
function movedPath(path: unknown, from: string, to: string): unknown {
  if (typeof path !== 'string' || !path.startsWith(from)) return path
  const rest = path.slice(from.length)
  return rest === '' || /^[/\\]/.test(rest) ? join(to, ...rest.split(/[/\\]+/)) : path
}

/** Where JSON names files by their full paths. */
const NAMING_FILES = [
  ['tasks', 'attachments'],
  ['tasks', 'request'],
  ['chat_messages', 'attachments'],
] as const

function moveFiles(db: Db, table: string, column: string, from: string, move: (path: unknown) => unknown): void {
  const columns = db.pragma(`table_info(${table})`) as readonly { readonly name: string }[]
  if (!columns.some(({ name }) => name === column)) return
  const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`)
  const rows = db
    .prepare(`SELECT rowid, ${column} AS json FROM ${table} WHERE instr(${column}, ?)`)
    .all(JSON.stringify(from).slice(1, -1)) as readonly { readonly rowid: number; readonly json: string }[]
  for (const { rowid, json } of rows) {
    // The user's own words stay as they are, even when they begin with a path.
    const moved = parse(json, (key, value) => (key === 'text' ? value : move(value)))
    if (moved !== undefined) update.run(JSON.stringify(moved), rowid)
  }
}

/** Agents are sent to an account's folder, and removing the account deletes it, so it can only be one of ours. */
function adaptAccounts(db: Db, move: (path: unknown) => unknown): void {
  if (!tableExists(db, 'app_settings')) return
  const text = db.prepare('SELECT value FROM app_settings WHERE key = ?').pluck().get(ACCOUNTS_KEY)
  if (text === undefined) return
  const stored = asRecord(parse(text))
  const accounts = listOf(stored['accounts'])
    .map((account) => ({ ...asRecord(account), configDir: move(asRecord(account)['configDir']) }))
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

function parse(text: unknown, change?: (key: string, value: unknown) => unknown): unknown {
  try {
    return JSON.parse(String(text), change)
  } catch {
    return undefined
  }
}
