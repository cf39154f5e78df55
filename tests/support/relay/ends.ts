/*
 * Sets up the two ends of a remote connection around a test relay. startEnds creates the relay and
 * both clients, makes each end known to the other and to the relay, and resolves once both report
 * a session. What the desktop's callbacks deliver collects in arrays that the returned object
 * shares, so a test can read them at any moment. The caller ends everything with close.
 */
import { type ClientEvents, RelayClient, type RelayClientOptions } from '../../../src/main/remote/relay/client.ts'
import { createCrypto, type CryptoSuite } from '../../../src/main/remote/relay/crypto.ts'
import { PairingClient } from '../../../src/main/remote/relay/pairing.ts'
import type { Peer } from '../../../src/main/remote/relay/protocol.ts'
import { PlatformSocket } from '../../../src/main/remote/relay/socket.ts'
import type { PairingResult } from '../../../src/shared/remoteAccess.ts'
import { TestPhone } from './phone.ts'
import { TestRelay } from './relay.ts'

export interface Desktop {
  readonly client: PairingClient
  readonly peer: Peer
  readonly stored: Peer[]
  readonly cancelled: string[]
  readonly results: { readonly handle: string; readonly result: PairingResult; readonly phoneId?: string }[]
}

/** A desktop as the remote-access service runs it, with short times. Its QR "image" is the text itself. */
export function makeDesktop(crypto: CryptoSuite, url: string, more: Partial<RelayClientOptions> = {}): Desktop {
  const identity = crypto.identity()
  const { deviceId, publicKey } = identity
  // The callbacks push into these very arrays. The spread in the return statement copies
  // references, so later pushes show up in the returned desktop too.
  const desktop = { peer: { deviceId, publicKey, role: 'desktop' as const }, stored: [], cancelled: [], results: [] }
  const { stored, cancelled, results }: Pick<Desktop, 'stored' | 'cancelled' | 'results'> = desktop
  const client = new PairingClient(
    {
      url,
      crypto,
      identity,
      WebSocket: PlatformSocket,
      pinnedPeers: [],
      onPin: async (peer) => void stored.push(peer),
      reconnectBaseMs: 20,
      ...more,
    },
    (event, phoneId) => void results.push({ ...event, ...(phoneId === undefined ? {} : { phoneId }) }),
    (phoneId) => void cancelled.push(phoneId),
    async (text) => text,
  )
  return { ...desktop, client }
}

export interface Ends {
  readonly relay: TestRelay
  readonly crypto: CryptoSuite
  readonly desktop: Desktop
  readonly phone: TestPhone
  readonly close: () => void
}

/** A desktop and a phone that know each other, with a session between them. */
export async function startEnds(more: Partial<RelayClientOptions> = {}): Promise<Ends> {
  const [relay, crypto] = await Promise.all([TestRelay.start(), createCrypto()])
  const phone = new TestPhone(crypto, relay.url)
  // The spread comes last, so a test that gives pinnedPeers of its own replaces the phone here.
  const desktop = makeDesktop(crypto, relay.url, { pinnedPeers: [phone.peer], ...more })
  await phone.pin(desktop.peer)
  // The relay forwards only between devices it holds as a pair, so this has to come before either
  // end connects.
  relay.introduce(desktop.peer, phone.peer)
  // The listeners must be in place before the clients start, because next hears only what is
  // emitted after it was called.
  const ready = Promise.all([next(desktop.client, 'session'), next(phone, 'session')])
  desktop.client.start()
  phone.start()
  await ready
  const close = (): void => {
    desktop.client.stop()
    phone.stop()
    relay.close()
  }
  return { relay, crypto, desktop, phone, close }
}

/** The next event of this kind, or the next that is as wanted. */
export function next<Event extends keyof ClientEvents>(
  client: RelayClient,
  event: Event,
  wanted: (value: ClientEvents[Event]) => boolean = () => true,
): Promise<ClientEvents[Event]> {
  return new Promise((resolve) => {
    const end = client.on(event, (value) => {
      if (!wanted(value)) return
      end()
      resolve(value)
    })
  })
}
