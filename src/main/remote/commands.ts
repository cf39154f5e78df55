import { sha256 } from '../base/digest.ts'
import { ServiceError } from '../base/errors.ts'
import { operationContext } from '../base/operationContext.ts'
import {
  checkpointCommand,
  claimCommand,
  completeCommand,
  lookupCommand,
  type RemoteCommand,
} from '../db/remoteCommands.ts'
import { type RemoteFailure, remoteError } from './errors.ts'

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
 * outcome, or learn how far the first attempt had come.
 */
export async function executeCommand(request: CommandRequest, run: () => unknown): Promise<RemoteResponse> {
  const { deviceId, commandId, op, params } = request
  const { projectId, taskId } = params as { readonly projectId?: unknown; readonly taskId?: unknown }
  const hash = paramsHash(op, params)
  const isNew = claimCommand({
    deviceId,
    commandId,
    op,
    paramsHash: hash,
    projectId: typeof projectId === 'string' ? projectId : null,
    taskId: typeof taskId === 'string' ? taskId : null,
  })
  if (!isNew) return repeated(request, hash)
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

function repeated({ deviceId, commandId, op }: CommandRequest, hash: string): RemoteResponse {
  const command = requireCommand(deviceId, commandId)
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

/** One text for all ways to write the same value: keys in the order of their code units, files by their digest. */
function canonical(value: unknown): string {
  if (value instanceof Uint8Array) return JSON.stringify({ sha256: sha256(value), bytes: value.byteLength })
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const entries = Object.entries(value)
    .filter(([, entry]) => entry !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return `{${entries.map(([key, entry]) => `${JSON.stringify(key)}:${canonical(entry)}`).join(',')}}`
}
