import { setTimeout as delay } from 'node:timers/promises'
import type { CryptoSuite, Identity } from './crypto.ts'
import { Inbox } from './inbox.ts'
import {
  authTranscript,
  ClientMessage,
  CLOSE,
  type ErrorCode,
  LIMITS,
  type RelayRequest,
  type Role,
  ServerMessage,
} from './protocol.ts'
import type { RelaySocket, RelaySocketConstructor } from './socket.ts'

const OPEN = 1
const MAX_UNSENT_BYTES = 4 * LIMITS.frameBytes
const MAX_WAIT_MS = 30_000

/** How long nothing is sent after the relay has refused a message as one too many; doubles up to the longest. */
const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 10_000

/** After a quiet time so many messages may leave at once; the others have the rest of the minute for themselves. */
const AT_ONCE = 100
const MESSAGE_MS = 60_000 / (LIMITS.messagesPerMinute - AT_ONCE)
/** What can't stay away, such as a terminal's output, may use more than there is. The rest waits no longer for it. */
const LONGEST_WAIT_FOR_ROOM_MS = 5000

type ClientErrorCode = ErrorCode | 'DISCONNECTED' | 'TIMEOUT' | 'SESSION_UNAVAILABLE' | 'CONNECTION_REJECTED'

/** A failure by its code; those of the relay and those of the client itself. */
export class ClientError extends Error {
  override readonly name = 'ClientError'
  readonly code: string

  constructor(code: ClientErrorCode | (string & {})) {
    super(code)
    this.code = code
  }
}

export interface LineOptions {
  readonly url: string
  readonly identity: Identity
  readonly crypto: CryptoSuite
  readonly WebSocket: RelaySocketConstructor
  readonly reconnectBaseMs?: number
  readonly requestTimeoutMs?: number
  readonly authTimeoutMs?: number
  readonly heartbeatMs?: number
}

/** What the line tells its owner. None of these may throw, but for `frame`, whose failure is reported as `error`. */
interface LineOwner {
  readonly connected: () => void
  /** All that belonged to the connection is over. */
  readonly reset: () => void
  readonly disconnected: (code: number) => void
  readonly error: (error: Error) => void
  /** One at a time, in the order of arrival. Replies don't wait for their turn, so a handler may wait for one. */
  readonly frame: (frame: ServerMessage) => Promise<void>
}

interface Request {
  readonly frame: RelayRequest
  readonly resolve: (reply: ServerMessage) => void
  readonly reject: (error: unknown) => void
}

interface Pending extends Request {
  readonly timer: NodeJS.Timeout
}

/** The connection to the relay: proves who we are, matches replies to requests, and comes back when it is lost. */
export class RelayLine {
  private readonly role: Role
  private readonly options: LineOptions
  private readonly owner: LineOwner
  private readonly requestTimeoutMs: number
  private readonly pending = new Map<string, Pending>()
  private socket: RelaySocket | undefined
  private stopped = true
  private authenticated = false
  /** Waits since the relay has last accepted us. */
  private attempts = 0
  private reconnectTimer: NodeJS.Timeout | undefined
  private connectTimer: NodeJS.Timeout | undefined
  private heartbeatTimer: NodeJS.Timeout | undefined
  private pauseTimer: NodeJS.Timeout | undefined
  private pauseMs = 0
  /** What is sent after the pause. */
  private held: Request[] = []
  /** Up to when all messages so far have used the line. */
  private usedUntil = -Infinity

  constructor(role: Role, options: LineOptions, owner: LineOwner) {
    this.role = role
    this.options = options
    this.owner = owner
    this.requestTimeoutMs = options.requestTimeoutMs ?? 10_000
  }

  get connected(): boolean {
    return this.authenticated
  }

  start(): void {
    if (!this.stopped) return
    this.stopped = false
    this.open()
  }

  stop(): void {
    this.stopped = true
    clearTimeout(this.reconnectTimer)
    this.socket?.close(1000, 'Client stopped')
    this.reset()
  }

  /** Gives the relay's reply; an error reply fails with its code. */
  request(frame: RelayRequest): Promise<ServerMessage> {
    if (!this.authenticated) return Promise.reject(new ClientError('UNAUTHENTICATED'))
    return new Promise((resolve, reject) => this.post({ frame, resolve, reject }))
  }

