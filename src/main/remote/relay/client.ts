import { setTimeout as delay } from 'node:timers/promises'
import { ChunkAssembler, chunkPayload, type Transfer } from './chunks.ts'
import { ClientError, type LineOptions, RelayLine } from './line.ts'
import {
  type AppMessage,
  type Json,
  Peer,
  type RelayRequest,
  type Role,
  type ServerMessage,
  WireMessage,
} from './protocol.ts'
import { relayUrlFault } from './relayUrl.ts'
import { type SecureSession, SessionInitiator, SessionResponder } from './session.ts'

export { ClientError } from './line.ts'

export interface RelayClientOptions extends LineOptions {
  /** Whom the client trusts from the start. */
  readonly pinnedPeers: readonly Peer[]
  /** Stores a new peer before it is trusted; a failure refuses it. */
  readonly onPin: (peer: Peer) => Promise<void>
  readonly now?: () => number
}

/** What the client reports. Callbacks run in the order they were added and must not throw. */
export interface ClientEvents {
  readonly connected: undefined
  /** With the close code. */
  readonly disconnected: number
  readonly error: Error
  readonly presence: { readonly desktopId: string; readonly online: boolean }
  /** A secure session with this peer is ready. */
  readonly session: string
  readonly message: { readonly from: string; readonly message: AppMessage }
  /** A part of a transfer has come from this peer. */
  readonly chunk: string
  readonly transfer: Transfer & { readonly from: string }
  readonly paired: Peer
}

interface Command {
  readonly peer: string
  readonly resolve: (result: Json) => void
  readonly reject: (error: unknown) => void
  readonly timer: NodeJS.Timeout
}

/** One device's connection to the relay, and its encrypted sessions with the peers that it trusts. */
export class RelayClient {
  readonly role: Role
  protected readonly options: RelayClientOptions
  protected readonly now: () => number
  protected readonly pins = new Map<string, Peer>()
  private readonly line: RelayLine
  private readonly requestTimeoutMs: number
  private readonly listeners = new Map<string, Set<(value: never) => void>>()
  private readonly sessions = new Map<string, SecureSession>()
  private readonly sends = new Map<string, Promise<SecureSession>>()
  private readonly transfers = new Map<string, Promise<void>>()
  private readonly initiators = new Map<string, SessionInitiator>()
  private readonly responders = new Map<string, SessionResponder>()
  private readonly assemblers = new Map<string, ChunkAssembler>()
  private readonly commands = new Map<string, Command>()
  /** Highest number of an event seen from each peer; outlives the connection. */
  private readonly lastSeq = new Map<string, number>()

  constructor(role: Role, options: RelayClientOptions) {
    const fault = relayUrlFault(options.url)
    if (fault) throw new Error(fault === 'insecure' ? 'WSS required' : 'Invalid relay URL')
    this.role = role
    this.options = options
    this.now = options.now ?? Date.now
    this.requestTimeoutMs = options.requestTimeoutMs ?? 10_000
    for (const peer of options.pinnedPeers) {
      if (!this.isGenuine(peer)) throw new Error('Invalid peer pin')
      this.pins.set(peer.deviceId, peer)
    }
    this.line = new RelayLine(role, options, {
      connected: () => this.emit('connected', undefined),
      reset: () => this.reset(),
      disconnected: (code) => this.emit('disconnected', code),
      error: (error) => this.emit('error', error),
      frame: (frame) => this.handle(frame),
    })
  }

  get deviceId(): string {
    return this.options.identity.deviceId
  }

  get connected(): boolean {
    return this.line.connected
  }

  hasSession(peer: string): boolean {
    return this.sessions.has(peer)
  }

  start(): void {
    this.line.start()
  }

  stop(): void {
    this.line.stop()
  }

