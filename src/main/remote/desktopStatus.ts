import { hostname } from 'node:os'
import { version } from '../../../package.json'
import type { RemoteDevice } from '../db/remoteDevices.ts'
import { currentSeq } from '../events.ts'
import { scopeEpoch } from './sync.ts'

export interface DesktopStatus {
  readonly online: true
  readonly desktopName: string
  readonly appVersion: string
  /** Together with the number a place in the stream of events, as in a snapshot. */
  readonly epoch: string
  readonly seq: number
}

export function desktopStatus(device: RemoteDevice): DesktopStatus {
  return {
    online: true,
    desktopName: hostname(),
    appVersion: version,
    epoch: scopeEpoch(device),
    seq: currentSeq(),
  }
}