  /** Stops waiting for what is on its way to a device. */
  abandonSends(to: string): void {
    this.abandon('SESSION_UNAVAILABLE', ({ frame }) => 'to' in frame && frame.to === to)
  }

  /** Waits until there is room for a message that can as well stay away, and tells whether it had to. */
  async waitForRoom(): Promise<boolean> {
    const wait = this.usedUntil - performance.now()
    if (wait <= 0) return false
    // Each has a turn of its own.
    this.usedUntil += MESSAGE_MS
    await delay(wait)
    return true
  }

  private post(request: Request): void {
    if (this.pauseTimer) {
      this.held.push(request)
      return
    }
    const now = performance.now()
    const used = Math.max(now - AT_ONCE * MESSAGE_MS, this.usedUntil) + MESSAGE_MS
    this.usedUntil = Math.min(used, now + LONGEST_WAIT_FOR_ROOM_MS)
    const id = this.options.crypto.randomId()
    const timer = setTimeout(() => this.take(id)?.reject(new ClientError('TIMEOUT')), this.requestTimeoutMs)
    this.pending.set(id, { ...request, timer })
    try {
      this.write({ ...request.frame, v: 1, id })
    } catch (error) {
      this.take(id)?.reject(error)
    }
  }

  private abandon(code: ClientErrorCode, isMeant: (request: Request) => boolean = () => true): void {
    const held = this.held.filter(isMeant)
    this.held = this.held.filter((request) => !isMeant(request))
    const pending = [...this.pending].flatMap(([id, request]) => (isMeant(request) ? [this.take(id)!] : []))
    for (const { reject } of [...pending, ...held]) reject(new ClientError(code))
  }

  /** Nothing leaves for a while: whatever the relay refuses counts, too. */
  private pause(): void {
    if (this.pauseTimer) return
    this.pauseMs = Math.min(2 * this.pauseMs || FIRST_PAUSE_MS, LONGEST_PAUSE_MS)
    this.pauseTimer = setTimeout(() => {
      this.pauseTimer = undefined
      for (const request of this.held.splice(0)) this.post(request)
    }, this.pauseMs)
  }

  private open(): void {
    let socket: RelaySocket
    try {
      socket = new this.options.WebSocket(this.options.url)
    } catch {
      this.reconnect(1006)
      return
    }
    this.socket = socket
    const isCurrent = (): boolean => this.socket === socket && !this.stopped
    const inbox = new Inbox<ServerMessage>(
      async (frame) => (isCurrent() ? this.handle(frame, socket) : undefined),
      (error) => this.owner.error(error instanceof Error ? error : new Error('Client protocol failure')),
    )
    const refuse = (code: number, reason: string): void => {
      this.owner.error(new Error(reason))
      socket.close(code, reason)
    }
    this.connectTimer = setTimeout(
      () => socket.close(4000, 'Connection timeout'),
      this.options.authTimeoutMs ?? LIMITS.authTimeoutMs,
    )
    // A close always follows.
    socket.addEventListener('error', () => undefined)
    socket.addEventListener('open', () => {
      if (isCurrent()) this.sayHello()
    })
    socket.addEventListener('message', ({ data }) => {
      // A relay that we have turned away may go on for a while.
      if (!isCurrent() || socket.readyState !== OPEN) return
      const frame = readFrame(data)
      if (!frame) refuse(CLOSE.invalid, 'Invalid relay frame')
      else if (!this.settle(frame) && !inbox.add(frame, (data as string).length)) {
        refuse(CLOSE.tooLarge, 'Too many relay frames')
      }
    })
    socket.addEventListener('close', ({ code }) => {
      if (this.socket !== socket) return
      this.socket = undefined
      this.reset()
      this.owner.disconnected(code)
      // The owner may have started anew.
      if (!this.socket) this.reconnect(code)
    })
  }

  private sayHello(): void {
    const { identity, crypto } = this.options
    this.write({
      v: 1,
      type: 'hello',
      id: crypto.randomId(),
      role: this.role,
      deviceId: identity.deviceId,
      publicKey: identity.publicKey,
      versions: [1],
      clientVersion: 'kivo-relay/0.1.0',
    })
  }

