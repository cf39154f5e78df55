import type { PhoneView } from '../../shared/remoteAccess.ts'
import type { Project } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { getProject } from '../db/projects.ts'
import { lookupDevice, type RemoteDevice } from '../db/remoteDevices.ts'

type Permission = 'read' | 'control'

/** The phone as it stands now. Asked again after every wait: the user may have removed it meanwhile. */
export function requireDevice(id: string, permission?: Permission): RemoteDevice {
  const device = lookupDevice(id)
  if (!device || device.revokedAt !== null) throw new ServiceError('unauthorized', 'Unknown or revoked device.')
  const { canRead, canControl } = device
  if ((permission === 'read' && !canRead) || (permission === 'control' && !canControl)) {
    throw new ServiceError('forbidden', 'Device lacks the required permission.')
  }
  return device
}

export function allowsProject({ projectIds }: RemoteDevice, projectId: string): boolean {
  return projectIds === null || projectIds.includes(projectId)
}

export function requireProject(device: RemoteDevice, projectId: string): Project {
  if (!allowsProject(device, projectId)) throw new ServiceError('forbidden', 'Project is outside the device scope.')
  return getProject(projectId)
}

/** All that a phone may do, in one text: it changes with its rights and with nothing else. */
export function deviceScope({ id, canRead, canControl, projectIds }: RemoteDevice): string {
  return JSON.stringify([id, canRead, canControl, projectIds && [...new Set(projectIds)].sort()])
}

export function phoneView(device: RemoteDevice, relayUrl: string, hasSession: (id: string) => boolean): PhoneView {
  const { id, name, pairedAt, lastSeenAt } = device
  const otherRelay = device.relayUrl !== relayUrl
  return { id, name, pairedAt, lastSeenAt, online: !otherRelay && hasSession(id), otherRelay }
}
