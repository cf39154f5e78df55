import { sql } from './open.ts'

/** Makes a phone hear of a task. A task that is gone can't be watched, nor can a phone that was removed watch. */
export function watchTask(taskId: string, deviceId: string): void {
  sql(
    `INSERT INTO remote_task_watches (task_id, device_id, created_at)
     SELECT tasks.id, remote_devices.id, ? FROM tasks, remote_devices
     WHERE tasks.id = ? AND remote_devices.id = ? AND remote_devices.revoked_at IS NULL
     ON CONFLICT(task_id, device_id) DO NOTHING`,
  ).run(Date.now(), taskId, deviceId)
}

/** The phones that watch the task or one of those that it has come from. */
export function taskWatchers(taskId: string): readonly string[] {
  const watchers = new Set<string>()
  const seen = new Set<string>()
  for (let id: string | null = taskId; id !== null && !seen.has(id);) {
    seen.add(id)
    for (const device of watchersOf(id)) watchers.add(device)
    id = parentOf(id)
  }
  return [...watchers]
}

function watchersOf(taskId: string): readonly string[] {
  return sql('SELECT device_id FROM remote_task_watches WHERE task_id = ? ORDER BY created_at, rowid')
    .pluck()
    .all(taskId) as string[]
}

function parentOf(taskId: string): string | null {
  const parent = sql('SELECT parent_id FROM tasks WHERE id = ?').pluck().get(taskId) as string | null | undefined
  return parent ?? null
}

export function endWatchesOf(deviceId: string): void {
  sql('DELETE FROM remote_task_watches WHERE device_id = ?').run(deviceId)
}
