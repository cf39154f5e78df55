/*
 * Keeps at most one connection to the relay and reports its state, the phones and the results of
 * pairing through the callbacks in the options. Changes of settings, sleep, network or identity
 * tear the old connection down, and `#connect` then decides from the settings and flags whether to
 * open another. Opening has to wait for several things, so a counter tells a start whether it has
 * been overtaken. `#open` wires client, bridge, notifier and heartbeat together, while uploads and
 * waiting pushes belong to `RemoteAccess` and outlast a single connection. The device records in
 * the database are what the lists of phones are made from, and they are compared with the relay
 * after each connect.
 */
import type {
  PairingEvent,
  PairingOffer,
  PhoneView,
  RemoteAccessSettings,
  RemoteAccessStatus,
} from '../../shared/remoteAccess.ts'
import { getDb } from '../db/open.ts'
import {
  allDevices,
  completePin,
  lookupDevice,
  pairedDevices,
  persistPin,
  type RemoteDevice,
  renamePhone,
  setRelayRevokePending,
} from '../db/remoteDevices.ts'
import { purgeRemoteRecords } from '../db/remoteUpkeep.ts'
import { RemoteBridge } from './bridge.ts'
import { desktopStatus } from './desktopStatus.ts'
import { phoneView } from './devices.ts'
import type { IdentityStore } from './identity.ts'
import { type Notifier, startNotifier } from './notifications.ts'
import type { Pushes } from './pushQueue.ts'
import { ClientError } from './relay/client.ts'
import { createCrypto, type CryptoSuite } from './relay/crypto.ts'
import { PairingClient } from './relay/pairing.ts'
import { CLOSE, type Peer } from './relay/protocol.ts'
import type { RelaySocketConstructor } from './relay/socket.ts'
import { localRevoke, revokeDevice } from './revocation.ts'
import { DEFAULT_RELAY_URL, DEFAULT_SETTINGS, getSettings, relayUrl, saveSettings } from './settings.ts'
import { setRemoteTerminalSender } from './terminal.ts'
import { UploadInbox } from './uploads.ts'

const HEARTBEAT_MS = 20_000

type ErrorCode = NonNullable<RemoteAccessStatus['errorCode']>

/** After these the relay wants no more of us, until the user says otherwise. */
const FINAL_ERRORS: Readonly<Record<string, ErrorCode>> = {
  DEVICE_REVOKED: 'identity_revoked',
  CONNECTION_REJECTED: 'replaced',
}
/**
 * The same end can show as an error or as the code that closes the line; both tables lead to the
 * same error codes.
 */
const FINAL_CLOSES: Readonly<Record<number, ErrorCode>> = {
  [CLOSE.revoked]: 'identity_revoked',
  [CLOSE.replaced]: 'replaced',
}

export interface RemoteAccessOptions {
  readonly identity: IdentityStore
  /** Makes a picture of the text that a phone scans; a PNG unless told otherwise. */
  readonly renderQr?: (text: string) => Promise<string>
  /** Whether the user sits at the desktop, and needs no phone to tell. */
  readonly isUserActive: () => boolean
  readonly onStatus: (status: RemoteAccessStatus) => void
  readonly onPairing: (event: PairingEvent) => void
  readonly onDevices: (devices: readonly PhoneView[]) => void
}

/** All that belongs to one connection and ends with it. */
interface Connection {
  readonly url: string
  readonly client: PairingClient
  readonly bridge: RemoteBridge
  readonly notifier: Notifier
  readonly stop: () => void
}

/** The desktop's end of remote access: keeps the line to the relay as the settings want it, and the phones in order. */
export class RemoteAccess {
  readonly #options: RemoteAccessOptions
  #settings = DEFAULT_SETTINGS
  #status: RemoteAccessStatus = { state: 'disabled', relayUrl: DEFAULT_RELAY_URL }
  #connection: Connection | undefined
  /**
   * Kept from the first successful start on, and used again by later connections.
   */
  #crypto: CryptoSuite | undefined
  /** Rises whenever a connection ends: a start that was overtaken meanwhile gives up. */
  #generation = 0
  /**
   * Set by `#publish` and cleared only by `retry`. While it is set, `wake` shows it again instead
   * of connecting.
   */
  #finalError: ErrorCode | undefined
  #quitting = false
  #asleep = false
  /**
   * Handed to each new notifier, so a reconnect neither loses waiting pushes nor forgets when the
   * last one was sent.
   */
  readonly #pushes: Pushes = { lastSent: -Infinity, waiting: new Map() }
  readonly #uploads = new UploadInbox()

