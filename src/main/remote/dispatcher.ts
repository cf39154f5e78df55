import type { AttachmentUpload } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { authorizeOperation, operationContext } from '../base/operationContext.ts'
import { executeCommand, type RemoteResponse } from './commands.ts'
import { deviceScope, requireDevice, requireProject } from './devices.ts'
import { invalid, remoteError } from './errors.ts'
import { findOperation } from './operations/table.ts'
import { type NamedPicture, UploadInbox } from './uploads.ts'
import { id, object, optional, string } from './validation.ts'

interface RemoteRequest {
  /** The phone whose secure session has brought the command; never a value out of the command. */
  readonly deviceId: string
  readonly requestId?: string
  /** Names a change, so that it is made only once. */
  readonly commandId?: string
  readonly op: string
  readonly params: unknown
}

const envelope = object({
  deviceId: id,
  requestId: optional(id),
  commandId: optional(id),
  op: string(80, { notBlank: true }),
  params: (value: unknown): unknown => value,
})

/**
 * Does what a paired phone asks for, with the pictures that it has sent. Never rejects: every outcome is an answer for
 * the phone.
 */
export async function dispatch(request: RemoteRequest, uploads = new UploadInbox()): Promise<RemoteResponse> {
  try {
    return await answer(request, uploads)
  } catch (error) {
    return { ok: false, error: remoteError(error) }
  }
}

/** Nothing waits before the operation itself does: what a phone types arrives in the order it was typed. */
async function answer(request: RemoteRequest, uploads: UploadInbox): Promise<RemoteResponse> {
  authorizeOperation()
  const { deviceId, commandId, op, params: sent } = envelope(request)
  requireDevice(deviceId)
  const operation = findOperation(op)
  if (!operation) return invalid('Unknown or unavailable operation.')
  const permission = operation.kind === 'query' ? 'read' : 'control'
  const device = requireDevice(deviceId, permission)
  const { params, authorize, run } = operation.prepare(sent)

  const perform = (images: readonly AttachmentUpload[] = []): unknown => {
    authorizeOperation()
    return run(requireDevice(deviceId, permission), images)
  }
  const carryOut = async (): Promise<RemoteResponse> => {
    if (operation.kind !== 'mutation') return { ok: true, result: (await perform()) ?? null }
    if (commandId === undefined) return invalid('A mutation requires commandId.')
    authorize(device)
    return executeCommand({ deviceId, commandId, op, params }, () => {
      const { images: named = [] } = params as { readonly images?: readonly NamedPicture[] }
      const images = uploads.take(deviceId, named)
      return () => perform(images)
    })
  }
  const scope = { authorize: () => authorize(requireDevice(deviceId, permission)) }
  const response = await operationContext.run(scope, carryOut)

  // The change may have taken away what the operation asks for, such as a repository: that makes it no failure.
  const present = requireDevice(deviceId, permission)
  if ('projectId' in params && typeof params.projectId === 'string') requireProject(present, params.projectId)
  if (deviceScope(present) !== deviceScope(device)) {
    throw new ServiceError('forbidden', 'Device permissions changed. Refresh the state.')
  }
  return response
}
