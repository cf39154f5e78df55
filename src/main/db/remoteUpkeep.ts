import type { Database } from 'better-sqlite3'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** How long a phone may ask for what a notification was about. */
export const NOTIFICATION_LIFE_MS = 7 * DAY

/**
 * Forgets pairings that were begun and never finished, old notices to phones, and the outcomes of old commands, which may
 * hold texts that the user has deleted since. A phone that the relay still has to forget stays on record.
 */
export function purgeRemoteRecords(db: Database, now = Date.now()): void {
  const stale = 'public_key IS NOT NULL AND paired_at IS NULL AND relay_revoke_pending = 0 AND created_at < ?'
  const since = now - 10 * MINUTE
  db.prepare(`DELETE FROM remote_devices WHERE revoked_at IS NOT NULL AND ${stale}`).run(since)
  // The relay may have noted the phone before we could: it would keep a place there, and believe that it is paired.
  db.prepare(`UPDATE remote_devices SET revoked_at = ?, relay_revoke_pending = 1 WHERE ${stale}`).run(now, since)
  db.prepare('DELETE FROM remote_notifications WHERE created_at < ?').run(now - NOTIFICATION_LIFE_MS)
  db.prepare('DELETE FROM remote_commands WHERE completed_at < ?').run(now - 30 * DAY)
}
