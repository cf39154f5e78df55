import { markRevoked, setRelayRevokePending } from '../db/remoteDevices.ts'
import { clearPhonePresence } from './presence.ts'
import { killRemoteTerminals } from './terminal.ts'
import { unwatchDevice } from './watches.ts'

/** Takes a phone its rights at once. It stays on record, so that nothing it sends later is taken for a new phone's. */
export function revokeDevice(id: string): void {
  markRevoked(id)
  unwatchDevice(id)
  clearPhonePresence(id)
  killRemoteTerminals({ deviceId: id })
}

/** The same, when the relay is still to be told. */
export function localRevoke(id: string): void {
  revokeDevice(id)
  setRelayRevokePending(id, true)
}
