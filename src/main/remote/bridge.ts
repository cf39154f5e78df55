import { lookupDevice, nextEventSeq, raiseEventSeq, type RemoteDevice, touchDevice } from '../db/remoteDevices.ts'
import type { BusEvent } from '../events.ts'
import type { RemoteResponse } from './commands.ts'
import { desktopStatus } from './desktopStatus.ts'
import { requireDevice } from './devices.ts'
import { dispatch } from './dispatcher.ts'
import { createEventQueue } from './eventQueue.ts'
import { clearPhonePresence } from './presence.ts'
import { transferHash } from './relay/chunks.ts'
import { ClientError, type RelayClient } from './relay/client.ts'
import { type AppMessage, type Json, LIMITS } from './relay/protocol.ts'
import { MAX_PLAINTEXT_BYTES } from './relay/session.ts'
import { scopeEpoch, subscribeRemote } from './sync.ts'
import { discardRemoteTerminalOutput } from './terminal.ts'
import type { UploadInbox } from './uploads.ts'

/** A larger response travels as a transfer. */
const MAX_INLINE_BYTES = 153_600

/** What stands around the data of an event in its message. */
const ENVELOPE_BYTES = 256

const TOO_LARGE: RemoteResponse = { ok: false, error: { code: 'busy', message: 'Response too large.' } }

type Command = Extract<AppMessage, { readonly kind: 'command' }>

/** Joins one connection to the relay with the rest of the core: events go out to the phones, commands come in. */
export class RemoteBridge {
  readonly #client: RelayClient
  readonly #relayUrl: string
  readonly #changed: () => void
  readonly #uploads: UploadInbox
  /** What ends the stream of events to each phone. */
  readonly #subscriptions = new Map<string, () => void>()
  readonly #listeners: readonly (() => void)[]
  #stopped = false

  /** `changed` hears whenever a phone may have come or gone. */
  constructor(client: RelayClient, relayUrl: string, uploads: UploadInbox, changed: () => void) {
    this.#client = client
    this.#relayUrl = relayUrl
    this.#uploads = uploads
    this.#changed = changed
    this.#listeners = [
      client.on('session', (phoneId) => this.#serve(phoneId)),
      client.on('message', ({ from, message }) => {
        this.#hear(from, message).catch((error: unknown) => {
          // Over a line that has broken the phone asks again.
          if (!(error instanceof ClientError)) console.warn('A phone got no answer', error)
        })
      }),
      client.on('chunk', (from) => this.#uploads.expectMore(from)),
      client.on('transfer', ({ from, mime, data }) => {
        if (this.#allowed(from)) this.#uploads.accept(from, mime, data)
      }),
      client.on('disconnected', () => this.#disconnect()),
    ]
  }

  /** Resolves with false when the phone has not got the event. What has failed once is not sent again. */
  async event(phoneId: string, name: string, data: object): Promise<boolean> {
    if (!this.#client.hasSession(phoneId)) return false
    const device = this.#allowed(phoneId)
    return device !== undefined && this.#send(device, name, data)
  }

  /** Nothing waits before the message is handed over, so that all leave in the order of their numbers. */
  async #send(device: RemoteDevice, name: string, data: object): Promise<boolean> {
    const phoneId = device.id
    const subscription = this.#subscriptions.get(phoneId)
    try {
      if (!(name.startsWith('terminal.') ? device.canControl : device.canRead)) throw new Error('Not allowed')
      const text = JSON.stringify(data)
      if (Buffer.byteLength(text) > MAX_PLAINTEXT_BYTES - ENVELOPE_BYTES) {
        nextEventSeq(phoneId)
        // The next number shows the phone that it has missed something. It asks, and an answer may be as large as it likes.
        await this.#send(device, 'desktop.status', desktopStatus(device))
        return false
      }
      const message = { kind: 'event', seq: nextEventSeq(phoneId), name, data: JSON.parse(text) as Json } as const
      await this.#client.sendApp(phoneId, message)
      return true
    } catch {
      // The phone may have come back meanwhile, and follows anew.
      if (this.#subscriptions.get(phoneId) === subscription) {
        this.drop(phoneId)
        this.#changed()
      }
      return false
    }
  }

  /** Ends what a phone has in this connection, until its next session. */
  drop(phoneId: string): void {
    clearPhonePresence(phoneId)
    this.#subscriptions.get(phoneId)?.()
    this.#subscriptions.delete(phoneId)
    discardRemoteTerminalOutput(phoneId)
  }

  stop(): void {
    this.#stopped = true
    this.#disconnect()
    for (const end of this.#listeners) end()
  }

  #allowed(phoneId: string): RemoteDevice | undefined {
    const device = lookupDevice(phoneId)
    return device && this.#serves(device) ? device : undefined
  }

  #serves({ revokedAt, pairedAt, relayUrl }: RemoteDevice): boolean {
    return !this.#stopped && revokedAt === null && pairedAt !== null && relayUrl === this.#relayUrl
  }