  /** Gives the function that ends the subscription. */
  on<Event extends keyof ClientEvents>(event: Event, callback: (value: ClientEvents[Event]) => void): () => void {
    const callbacks = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, callbacks.add(callback))
    return () => void callbacks.delete(callback)
  }

  protected emit<Event extends keyof ClientEvents>(event: Event, value: ClientEvents[Event]): void {
    for (const callback of this.listeners.get(event) ?? []) callback(value as never)
  }

  /** Trusts a new peer, once the owner has stored it. */
  async pin(peer: Peer): Promise<void> {
    if (!this.isGenuine(peer)) throw new Error('Invalid peer identity')
    const known = this.pins.get(peer.deviceId)
    if (known && known.publicKey !== peer.publicKey) throw new Error('Peer identity changed')
    await this.options.onPin(peer)
    this.pins.set(peer.deviceId, peer)
  }

  /** Ends the trust in a peer, and with it the session and all that still waits to be sent there. */
  protected unpin(peer: string): void {
    this.pins.delete(peer)
    this.responders.delete(peer)
    this.endSession(peer)
    this.line.abandonSends(peer)
  }

  request(frame: RelayRequest): Promise<ServerMessage> {
    return this.line.request(frame)
  }

  /** Waits until there is room for a message that can as well stay away, and tells whether it had to. */
  waitForRoom(): Promise<boolean> {
    return this.line.waitForRoom()
  }

  /** Sends a message after all earlier ones to this peer, and waits until the relay has handed it over. */
  async sendApp(peer: string, message: AppMessage): Promise<void> {
    await this.sendInTurn(peer, message)
  }

  /** After all earlier ones to this peer, which takes no more than two at once and gives each of them a minute. */
  async sendTransfer(peer: string, bytes: Uint8Array, mime: string): Promise<void> {
    await inTurn(this.transfers, peer, async () => {
      let session: SecureSession | undefined
      for (const chunk of chunkPayload(this.options.crypto, bytes, mime)) {
        session = await this.sendInTurn(peer, chunk, session)
      }
    })
  }

  /** Asks the desktop for something and gives its answer. The same id may be used again once the first call has ended. */
  async command(peer: string, method: string, params: Json, requestId = this.options.crypto.randomId()): Promise<Json> {
    if (this.commands.has(requestId)) throw new Error('Request already pending')
    return new Promise((resolve, reject) => {
      const fail = (error: unknown): void => this.takeCommand(requestId)?.reject(error)
      const timer = setTimeout(() => fail(new ClientError('TIMEOUT')), this.requestTimeoutMs)
      this.commands.set(requestId, { peer, resolve, reject, timer })
      this.sendApp(peer, { kind: 'command', requestId, method, params }).catch(fail)
    })
  }

  /** A phone starts its session when the desktop comes online, and may start over when answers stay away. */
  async beginSession(peer: string): Promise<void> {
    const pin = this.pins.get(peer)
    if (!pin || this.role !== 'phone') throw new Error('Untrusted peer')
    this.endSession(peer)
    const initiator = new SessionInitiator(this.options.crypto, this.options.identity, pin.publicKey)
    this.initiators.set(peer, initiator)
    await this.sendWire(peer, initiator.start(), () => this.initiators.get(peer) === initiator)
  }

  /** Receives every frame that is not about presence or from a peer. */
  protected async pairMessage(_frame: ServerMessage): Promise<void> {}

  /** Sends it again, as it is, while the peer has too much to take and the message is still wanted. */
  private async sendWire(peer: string, message: WireMessage, isWanted: () => boolean): Promise<void> {
    const until = this.now() + 6 * this.requestTimeoutMs
    for (let wait = 10; ; wait = Math.min(2 * wait, 200)) {
      try {
        const reply = await this.request({ type: 'send', to: peer, payload: JSON.stringify(message) })
        if (reply.type === 'ack' && reply.status === 'delivered') return
        throw new ClientError('DEVICE_OFFLINE')
      } catch (error) {
        const busy = error instanceof ClientError && error.code === 'BACKPRESSURE'
        if (!busy || this.now() > until) throw error
      }
      if (isWanted()) await delay(wait)
      if (!isWanted()) throw new ClientError('SESSION_UNAVAILABLE')
    }
  }

  private isGenuine(peer: Peer): boolean {
    return peer.role !== this.role && peer.deviceId === this.options.crypto.deviceId(peer.publicKey)
  }

  private endSession(peer: string): void {
    this.sessions.delete(peer)
    this.initiators.delete(peer)
    this.assemblers.delete(peer)
  }

  private reset(): void {
    for (const state of [this.sessions, this.initiators, this.responders, this.assemblers]) state.clear()
    for (const id of this.commands.keys()) this.takeCommand(id)?.reject(new ClientError('DISCONNECTED'))
  }

  private takeCommand(requestId: string): Command | undefined {
    const command = this.commands.get(requestId)
    clearTimeout(command?.timer)
    this.commands.delete(requestId)
    return command
  }

  private async handle(frame: ServerMessage): Promise<void> {
    if (frame.type === 'deliver') return this.receive(frame.from, frame.payload)
    if (frame.type !== 'presence') return this.pairMessage(frame)
    const { desktopId, online } = frame
    if (!this.pins.has(desktopId)) return
    if (!online) this.endSession(desktopId)
    else if (this.role === 'phone') await this.beginSession(desktopId)
    this.emit('presence', { desktopId, online })
  }

  private async receive(from: string, payload: string): Promise<void> {
    const pin = this.pins.get(from)
    if (!pin) throw new Error('Untrusted peer')
    const message = WireMessage.parse(JSON.parse(payload))
    if (message.kind === 'encrypted') {
      const session = this.sessions.get(from)
      if (!session) throw new Error('Session not established')
      return this.takeMessage(from, session.decrypt(message))
    }
    if (message.kind === 'session_start' && this.role === 'desktop') {
      this.endSession(from)
      const responder = new SessionResponder(this.options.crypto, this.options.identity, pin.publicKey, message)
      this.responders.set(from, responder)
      // Whatever of the old session is still on its way counts no more.
      this.line.abandonSends(from)
      // Nothing that follows needs the relay's word for it: one phone that starts over and over would hold up the others.
      this.sendWire(from, responder.reply, () => this.responders.get(from) === responder).catch(() => undefined)
      return
    }
    if (message.kind === 'session_finish' && this.role === 'desktop') {
      const responder = this.responders.get(from)
      if (!responder) throw new Error('Unexpected session finish')
      this.sessions.set(from, responder.finish(message))
      this.responders.delete(from)
      this.emit('session', from)
      return
    }
    if (message.kind === 'session_reply' && this.role === 'phone') {
      const initiator = this.initiators.get(from)
      if (!initiator) throw new Error('Unexpected session reply')
      const { message: finish, session } = initiator.finish(message)
      this.initiators.delete(from)
      this.sessions.set(from, session)
      await this.sendWire(from, finish, () => this.sessions.get(from) === session)
      await this.sendApp(from, { kind: 'resume', lastSeq: this.lastSeq.get(from) ?? 0 })
      this.emit('session', from)
      return
    }
    throw new Error('Unexpected handshake message')
  }

  private takeMessage(from: string, message: AppMessage): void {
    switch (message.kind) {
      case 'chunk':
        this.takeChunk(from, message)
        return
      case 'event':
        if (message.seq <= (this.lastSeq.get(from) ?? -1)) return
        this.lastSeq.set(from, message.seq)
        break
      case 'response':
      case 'error':
        if (this.commands.get(message.requestId)?.peer !== from) break
        if (message.kind === 'response') this.takeCommand(message.requestId)?.resolve(message.result)
        else this.takeCommand(message.requestId)?.reject(new ClientError(message.code))
        break
      case 'command':
      case 'resume':
    }
    this.emit('message', { from, message })
  }

  private takeChunk(from: string, chunk: AppMessage): void {
    const assembler = this.assemblers.get(from) ?? new ChunkAssembler(this.options.crypto, this.now)
    this.assemblers.set(from, assembler)
    const transfer = assembler.add(chunk)
    this.emit('chunk', from)
    if (transfer) this.emit('transfer', { from, ...transfer })
  }

  /**
   * Gives the session that carried the message. With `within` no other may: the rest of a transfer means nothing to a
   * peer that has started over.
   */
  private sendInTurn(peer: string, message: AppMessage, within?: SecureSession): Promise<SecureSession> {
    return inTurn(this.sends, peer, () => this.sendAppNow(peer, message, within))
  }

  private async sendAppNow(peer: string, message: AppMessage, within?: SecureSession): Promise<SecureSession> {
    const session = this.sessions.get(peer)
    if (!session || (within && session !== within)) throw new ClientError('SESSION_UNAVAILABLE')
    const isCurrent = (): boolean => this.sessions.get(peer) === session
    // Once only: the peer takes no other message with this place in the order.
    const sealed = session.encrypt(message)
    try {
      await this.sendWire(peer, sealed, isCurrent)
      return session
    } catch (error) {
      // The peer may have started a new one meanwhile, which has missed nothing.
      if (isCurrent()) this.sessions.delete(peer)
      throw error
    }
  }
}

/** Does the work once all earlier work for this peer has ended, well or not. */
async function inTurn<T>(last: Map<string, Promise<T>>, peer: string, work: () => Promise<T>): Promise<T> {
  const before = last.get(peer)
  const turn = (async () => {
    await before?.catch(() => undefined)
    return work()
  })()
  last.set(peer, turn)
  try {
    return await turn
  } finally {
    if (last.get(peer) === turn) last.delete(peer)
  }
}
