import { cancelChat } from '../chat/turns/service.ts'
import { getChatMessage } from '../db/chatMessages.ts'
import { markRevoked, setRelayRevokePending } from '../db/remoteDevices.ts'
import { clearPhonePresence } from './presence.ts'
import { killRemoteTerminals } from './terminal.ts'
import { chatRepliesFor, unwatchDevice } from './watches.ts'

/**
 * Takes a phone its rights at once, and ends what acts for it: its terminals, and the agent that it talks with. Its tasks
 * go on, for they wait for the user in Review. It stays on record, so that nothing it sends later is taken for a new phone's.
 */
export function revokeDevice(id: string): void {
  markRevoked(id)
  for (const messageId of chatRepliesFor(id)) {
    const reply = getChatMessage(messageId)
    if (reply) cancelChat(reply.projectId, messageId)
  }
  unwatchDevice(id)
  clearPhonePresence(id)
  killRemoteTerminals({ deviceId: id })
}

/** The same, when the relay is still to be told. */
export function localRevoke(id: string): void {
  revokeDevice(id)
  setRelayRevokePending(id, true)
}
