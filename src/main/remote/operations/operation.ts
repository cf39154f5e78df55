import type { AttachmentUpload } from '../../../shared/types.ts'
import { assertTaskInProject } from '../../operations/tasks/access.ts'
import type { RemoteDevice } from '../../db/remoteDevices.ts'
import { requireProject } from '../devices.ts'
import { invalid } from '../errors.ts'
import { id, object, string, type Validator } from '../validation.ts'

/** A query needs the right to read, the others that to control. A mutation is carried out at most once. */
type OperationKind = 'query' | 'interactive' | 'mutation'

/** One thing that phones may ask for. */
export interface RemoteOperation {
  readonly kind: OperationKind
  /** Checks the parameters. Nothing has been looked at or done before that. */
  readonly prepare: (params: unknown) => PreparedOperation
}

interface PreparedOperation {
  readonly params: object
  /** Fails unless the project and the task are there for the phone, and whatever else the operation asks for. */
  readonly authorize: (device: RemoteDevice) => void
  /** With the pictures that the parameters name. */
  readonly run: (device: RemoteDevice, images: readonly AttachmentUpload[]) => unknown
}

export type Operations = Readonly<Record<string, RemoteOperation>>

// Parameters that many operations have in common

export const project = { projectId: id }
export const task = { ...project, taskId: id }
export const path = string(4096, { notBlank: true })
export const repository = { ...project, repoPath: path }

const define =
  (kind: OperationKind) =>
  <Params extends object>(
    validate: Validator<Params>,
    run: (params: Params, device: RemoteDevice, images: readonly AttachmentUpload[]) => unknown,
    authorize?: (params: Params, device: RemoteDevice) => void,
  ): RemoteOperation => ({
    kind,
    prepare: (input) => {
      const params = validate(input)
      return {
        params,
        authorize: (device) => {
          authorizeTarget(params, device)
          authorize?.(params, device)
        },
        run: (device, images) => run(params, device, images),
      }
    },
  })

export const query = define('query')
export const interactive = define('interactive')
export const mutation = define('mutation')

/** For every operation that names a project or a task. */
function authorizeTarget(params: object, device: RemoteDevice): void {
  const { projectId, taskId } = params as { readonly projectId?: unknown; readonly taskId?: unknown }
  if (typeof projectId === 'string') requireProject(device, projectId)
  if (typeof taskId !== 'string') return
  if (typeof projectId !== 'string') return invalid('A task requires a project.')
  assertTaskInProject(taskId, projectId)
}

export const nothing = object({})
