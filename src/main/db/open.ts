import Database from 'better-sqlite3'
import { mkdirSync, statfsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { holdEvents } from '../events.ts'
import { migrate, SCHEMA_VERSION } from './migrate.ts'

export type Db = Database.Database

/** SQLite's number for a file that can be cut when that is wanted. */
const INCREMENTAL = 2
const PAGES_AT_ONCE = 200
const PAUSE_MS = 10

let connection: Db | undefined
const statements = new Map<string, Database.Statement>()

/** Opens the database and brings a file of any earlier version up to date. */
export function initDb(userDataDir: string): Db {
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
  const db = new Database(join(userDataDir, 'kivo.db'))
  try {
    refuseForeign(db)
    // Only the first step that a new file sees can choose this.
    db.pragma(`auto_vacuum = ${INCREMENTAL}`)
    db.pragma('journal_mode = WAL')
    db.pragma('foreign_keys = ON')
    migrate(db)
  } catch (error) {
    db.close()
    throw error
  }
  connection = db
  statements.clear()
  return db
}

/** Before the first change to the file: what isn't ours, or not ours yet, stays as it is. */
function refuseForeign(db: Db): void {
  if (isFromNewerVersion(db)) {
    throw new Error(
      'A newer kIVO has written this database, and this one could damage it. Update kIVO and start again.',
    )
  }
  const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all()
  // The second is the first that a new file gets, and may be alone there after a start that was killed.
  if (tables.length > 0 && !tables.includes('projects') && !tables.includes('chat_conversations')) {
    throw new Error('The database kivo.db belongs to another program. Move it elsewhere and start again.')
  }
}

/** Every start gives the file the present version, so only a later kIVO can have left a higher one. */
export function isFromNewerVersion(db: Db): boolean {
  return Number(db.pragma('user_version', { simple: true })) > SCHEMA_VERSION
}

/**
 * Gives the disk what was deleted, little by little beside all other work. The disk may be full, and a large step would need
 * room itself.
 */
export async function giveBackRoom(): Promise<void> {
  const db = getDb()
  if (numberOf(db, 'auto_vacuum') !== INCREMENTAL) return writeAnew(db)
  const free = (): number => (db.open ? numberOf(db, 'freelist_count') : 0)
  for (let before = Infinity, left = free(); left > 0 && left < before; before = left, left = free()) {
    db.pragma(`incremental_vacuum(${PAGES_AT_ONCE})`)
    await delay(PAUSE_MS)
  }
  if (db.open) db.pragma('wal_checkpoint(TRUNCATE)')
}

/** An older file can't be cut before that. Everything waits meanwhile, so there must be more to win than to write. */
function writeAnew(db: Db): void {
  const [pages, free] = [numberOf(db, 'page_count'), numberOf(db, 'freelist_count')]
  const { bavail, bsize } = statfsSync(dirname(db.name))
  // It is written beside the file first, and then into its log.
  const needed = 2 * (pages - free) * numberOf(db, 'page_size')
  if (2 * free < pages || bavail * bsize < needed) return
  db.pragma(`auto_vacuum = ${INCREMENTAL}`)
  db.exec('VACUUM')
  db.pragma('wal_checkpoint(TRUNCATE)')
}

function numberOf(db: Db, pragma: string): number {
  return Number(db.pragma(pragma, { simple: true }))
}

export function getDb(): Db {
  if (!connection) throw new Error('Database not initialized')
  return connection
}

/**
 * The prepared statement of a text, prepared once: that costs more than most statements take to run.
 * `pluck` changes the statement itself, so a text is used either always with it or never.
 */
export function sql(text: string): Database.Statement {
  let statement = statements.get(text)
  if (!statement) {
    statement = getDb().prepare(text)
    statements.set(text, statement)
  }
  return statement
}

/**
 * All or nothing, also for the events that are published meanwhile: they wait for the outermost commit.
 * "immediate" takes the write lock before the first read. Inside another transaction the mode has no effect.
 */
export function transaction<T>(fn: () => T, mode: 'deferred' | 'immediate' = 'deferred'): T {
  return holdEvents(() => getDb().transaction(fn)[mode]())
}
