import Database from 'better-sqlite3'
import { join } from 'node:path'
import { asRecord, isRecord, listOf } from '../../shared/json.ts'
import type { RestorePreview } from '../../shared/types.ts'
import type { Db } from '../db/open.ts'
import { isManagedDir } from '../subscriptions/store.ts'
import { BackupError, readCounts, tableExists } from './contents.ts'

const ACCOUNTS_KEY = 'subscriptions.accounts'

/** Counts what the user gets back, once the database has proved sound. */
export function checkDatabase(file: string): RestorePreview['counts'] {
  try {
    return use(new Database(file, { readonly: true }), (db) => {
      const answer = db.pragma('integrity_check', { simple: true })
      if (answer !== 'ok') throw damaged(String(answer))
      if (!tableExists(db, 'projects') || !tableExists(db, 'tasks')) {
        throw new BackupError('The database in the backup is not an kIVO database.')
      }
      return readCounts(db)
    })
  } catch (error) {
    throw error instanceof BackupError ? error : damaged((error as Error).message)
  }
}

function damaged(detail: string): BackupError {
  return new BackupError(`The database in the backup is damaged (${detail}).`)
}

export interface Adaptation {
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
        for (const table of ['tasks', 'chat_messages']) moveAttachments(db, table, from, move)
      }
      adaptAccounts(db, move)
      return keepDevices ? 0 : removeDevices(db)
    })()
  })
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
export function movedPath(path: unknown, from: string, to: string): unknown {
  if (typeof path !== 'string' || !path.startsWith(from)) return path
  const rest = path.slice(from.length)
  return rest === '' || /^[/\\]/.test(rest) ? join(to, ...rest.split(/[/\\]+/)) : path
}

function moveAttachments(db: Db, table: string, from: string, move: (path: unknown) => unknown): void {
  const columns = db.pragma(`table_info(${table})`) as readonly { readonly name: string }[]
  if (!columns.some(({ name }) => name === 'attachments')) return
  const update = db.prepare(`UPDATE ${table} SET attachments = ? WHERE rowid = ?`)
  const rows = db
    .prepare(`SELECT rowid, attachments FROM ${table} WHERE instr(attachments, ?)`)
    .all(JSON.stringify(from).slice(1, -1)) as readonly { readonly rowid: number; readonly attachments: string }[]
  for (const { rowid, attachments } of rows) {
    const moved = listOf(parse(attachments)).map((entry) =>
      isRecord(entry) ? { ...entry, path: move(entry['path']) } : entry,
    )
    if (moved.length > 0) update.run(JSON.stringify(moved), rowid)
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

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text))
  } catch {
    return undefined
  }
}
