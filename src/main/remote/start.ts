import { handleRequest, isOnline, isUserActive, onPower, secureStorage } from '../../platform/shell.ts'
import type { RemoteAccessVerb } from '../../shared/api.ts'
import { CHANNELS } from '../../shared/channels.ts'
import { tellWindows } from '../ipc/serve.ts'
import { RemoteAccess } from './connection.ts'
import { identityStore } from './identity.ts'

const ONLINE_CHECK_MS = 5000

/** Opens the settings' way to remote access, and the line to the relay if they want one. Gives back what ends it. */
export function startRemoteAccess(userData: string): () => void {
  const access = new RemoteAccess({
    identity: identityStore(userData, secureStorage),
    isUserActive,
    onStatus: tellWindows('remoteAccess', 'onStatus'),
    onPairing: tellWindows('remoteAccess', 'onPairing'),
    onDevices: tellWindows('remoteAccess', 'onDevices'),
  })
  answerSettings(access)
  const stopHearing = onPower((event) => access[event]())
  let online = isOnline()
  const timer = setInterval(() => {
    const before = online
    online = isOnline()
    if (online && !before) access.networkRestored()
  }, ONLINE_CHECK_MS)
  access.start().catch((error: unknown) => console.error('Remote access could not start', error))
  return () => {
    stopHearing()
    clearInterval(timer)
    access.stop()
  }
}

/** The window hears two sentences at most: what went wrong shows in the status. Also answers while the application quits. */
function answerSettings(access: RemoteAccess): void {
  const answers: Readonly<Record<RemoteAccessVerb, (first: never, second: never) => unknown>> = {
    getSettings: () => access.getSettings(),
    setSettings: (settings: unknown) => access.setSettings(settings),
    getStatus: () => access.getStatus(),
    retry: () => access.retry(),
    startPairing: () => access.startPairing(),
    cancelPairing: (handle: string) => access.cancelPairing(handle),
    listDevices: () => access.listDevices(),
    renameDevice: (id: unknown, name: unknown) => access.renameDevice(id, name),
    removeDevice: (id: string) => access.removeDevice(id),
    resetIdentity: () => access.resetIdentity(),
  }
  for (const [verb, answer] of Object.entries(answers)) {
    handleRequest(CHANNELS[`remoteAccess.${verb as RemoteAccessVerb}`], async (_sender, first, second) => {
      try {
        return await answer(first as never, second as never)
      } catch (error) {
        if (error instanceof Error && error.message === 'invalid_url') throw error
        console.warn(`Remote access refused "${verb}"`, error)
        throw new Error('remote_access_failed', { cause: error })
      }
    })
  }
}