  private settle(frame: ServerMessage): boolean {
    const request = 'replyTo' in frame && frame.replyTo !== undefined ? this.take(frame.replyTo) : undefined
    if (!request) return false
    if (frame.type === 'error' && frame.code === 'RATE_LIMITED') {
      this.pause()
      // A relay that refuses a ping is there.
      if (request.frame.type === 'ping') request.resolve(frame)
      else this.post(request)
      return true
    }
    this.pauseMs = 0
    if (frame.type === 'error') request.reject(new ClientError(frame.code))
    else request.resolve(frame)
    return true
  }

  private async handle(frame: ServerMessage, socket: RelaySocket): Promise<void> {
    switch (frame.type) {
      case 'challenge':
        return this.authenticate(frame.nonce, frame.origin)
      case 'auth_ok':
        clearTimeout(this.connectTimer)
        this.authenticated = true
        this.attempts = 0
        this.owner.connected()
        return this.watch(socket)
      case 'error':
        return this.owner.error(new ClientError(frame.code))
      default:
        return this.owner.frame(frame)
    }
  }

  /** Signs for the relay that we have dialled, not for one that it passes us on to. */
  private authenticate(nonce: string, claimed: string): void {
    const { url, identity, crypto } = this.options
    const { protocol, host } = new URL(url)
    const origin = `${protocol === 'wss:' ? 'https:' : 'http:'}//${host}`
    if (claimed !== origin) throw new Error('Relay origin mismatch')
    const signature = crypto.sign(identity, authTranscript(nonce, origin, identity.deviceId, this.role))
    this.write({ v: 1, type: 'auth', id: crypto.randomId(), signature })
  }

  private watch(socket: RelaySocket): void {
    // The owner may have stopped the line as soon as it heard of the connection.
    if (this.stopped) return
    clearInterval(this.heartbeatTimer)
    this.heartbeatTimer = setInterval(() => {
      this.request({ type: 'ping' }).catch(() => socket.close(4000, 'Heartbeat timeout'))
    }, this.options.heartbeatMs ?? LIMITS.heartbeatMs)
  }

  private write(frame: ClientMessage): void {
    const text = JSON.stringify(ClientMessage.parse(frame))
    const { socket } = this
    if (socket?.readyState !== OPEN) throw new ClientError('DISCONNECTED')
    if (Buffer.byteLength(text) > LIMITS.frameBytes || socket.bufferedAmount > MAX_UNSENT_BYTES) {
      throw new ClientError('MESSAGE_TOO_LARGE')
    }
    socket.send(text)
  }

  private take(id: string): Pending | undefined {
    const request = this.pending.get(id)
    clearTimeout(request?.timer)
    this.pending.delete(id)
    return request
  }

  private reset(): void {
    clearTimeout(this.connectTimer)
    clearInterval(this.heartbeatTimer)
    clearTimeout(this.pauseTimer)
    this.pauseTimer = undefined
    this.authenticated = false
    this.owner.reset()
    this.abandon('DISCONNECTED')
  }

  private reconnect(code: number): void {
    if (this.stopped) return
    if (code === CLOSE.revoked || code === CLOSE.replaced) {
      this.stopped = true
      this.owner.error(new ClientError(code === CLOSE.revoked ? 'DEVICE_REVOKED' : 'CONNECTION_REJECTED'))
      return
    }
    this.reconnectTimer = setTimeout(() => this.open(), this.waitAfter(code))
  }

  private waitAfter(code: number): number {
    const random = this.options.crypto.random(4)
    const share = new DataView(random.buffer, random.byteOffset).getUint32(0) / 2 ** 32
    if (code === CLOSE.restart) return 100 + 200 * share
    const longest = Math.min(MAX_WAIT_MS, (this.options.reconnectBaseMs ?? 500) * 2 ** Math.min(10, this.attempts))
    this.attempts += 1
    return longest * (0.5 + 0.5 * share)
  }
}

function readFrame(data: unknown): ServerMessage | undefined {
  if (typeof data !== 'string' || Buffer.byteLength(data) > LIMITS.frameBytes) return undefined
  try {
    return ServerMessage.parse(JSON.parse(data))
  } catch {
    return undefined
  }
}
