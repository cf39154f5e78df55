import { setTimeout as delay } from 'node:timers/promises'
import { RemoteAccess, type RemoteAccessOptions } from '../../src/main/remote/connection.ts'
import { identityStore } from '../../src/main/remote/identity.ts'
import { createCrypto } from '../../src/main/remote/relay/crypto.ts'
import type { Peer } from '../../src/main/remote/relay/protocol.ts'
import type { PairingEvent, PhoneView, RemoteAccessStatus } from '../../src/shared/remoteAccess.ts'
import { next } from './relay/ends.ts'
import { TestPhone } from './relay/phone.ts'
import { TestRelay } from './relay/relay.ts'
import { makeFolder } from './repos.ts'

/** The desktop's whole end of remote access in the open database, with a relay on this machine. */
export async function startDesktop() {
  const [relay, crypto] = await Promise.all([TestRelay.start(), createCrypto()])
  const heard = { statuses: [] as string[], pairings: [] as PairingEvent[], devices: [] as readonly PhoneView[] }
  const user = { isActive: false }
  const storage = { isAvailable: true }
  const access = await startRemoteAccess(relay.url, makeFolder(), {
    isUserActive: () => user.isActive,
    onStatus: ({ state, errorCode }: RemoteAccessStatus) => heard.statuses.push(errorCode ?? state),
    onPairing: (event) => heard.pairings.push(event),
    onDevices: (devices) => (heard.devices = devices),
    isStorageAvailable: () => storage.isAvailable,
  })
  const phones: TestPhone[] = []
  return {
    relay,
    access,
    heard,
    user,
    storage,
    connected: () => connected(access),
    /** A phone that has scanned the code and talks. */
    async pair(): Promise<{ readonly phone: TestPhone; readonly desktop: Peer }> {
      const phone = new TestPhone(crypto, relay.url)
      phones.push(phone)
      const online = next(phone, 'connected')
      phone.start()
      await online
      const session = next(phone, 'session')
      const desktop = await phone.pair((await access.startPairing()).qrDataUrl)
      await session
      return { phone, desktop }
    },
    close() {
      access.stop()
      for (const phone of phones) phone.stop()
      relay.close()
    },
  }
}

type Callbacks = Pick<RemoteAccessOptions, 'isUserActive' | 'onStatus' | 'onPairing' | 'onDevices'>

const silent: Callbacks = {
  isUserActive: () => false,
  onStatus: () => undefined,
  onPairing: () => undefined,
  onDevices: () => undefined,
}

/** Connects to a relay, with an identity that is kept in the clear and a QR "image" that is the text itself. */
export async function startRemoteAccess(
  relayUrl: string,
  folder: string,
  options: Partial<Callbacks> & { readonly isStorageAvailable?: () => boolean } = {},
): Promise<RemoteAccess> {
  const { isStorageAvailable = () => true, ...callbacks } = options
  const access = new RemoteAccess({
    ...silent,
    ...callbacks,
    identity: identityStore(folder, {
      isEncryptionAvailable: isStorageAvailable,
      encryptString: (text) => Buffer.from(text),
      decryptString: (bytes) => Buffer.from(bytes).toString(),
    }),
    renderQr: async (text) => text,
  })
  access.setSettings({ enabled: true, terminal: true, relay: 'custom', customUrl: relayUrl })
  await connected(access)
  return access
}

async function connected(access: RemoteAccess): Promise<void> {
  while (access.getStatus().state !== 'connected') await delay(5)
}
