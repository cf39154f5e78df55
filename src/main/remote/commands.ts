import { sha256 } from '../base/digest.ts'
import { ServiceError } from '../base/errors.ts'
import { operationContext } from '../base/operationContext.ts'
import {
  addCommand,
  checkpointCommand,
  completeCommand,
  lookupCommand,
  type RemoteCommand,
} from '../db/remoteCommands.ts'
import { type RemoteFailure, remoteError } from './errors.ts'
import { UploadReference } from './uploads.ts'

/** What a phone may know of a command of its own. */
type RemoteCommandState = Pick<
  RemoteCommand,
  'commandId' | 'op' | 'status' | 'result' | 'error' | 'createdAt' | 'completedAt'
>

export type RemoteResponse =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly error: RemoteFailure; readonly state?: RemoteCommandState }

interface CommandRequest {
  readonly deviceId: string
  readonly commandId: string
  readonly op: string
  readonly params: object
}

/**
 * Carries out a change that a phone asks for at most once. Phones lose replies and ask again: they get the recorded
 * outcome, or learn how far the first attempt had come. `prepare` is for new commands only, and gives what they do. When
 * it fails, the command has not been made, and may come again.
 */
export async function executeCommand(request: CommandRequest, prepare: () => () => unknown): Promise<RemoteResponse> {
  const { deviceId, commandId, op, params } = request
  const { projectId, taskId } = params as { readonly projectId?: unknown; readonly taskId?: unknown }
  const hash = paramsHash(op, params)
  const known = lookupCommand(deviceId, commandId)
  if (known) return repeated(request, known, hash)
  const run = prepare()
  addCommand({
    deviceId,
    commandId,
    op,
    paramsHash: hash,
    projectId: typeof projectId === 'string' ? projectId : null,
    taskId: typeof taskId === 'string' ? taskId : null,
  })
  const checkpoint = (value: unknown): void => checkpointCommand(deviceId, commandId, value)
  return operationContext.run({ ...operationContext.current(), checkpoint }, async () => {
    let result: unknown
    try {
      result = (await run()) ?? null
    } catch (failure) {
      const error = remoteError(failure)
      completeCommand(deviceId, commandId, { error })
      return { ok: false, error }
    }
    completeCommand(deviceId, commandId, { result })
    return { ok: true, result }
  })
}

function repeated({ deviceId, commandId, op }: CommandRequest, command: RemoteCommand, hash: string): RemoteResponse {
  if (command.paramsHash !== hash || command.op !== op) {
    throw new ServiceError('conflict', 'Command id was already used with different parameters.')
  }
  const state = commandStatus(deviceId, commandId)
  switch (command.status) {
    case 'succeeded':
      return { ok: true, result: command.result }
    case 'failed':
      return { ok: false, error: command.error as RemoteFailure }
    case 'pending': {
      const message = 'Command is still pending. Query commands.status before taking further action.'
      return { ok: false, error: { code: 'pending', message }, state }
    }
    case 'interrupted': {
      const message = 'Command was interrupted. Query commands.status to reconcile its outcome.'
      return { ok: false, error: { code: 'interrupted', message }, state }
    }
  }
}

export function commandStatus(deviceId: string, commandId: string): RemoteCommandState {
  const { op, status, result, error, createdAt, completedAt } = requireCommand(deviceId, commandId)
  return { commandId, op, status, result, error, createdAt, completedAt }
}

export function requireCommand(deviceId: string, commandId: string): RemoteCommand {
  const command = lookupCommand(deviceId, commandId)
  if (!command) throw new ServiceError('not_found', 'Command not found.')
  return command
}

export function paramsHash(op: string, params: object): string {
  return sha256(canonical({ op, params }))
}

/** One text for all ways to write the same value: keys in the order of their code units, pictures by their digest. */
function canonical(value: unknown): string {
  if (value instanceof UploadReference) {
    return JSON.stringify({ sha256: Buffer.from(value.sha256, 'base64url').toString('hex'), bytes: value.size })
  }
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const entries = Object.entries(value)
    .filter(([, entry]) => entry !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return `{${entries.map(([key, entry]) => `${JSON.stringify(key)}:${canonical(entry)}`).join(',')}}`
}
