import { randomBytes } from 'node:crypto'
import { hostname, userInfo } from 'node:os'
import { entryAt } from '../base/paths.ts'
import type { RestorePreview } from '../../shared/types.ts'
import type { Db } from '../db/open.ts'
import { sha256 } from '../base/digest.ts'

// What a backup holds, by the names that the user-data folder and the archive share.

export const DB_FILE = 'kivo.db'
export const MANIFEST = 'manifest.json'
export const IDENTITY = 'remote-identity.enc'
export const DATA_DIRS = ['attachments', 'subscriptions'] as const

export const BACKUP_FORMAT = 'kivo-backup'

/** Working folders in the user-data folder, each followed by an id. */
export const TMP_PREFIX = '.backup-tmp-'
/** Names the unfinished archive, from within the working folder. Not part of the backup. */
export const PARTIAL_NOTE = 'partial'
export const STAGING_PREFIX = '.restore-staging-'

/** What the archive library reads at a time. It packs and unpacks each piece while everything else waits. */
export const PIECE_BYTES = 256 * 1024

/** What went wrong, in a sentence for the user. */
export class BackupError extends Error {
  constructor(message: string) {
    super(message)
    this.name = 'BackupError'
  }
}

interface BackupConfiguration {
  readonly userDataDir: string
  readonly appVersion: string
  /** Fails when the system's keychain can't be used. */
  readonly decrypt: (bytes: Uint8Array) => string | Promise<string>
}

let current: BackupConfiguration | undefined

export function configureBackup(configuration: BackupConfiguration): void {
  current = configuration
}

export function backupConfiguration(): BackupConfiguration {
  if (!current) throw new Error('Backup is not configured.')
  return current
}

export function randomId(): string {
  return randomBytes(8).toString('hex')
}

/** "YYYYMMDD-HHmmss" in local time. */
export function timestamp(date: Date): string {
  const [year, month, day, hour, minute, second] = [
    date.getFullYear(),
    date.getMonth() + 1,
    date.getDate(),
    date.getHours(),
    date.getMinutes(),
    date.getSeconds(),
  ].map((part) => String(part).padStart(2, '0'))
  return `${year}${month}${day}-${hour}${minute}${second}`
}

/** Links and missing files are none. */
export function isFile(path: string): boolean {
  return entryAt(path)?.isFile() ?? false
}

/** Tells whether two backups come from one user of one computer, and nothing about either. */
export function machineHint(): string {
  return sha256(`${hostname()}${userName()}`).slice(0, 16)
}

function userName(): string {
  try {
    return userInfo().username
  } catch {
    // A user id without an entry in the system's list of users.
    return ''
  }
}

export function readCounts(db: Db): RestorePreview['counts'] {
  const rows = (table: string): number =>
    tableExists(db, table) ? (db.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number) : 0
  return { projects: rows('projects'), tasks: rows('tasks'), chatMessages: rows('chat_messages') }
}

export function tableExists(db: Db, table: string): boolean {
  return db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table) !== undefined
}
