/*
 * Remembers under a random hint what a phone was notified of, and tells that phone when it asks
 * with the hint.
 */
import { randomBytes } from 'node:crypto'
import { sql } from './open.ts'
import { NOTIFICATION_LIFE_MS } from './remoteUpkeep.ts'

export type NotificationKind = 'review_requested' | 'task_completed' | 'task_failed' | 'input_required'

export interface RemoteNotification {
  readonly kind: NotificationKind
  readonly projectId: string
  readonly taskId: string
  readonly createdAt: number
}

/** Gives the hint by which the phone can ask for the rest. It is all that others learn of a notification. */
export function addNotification(deviceId: string, notification: Omit<RemoteNotification, 'createdAt'>): string {
  const { kind, projectId, taskId } = notification
  // 16 random bytes give 22 characters that need no escaping in a URL.
  const hint = randomBytes(16).toString('base64url')
  sql(
    'INSERT INTO remote_notifications (hint, device_id, kind, project_id, task_id, created_at) VALUES (?, ?, ?, ?, ?, ?)',
  ).run(hint, deviceId, kind, projectId, taskId, Date.now())
  return hint
}

/**
 * Gives undefined alike for an unknown hint, another device's hint and one older than
 * NOTIFICATION_LIFE_MS. Looking up deletes nothing, so a phone may ask again.
 */
export function findNotification(deviceId: string, hint: string): RemoteNotification | undefined {
  return sql(
    `SELECT kind, project_id AS projectId, task_id AS taskId, created_at AS createdAt
     FROM remote_notifications WHERE hint = ? AND device_id = ? AND created_at >= ?`,
  ).get(hint, deviceId, Date.now() - NOTIFICATION_LIFE_MS) as RemoteNotification | undefined
}