  constructor(options: RemoteAccessOptions) {
    this.#options = options
  }

  async start(): Promise<void> {
    try {
      this.#settings = getSettings()
    } catch {
      // The settings could not be read, so no connection is tried and the defaults stay in place.
      this.#publish('error', 'invalid_url')
      return
    }
    await this.#connect()
  }

  stop(): void {
    // Set before all else: from here on `wake` and `networkRestored` do nothing, and `#connect`
    // opens no line.
    this.#quitting = true
    this.#disconnect()
    this.#forgetAll()
    this.#publish('disabled')
  }

  getSettings(): RemoteAccessSettings {
    return this.#settings
  }

  setSettings(input: unknown): RemoteAccessSettings {
    // When saving throws, the old settings and the running line stay as they are.
    this.#settings = saveSettings(input)
    this.retry()
    return this.#settings
  }

  getStatus(): RemoteAccessStatus {
    return this.#status
  }

  retry(): void {
    this.#finalError = undefined
    this.#reconnect(true)
  }

  /** The computer goes to sleep. The phones see at once that the desktop is gone. */
  sleep(): void {
    this.#asleep = true
    this.#disconnect()
    this.#publish('disabled')
  }

  /** The computer has slept, and the line with it. */
  wake(): void {
    this.#asleep = false
    if (this.#quitting) return
    // `sleep` has published 'disabled' over the error. A desktop that was replaced shows
    // 'replaced' again after waking, and does not take the line back by itself.
    if (this.#finalError) this.#publish('error', this.#finalError)
    else this.#reconnect()
  }

  /** The user is back, and need not wait for the next attempt. */
  unlock(): void {
    if (!this.#asleep && this.#status.state !== 'connected') this.wake()
  }

  networkRestored(): void {
    // An error waits for the user. Any other state gets a new line, even 'connected', since the
    // old one may hang on the lost network.
    if (!this.#quitting && this.#status.state !== 'error') this.#reconnect()
  }

  // Phones

  async startPairing(): Promise<PairingOffer> {
    if (!this.#connection) throw new Error('pairing_failed')
    return this.#connection.client.startPairing()
  }

  cancelPairing(handle: string): void {
    this.#connection?.client.cancelPairing(handle)
  }

  listDevices(): readonly PhoneView[] {
    // Phones of all relays are listed, but only the present client can say who has a session;
    // without a connection nobody has.
    const client = this.#connection?.client
    return pairedDevices().map((device) =>
      phoneView(device, this.#status.relayUrl, (id) => client?.hasSession(id) ?? false),
    )
  }

  renameDevice(id: unknown, name: unknown): void {
    renamePhone(id, name)
    this.#publishDevices()
  }

  /** Its access ends at once, also when the relay can't be told before the next connection. */
  removeDevice(id: string): void {
    localRevoke(id)
    this.#forget(id)
    this.#publishDevices()
    const connection = this.#connection
    // The record is still there after the local revocation, and names the phone's relay. What
    // can't be told now is left to `#tellRemovals`.
    if (!connection?.client.connected || lookupDevice(id)?.relayUrl !== connection.url) return
    this.#revokeAtRelay(connection, id).catch(() => undefined)
  }

  /** The phones know the desktop by its identity: with a new one, each has to pair again. */
  async resetIdentity(): Promise<void> {
    try {
      // The line ends first, so that nothing goes on under the old identity while it is replaced.
      this.#disconnect()
      this.#crypto ??= await createCrypto()
      await this.#options.identity.open(true)
      // First, for the phones keep their access when it fails.
      this.#options.identity.reset(this.#crypto)
      for (const { id, revokedAt } of allDevices()) {
        if (revokedAt === null) revokeDevice(id)
        // Cleared also for phones revoked earlier, so `#tellRemovals` won't bring them up under
        // the new identity.
        setRelayRevokePending(id, false)
      }
      this.#forgetAll()
      this.retry()
    } catch (error) {
      console.error('The identity of this desktop could not be replaced', error)
      this.#publish('error', 'secure_storage_unavailable')
    }
  }

  // The line

  #reconnect(pressed = false): void {
    this.#connect(pressed).catch((error: unknown) => console.error('Remote access could not start', error))
  }

  async #connect(pressed = false): Promise<void> {
    this.#disconnect()
    // Taken after `#disconnect` has raised it. If this start holds 4 and a second call raises it
    // to 5 during an await, this one finds 4 !== 5 and leaves the field to the other.
    const generation = this.#generation
    try {
      const url = relayUrl(this.#settings)
      this.#status = { ...this.#status, relayUrl: url }
      if (!this.#settings.enabled || this.#quitting || this.#asleep) {
        // Only switching remote access off drops uploads and waiting pushes; over a sleep they are
        // kept.
        if (!this.#settings.enabled) this.#forgetAll()
        this.#publish('disabled')
        return
      }
      this.#publish('connecting')
      const crypto = this.#crypto ?? (await createCrypto())
      // The start of the application does not wait for it either.
      const { PlatformSocket } = await import('./relay/socket.ts')
      await this.#options.identity.open(pressed)
      // The check comes after the last await. From here to `client.start()` nothing else can run
      // in between, so one check is enough.
      if (generation !== this.#generation) return
      this.#crypto = crypto
      purgeRemoteRecords(getDb())
      // Stored before the client starts, because its listeners ignore events as long as
      // `isCurrent` is false.
      this.#connection = this.#open(url, crypto, PlatformSocket)
      this.#connection.client.start()
    } catch (error) {
      // The newer start owns the status by now, so a failure of this one stays unsaid.
      if (generation !== this.#generation) return
      this.#disconnect()
      const { message } = error as Error
      // These two messages are error codes themselves and are published as they are; anything else
      // is logged and shown as 'unknown'.
      const known = message === 'secure_storage_unavailable' || message === 'invalid_url'
      if (!known) console.error('Remote access could not start', error)
      this.#publish('error', known ? message : 'unknown')
    }
  }

  #disconnect(): void {
    this.#generation += 1
    const connection = this.#connection
    // Cleared before `stop`, so that a 'disconnected' event caused by stopping is no longer
    // current and can't publish 'reconnecting'.
    this.#connection = undefined
    connection?.stop()
    this.#publishDevices()
  }

  #open(url: string, crypto: CryptoSuite, WebSocket: RelaySocketConstructor): Connection {
    const { identity, renderQr, isUserActive } = this.#options
    // May name `client` before its declaration, since it is called only later. It is false until
    // `#connect` has stored the connection, and again once that has ended.
    const isCurrent = (): boolean => this.#connection?.client === client
    const client = new PairingClient(
      {
        url,
        crypto,
        identity: identity.load(crypto),
        WebSocket,
        pinnedPeers: pairedDevices(url).map(peerOf),
        onPin: async (peer) => {
          // A client that has been replaced must not write a phone into the records any more.
          if (!isCurrent()) throw new ClientError('DISCONNECTED')
          // A phone that pairs once more stays what it is, should that fail in the end.
          if (!pairedDevices(url).some(({ id }) => id === peer.deviceId)) persistPin(peer, url)
        },
      },
      ({ handle, result }, phoneId) => {
        // Completed before the list is read, so that the event can carry the phone as it is now
        // recorded.
        if (result === 'paired' && phoneId !== undefined) completePin(phoneId)
        const device = this.listDevices().find(({ id }) => id === phoneId)
        this.#publishDevices()
        this.#options.onPairing({ handle, result, ...(device ? { device } : {}) })
      },
      (phoneId) => {
        // Only a phone on record that never finished pairing is removed. An unknown id gives
        // undefined, which is not null, and is left alone.
        if (lookupDevice(phoneId)?.pairedAt === null) this.removeDevice(phoneId)
      },
      renderQr,
    )
    const bridge = new RemoteBridge(client, url, this.#uploads, () => this.#publishDevices())
    const hasSession = (id: string): boolean => client.hasSession(id)
    const event = (id: string, name: string, data: object): Promise<boolean> => bridge.event(id, name, data)
    const push = (id: string, hint: string): Promise<unknown> => client.push(id, hint)
    const isConnected = (): boolean => client.connected
    const detachTerminals = setRemoteTerminalSender({ hasSession, event })
    const line = { relayUrl: url, isConnected, hasSession, event, push }
    const notifier = startNotifier(line, this.#pushes, isUserActive)
    client.on('message', ({ from }) => notifier.heard(from))
    // The right side runs only when `online` is false: the notifier hears of phones that leave,
    // not of those that come.
    client.on('presence', ({ desktopId: phoneId, online }) => online || notifier.left(phoneId))
    client.on('connected', () => {
      notifier.resume()
      if (!isCurrent()) return
      this.#status = { ...this.#status, lastConnectedAt: Date.now() }
      this.#publish('connected')
      this.#reconcile().catch((error: unknown) => {
        // After a break the next connection compares them again.
        if (!(error instanceof ClientError)) console.warn('The phones could not be compared', error)
      })
    })
    client.on('disconnected', (code) => {
      if (!isCurrent()) return
      // A code outside the table gives undefined, which publishes 'reconnecting' without an error
      // code.
      const final = FINAL_CLOSES[code]
      this.#publish(final ? 'error' : 'reconnecting', final)
      this.#publishDevices()
    })
    client.on('error', (error) => {
      const final = error instanceof ClientError ? FINAL_ERRORS[error.code] : undefined
      // A relay can say it without end, and the window needs to hear it once.
      if (final && isCurrent() && this.#status.errorCode !== final) this.#publish('error', final)
    })
    const heartbeat = setInterval(() => this.#beat(), HEARTBEAT_MS)
    const stop = (): void => {
      clearInterval(heartbeat)
      notifier.stop()
      detachTerminals()
      // The bridge detaches its listeners from the client here, so it must come before
      // `client.stop()` if it is not to hear that end as well.
      bridge.stop()
      client.stop()
    }
    return { url, client, bridge, notifier, stop }
  }

  #beat(): void {
    const connection = this.#connection
    if (!connection) return
    // Old records are purged on each beat, even while the line is down.
    purgeRemoteRecords(getDb())
    if (connection.client.connected) this.#tellRemovals(connection).catch(() => undefined)
    const { url, client, bridge } = connection
    for (const device of pairedDevices(url)) {
      if (!client.hasSession(device.id)) continue
      bridge.event(device.id, 'desktop.status', desktopStatus(device)).catch(() => undefined)
    }
    this.#publishDevices()
  }

  /** The relay decides which phones are paired: it hears of removals first, and then removes those that it has lost. */
  async #reconcile(): Promise<void> {
    const connection = this.#connection
    if (!connection) return
    const { url, client } = connection
    await this.#tellRemovals(connection)
    const reply = await client.listDevices()
    // The connection may have been replaced during the wait. An answer from the old one must not
    // revoke phones under the new.
    if (this.#connection !== connection || reply.type !== 'devices') return
    const listed = new Set(reply.devices.map(({ deviceId }) => deviceId))
    for (const { id } of pairedDevices(url)) {
      // With A and B on record here and only A in the relay's list, B is revoked and forgotten.
      if (listed.has(id)) continue
      revokeDevice(id)
      this.#forget(id)
    }
    this.#publishDevices()
  }

  async #tellRemovals(connection: Connection): Promise<void> {
    for (const { id, relayUrl } of allDevices()) {
      // Each record is read afresh, because the list dates from before the awaits and a removal
      // may have been told meanwhile.
      if (relayUrl !== connection.url || !lookupDevice(id)?.relayRevokePending) continue
      // One failure must not keep the relay from hearing of the others.
      await this.#revokeAtRelay(connection, id).catch(() => undefined)
    }
  }

  async #revokeAtRelay({ client }: Connection, id: string): Promise<void> {
    await client.revokeDevice(id)
    // Reached only when the relay has accepted the removal; after a failure the mark stays for the
    // next heartbeat or connection.
    setRelayRevokePending(id, false)
  }

  #forget(id: string): void {
    const connection = this.#connection
    connection?.bridge.drop(id)
    // Uploads and waiting pushes go even without a connection, for they would outlast it.
    this.#uploads.clear(id)
    this.#pushes.waiting.delete(id)
    connection?.client.forgetPeer(id)
  }

  #forgetAll(): void {
    this.#uploads.clear()
    this.#pushes.waiting.clear()
  }

  #publish(state: RemoteAccessStatus['state'], errorCode?: ErrorCode): void {
    if (errorCode === 'identity_revoked' || errorCode === 'replaced') this.#finalError = errorCode
    const { relayUrl, lastConnectedAt } = this.#status
    // Built anew each time: the time of the last connection is carried over, but an old error code
    // disappears unless it is passed again.
    this.#status = {
      state,
      relayUrl,
      ...(lastConnectedAt === undefined ? {} : { lastConnectedAt }),
      ...(errorCode === undefined ? {} : { errorCode }),
    }
    this.#options.onStatus(this.#status)
  }

  #publishDevices(): void {
    this.#options.onDevices(this.listDevices())
  }
}

function peerOf({ id, publicKey }: RemoteDevice): Peer {
  // The caller has to pass a device whose public key is on record; the `!` checks nothing at run
  // time.
  return { deviceId: id, publicKey: publicKey!, role: 'phone' }
}