  #serve(phoneId: string): void {
    this.drop(phoneId)
    if (!this.#allowed(phoneId)) return
    try {
      touchDevice(phoneId)
      const queue = createEventQueue<{ readonly epoch: string; readonly event: BusEvent }>(
        () => this.#client.waitForRoom(),
        (data) => this.event(phoneId, data.event.type, data),
        () => nextEventSeq(phoneId),
      )
      const end = subscribeRemote(phoneId, (event, device) => queue.add({ epoch: scopeEpoch(device), event }))
      this.#subscriptions.set(phoneId, () => {
        end()
        queue.clear()
      })
    } catch {
      this.drop(phoneId)
    }
    this.#changed()
  }

  async #hear(phoneId: string, message: AppMessage): Promise<void> {
    if (!this.#allowed(phoneId)) return
    touchDevice(phoneId)
    if (message.kind === 'resume') {
      raiseEventSeq(phoneId, message.lastSeq)
      await this.event(phoneId, 'desktop.status', desktopStatus(requireDevice(phoneId, 'read')))
    } else if (message.kind === 'command') {
      const response = await this.#perform(phoneId, message)
      if (response) await this.#respond(phoneId, message.requestId, response)
    }
  }

  /** Commands run side by side. Whoever asks is told by the session, never by the command. */
  async #perform(phoneId: string, { requestId, method, params }: Command): Promise<RemoteResponse | undefined> {
    const request = { deviceId: phoneId, requestId, commandId: requestId, op: method, params }
    for (;;) {
      const response = await dispatch(request, this.#uploads)
      if (response.ok || response.error.code !== 'upload_missing') return response
      const news = await this.#uploads.news(phoneId, requestId)
      if (news === 'none') return response
      // The phone has one answer to get, and that is the later one's.
      if (news === 'repeated') return undefined
    }
  }

  async #respond(phoneId: string, requestId: string, response: RemoteResponse): Promise<void> {
    if (!this.#allowed(phoneId)) return
    const bytes = Buffer.from(JSON.stringify(response))
    let result: unknown
    if (bytes.length > LIMITS.transferBytes) result = TOO_LARGE
    else if (bytes.length <= MAX_INLINE_BYTES) result = JSON.parse(bytes.toString())
    else {
      const mime = 'application/json'
      await this.#client.sendTransfer(phoneId, bytes, mime)
      result = { transferred: { sha256: transferHash(bytes), size: bytes.length, mime } }
    }
    if (this.#allowed(phoneId)) {
      await this.#client.sendApp(phoneId, { kind: 'response', requestId, result: result as Json })
    }
  }

  #disconnect(): void {
    clearPhonePresence()
    discardRemoteTerminalOutput()
    for (const phoneId of this.#subscriptions.keys()) this.drop(phoneId)
    this.#changed()
  }
}
