import { sql } from './open.ts'
import { Table } from './table.ts'

/** A phone that is paired with this desktop, was once, or is half-way there. */
export interface RemoteDevice {
  readonly id: string
  readonly name: string
  /** May ask questions and hears of what happens. */
  readonly canRead: boolean
  /** May change things and use terminals. */
  readonly canControl: boolean
  /** The projects it may see; null for all of them. */
  readonly projectIds: readonly string[] | null
  readonly publicKey: string | null
  /** The relay on which it was paired. */
  readonly relayUrl: string | null
  /** Null until the pairing is complete. */
  readonly pairedAt: number | null
  readonly lastSeenAt: number | null
  /** Removed here, and the relay has not confirmed it yet. */
  readonly relayRevokePending: boolean
  /** The number of the last event that it was sent. */
  readonly eventSeq: number
  readonly revokedAt: number | null
  readonly createdAt: number
}

const SEEN_INTERVAL_MS = 30_000

const table = new Table<RemoteDevice>('remote_devices', {
  id: 'plain',
  name: 'plain',
  canRead: 'flag',
  canControl: 'flag',
  projectIds: 'json',
  publicKey: 'plain',
  relayUrl: 'plain',
  pairedAt: 'plain',
  lastSeenAt: 'plain',
  relayRevokePending: 'flag',
  eventSeq: 'plain',
  revokedAt: 'plain',
  createdAt: 'plain',
})

export function lookupDevice(id: string): RemoteDevice | undefined {
  return table.get(id)
}

export function allDevices(): readonly RemoteDevice[] {
  return table.list('TRUE ORDER BY rowid')
}

/** The phones that are paired and not removed, on any relay or on the given one. */
export function pairedDevices(relayUrl?: string): readonly RemoteDevice[] {
  const paired = "revoked_at IS NULL AND paired_at IS NOT NULL AND public_key <> ''"
  return relayUrl === undefined
    ? table.list(`${paired} ORDER BY rowid`)
    : table.list(`${paired} AND relay_url = ? ORDER BY rowid`, relayUrl)
}

/** Notes a phone before it is trusted. One that was here before keeps its name and its count of events. */
export function persistPin(peer: { readonly deviceId: string; readonly publicKey: string }, relayUrl: string): void {
  const { deviceId, publicKey } = peer
  sql(
    `INSERT INTO remote_devices (id, name, can_read, can_control, public_key, relay_url, created_at)
     VALUES (?, ?, 1, 1, ?, ?, ?)
     ON CONFLICT(id) DO UPDATE SET
       can_read = 1, can_control = 1, project_ids = NULL, public_key = excluded.public_key,
       relay_url = excluded.relay_url, created_at = excluded.created_at,
       paired_at = NULL, last_seen_at = NULL, revoked_at = NULL, relay_revoke_pending = 0`,
  ).run(deviceId, `Phone ${deviceId.slice(0, 6)}`, publicKey, relayUrl, Date.now())
}

export function completePin(id: string): void {
  const now = Date.now()
  table.update(id, { pairedAt: now, lastSeenAt: now }, 'revoked_at IS NULL')
}

export function markRevoked(id: string): void {
  table.update(id, { revokedAt: Date.now() })
}

/** Whether the relay still has to be told that the phone was removed. */
export function setRelayRevokePending(id: string, relayRevokePending: boolean): void {
  table.update(id, { relayRevokePending })
}

/** Every message of a phone comes by here: most of them write nothing. */
export function touchDevice(id: string): void {
  const now = Date.now()
  sql('UPDATE remote_devices SET last_seen_at = ? WHERE id = ? AND (last_seen_at IS NULL OR last_seen_at < ?)').run(
    now,
    id,
    now - SEEN_INTERVAL_MS,
  )
}

/** Numbers the next event to a phone. Phones drop each one whose number is not above all that they have seen. */
export function nextEventSeq(id: string): number {
  const seq = sql(
    'UPDATE remote_devices SET event_seq = event_seq + 1 WHERE id = ? AND revoked_at IS NULL RETURNING event_seq',
  )
    .pluck()
    .get(id)
  if (!Number.isSafeInteger(seq)) throw new Error('Device unavailable')
  return seq as number
}

/** A restored backup brings old numbers back; the phone tells how far it had come. */
export function raiseEventSeq(id: string, lastSeq: number): void {
  sql('UPDATE remote_devices SET event_seq = ? WHERE id = ? AND event_seq < ?').run(lastSeq, id, lastSeq)
}

export function renamePhone(id: unknown, name: unknown): void {
  const trimmed = typeof name === 'string' ? name.trim() : ''
  if (typeof id !== 'string' || trimmed === '' || trimmed.length > 80) throw new Error('Invalid device name')
  table.update(id, { name: trimmed })
}
