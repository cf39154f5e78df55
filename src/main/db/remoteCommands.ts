/*
 * Keeps a row for each command of a device, found by device and command id together. addCommand
 * opens it as 'pending', checkpointCommand may store progress in it, and completeCommand closes it
 * as 'succeeded' or 'failed'. Results and errors are stored as JSON text, which lookupCommand
 * parses again.
 */
import { sql } from './open.ts'

type RemoteCommandStatus = 'pending' | 'succeeded' | 'failed' | 'interrupted'

/** What a phone has asked the desktop to change. The parameters themselves are never kept. */
export interface RemoteCommand {
  readonly commandId: string
  readonly deviceId: string
  readonly op: string
  readonly paramsHash: string
  readonly projectId: string | null
  readonly taskId: string | null
  readonly status: RemoteCommandStatus
  /** What the operation gave; until it has succeeded, how far it had come. */
  readonly result: unknown
  readonly error: unknown
  readonly createdAt: number
  readonly completedAt: number | null
}

type NewRemoteCommand = Pick<RemoteCommand, 'commandId' | 'deviceId' | 'op' | 'paramsHash' | 'projectId' | 'taskId'>

export function addCommand(command: NewRemoteCommand): void {
  const { commandId, deviceId, op, paramsHash, projectId, taskId } = command
  sql(
    `INSERT INTO remote_commands (command_id, device_id, op, params_hash, project_id, task_id, status, created_at)
     VALUES (?, ?, ?, ?, ?, ?, 'pending', ?)`,
  ).run(commandId, deviceId, op, paramsHash, projectId, taskId, Date.now())
}

export function lookupCommand(deviceId: string, commandId: string): RemoteCommand | undefined {
  const row = sql(
    `SELECT command_id AS commandId, device_id AS deviceId, op, params_hash AS paramsHash, project_id AS projectId,
       task_id AS taskId, status, result, error, created_at AS createdAt, completed_at AS completedAt
     FROM remote_commands WHERE device_id = ? AND command_id = ?`,
  ).get(deviceId, commandId) as RemoteCommand | undefined
  return row && { ...row, result: parsed(row.result), error: parsed(row.error) }
}

/** Notes how far a command has come. Work that outlives its command writes nothing over the outcome. */
export function checkpointCommand(deviceId: string, commandId: string, result: unknown): void {
  // The fallback to null matters: JSON.stringify(undefined) gives undefined instead of text. A
  // command that is closed or unknown matches no row, and the call passes silently.
  sql("UPDATE remote_commands SET result = ? WHERE device_id = ? AND command_id = ? AND status = 'pending'").run(
    JSON.stringify(result ?? null),
    deviceId,
    commandId,
  )
}

export function completeCommand(
  deviceId: string,
  commandId: string,
  outcome: { readonly result: unknown } | { readonly error: unknown },
): void {
  // The key decides, not its value: { error: undefined } still counts as failed and stores the
  // text 'null'. A failure writes only the error column, so the last checkpoint stays readable in
  // result.
  const [status, column, value] =
    'error' in outcome ? ['failed', 'error', outcome.error] : ['succeeded', 'result', outcome.result]
  sql(
    `UPDATE remote_commands SET status = ?, ${column} = ?, completed_at = ? WHERE device_id = ? AND command_id = ?`,
  ).run(status, JSON.stringify(value ?? null), Date.now(), deviceId, commandId)
}

/**
 * SQL NULL and the stored text 'null' both come out as null, so a result not yet written can't be
 * told from one that was null.
 */
function parsed(text: unknown): unknown {
  return typeof text === 'string' ? JSON.parse(text) : null
}
