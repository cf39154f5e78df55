/*
 * Stands in for the relay server in tests: it authenticates devices, passes messages between
 * paired ones and carries the pairing exchange, all in memory. A connection goes through hello,
 * challenge and auth in welcome, and later frames go to serve. Direct answers go straight back
 * through send, while messages for other devices pass through tell, where a test can alter or hold
 * them. The maps of devices, offers and pairs are shared by all connections, and the disturb
 * settings are read as frames come in, so a test can change them at any time.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { createCrypto, type CryptoSuite } from '../../../src/main/remote/relay/crypto.ts'
import {
  authTranscript,
  ClientMessage,
  CLOSE,
  type ErrorCode,
  type Peer,
  ServerMessage,
} from '../../../src/main/remote/relay/protocol.ts'

// A relay for tests: on this machine only, in memory, and as disturbed as a test wants it.

export interface LoggedFrame {
  /** Null until the sender has said who it is. */
  readonly device: string | null
  /**
   * Seen from the relay: "in" comes from a device, "out" goes to one.
   */
  readonly direction: 'in' | 'out'
  readonly text: string
}

export interface Push {
  readonly time: number
  readonly phone: string
  readonly hint: string | undefined
}

interface Device {
  readonly peer: Peer
  readonly socket: WebSocket
}

interface Offer {
  /**
   * The device id of whoever created the offer. The phone is filled in by the first valid claim,
   * which uses the offer up.
   */
  readonly desktop: string
  readonly tokenHash: string
  readonly expiresAt: number
  phone?: string
}

type Frame = ClientMessage
export type Reply = ServerMessage extends infer Message
  ? Message extends ServerMessage
    ? Omit<Message, 'v' | 'replyTo'>
    : never
  : never

export interface Disturbance {
  /** What the challenge says in place of the relay's own origin. */
  origin?: string
  /** Requests of these types get no answer. */
  silent: Set<Frame['type']>
  /** So many sends are refused because the receiver is busy. */
  busySends: number
  /** So many frames of a device are refused as too many. */
  readonly refusals: Map<string, number>
  /** Changes what is handed from one device to another. */
  alter: (message: Reply) => Reply
  /** Turns everybody away who connects. */
  unreachable: boolean
  /** Takes what is on its way to the devices: they stand still, and get all of it at once later. */
  held?: (() => void)[]
  /** Sees every frame before it is handled; may cut the line. */
  onFrame: (frame: Frame, device: string) => void
}

export class TestRelay {
  readonly log: LoggedFrame[] = []
  /** Sees every frame in both directions. A long test puts something in its place that keeps less. */
  note: (frame: LoggedFrame) => void = (frame) => void this.log.push(frame)
  /**
   * Push requests are only recorded here, with the time in milliseconds; no phone gets anything.
   */
  readonly pushes: Push[] = []
  readonly disturb: Disturbance = {
    silent: new Set(),
    busySends: 0,
    refusals: new Map(),
    alter: (message) => message,
    unreachable: false,
    onFrame: () => undefined,
  }
  private readonly server: WebSocketServer
  private readonly crypto: CryptoSuite
  private readonly devices = new Map<string, Device>()
  private readonly offers = new Map<string, Offer>()
  /** Desktop and phone of each pairing. */
  private readonly pairs = new Map<string, readonly [desktop: Peer, phone: Peer]>()
  /**
   * Lasts as long as the relay: a device in here is closed again after each successful proof.
   */
  private readonly revoked = new Set<string>()
  private connections = 0

  static async start(): Promise<TestRelay> {
    // Port 0 lets the system pick a free one, so several relays can run side by side. The number
    // is known only once the server listens, which is why start waits for that.
    const server = new WebSocketServer({ host: '127.0.0.1', port: 0, path: '/v1/ws', maxPayload: 1_048_576 })
    await once(server, 'listening')
    return new TestRelay(server, await createCrypto())
  }

  private constructor(server: WebSocketServer, crypto: CryptoSuite) {
    this.server = server
    this.crypto = crypto
    server.on('connection', (socket, { rawHeaders }) => {
      this.note({ device: null, direction: 'in', text: rawHeaders.join('\n') })
      if (this.disturb.unreachable) socket.terminate()
      else this.welcome(socket)
    })
  }

  get url(): string {
    return `ws://127.0.0.1:${this.port}/v1/ws`
  }

  /** How often anybody has connected. */
  get connected(): number {
    return this.connections
  }

  private get port(): number {
    return (this.server.address() as AddressInfo).port
  }

  isOnline(device: string): boolean {
    return this.devices.has(device)
  }

  /** Closes a device's connection as a relay does, or without a word when there is no code. */
  cut(device: string, code?: number): void {
    const socket = this.devices.get(device)?.socket
    if (code === undefined) socket?.terminate()
    else socket?.close(code)
  }

  /** Sends a device anything, also what no relay may send. */
  inject(device: string, frame: unknown): void {
    this.devices.get(device)?.socket.send(JSON.stringify(frame))
  }

  /** Makes two devices a pair without the exchange. */
  introduce(desktop: Peer, phone: Peer): void {
    this.pairs.set(`${desktop.deviceId} ${phone.deviceId}`, [desktop, phone])
  }

  forget(phone: string): void {
    for (const [key, [, peer]] of this.pairs) if (peer.deviceId === phone) this.pairs.delete(key)
  }

  close(): void {
    // Terminated without a close handshake, so that no slow client holds up the end of a test.
    for (const socket of this.server.clients) socket.terminate()
    this.server.close()
  }

  private welcome(socket: WebSocket): void {
    this.connections += 1
    // Fresh for each connection, so a signature made for one does not fit another.
    const nonce = this.crypto.encode(this.crypto.random(32))
    let claimed: Peer | undefined
    let device: Device | undefined
    // Without a listener, an error event on a socket would be thrown and end the process. The
    // close handler does the tidying.
    socket.on('error', () => undefined)
    socket.on('close', () => {
      // A device that connects again replaces its entry before the old socket has closed.
      // Comparing the entries themselves keeps that late close from removing the new connection
      // and announcing the device as offline.
      if (!device || this.devices.get(device.peer.deviceId) !== device) return
      this.devices.delete(device.peer.deviceId)
      this.announce(device.peer.deviceId, false)
    })
    socket.on('message', (data, isBinary) => {
      const text = (data as Buffer).toString()
      this.note({ device: device?.peer.deviceId ?? null, direction: 'in', text })
      // Binary frames become undefined, which fails the check and closes the connection as
      // invalid.
      const parsed = ClientMessage.safeParse(isBinary ? undefined : JSON.parse(text))
      if (!parsed.success) return socket.close(CLOSE.invalid)
      const frame = parsed.data
      // replyTo tells the sender which request is answered. These answers bypass tell, so holding
      // or altering messages does not touch them.
      const answer = (reply: Reply): void => this.send(socket, { ...reply, replyTo: frame.id }, claimed?.deviceId)
      if (frame.type === 'hello') {
        const { deviceId, publicKey, role } = frame
        // The id has to be the one that follows from the key, so nobody can claim another device's
        // id with a key of their own.
        if (deviceId !== this.crypto.deviceId(publicKey)) return socket.close(CLOSE.auth)
        claimed = { deviceId, publicKey, role }
        // Even when a test puts another origin here, isProven checks against the real one. A
        // client that signs the false origin is closed.
        return answer({ type: 'challenge', nonce, origin: this.disturb.origin ?? `http://127.0.0.1:${this.port}` })
      }
      if (frame.type === 'auth') {
        if (this.disturb.silent.has('auth')) return
        if (!claimed || !this.isProven(claimed, nonce, frame.signature)) return socket.close(CLOSE.auth)
        if (this.revoked.has(claimed.deviceId)) return socket.close(CLOSE.revoked)
        const { deviceId } = claimed
        // One connection per device: the older one is closed with the code for being replaced.
        this.cut(deviceId, CLOSE.replaced)
        device = { peer: claimed, socket }
        this.devices.set(deviceId, device)
        // The list of peers goes out first, then presence both ways: the peers learn of this
        // device, and it learns which of them are online.
        answer({ type: 'auth_ok', peers: [...this.peersOf(deviceId)] })
        this.announce(deviceId, true)
        for (const { deviceId: peer } of this.peersOf(deviceId)) {
          if (this.devices.has(peer)) this.tellPresence(deviceId, peer, true)
        }
        return
      }
      if (!device) return answer({ type: 'error', code: 'UNAUTHENTICATED' })
      const { refusals } = this.disturb
      // With a count of 2, the next two frames are refused and the third finds 0 and passes. The
      // count then goes on below zero, which refuses nothing.
      const refused = refusals.get(device.peer.deviceId) ?? 0
      refusals.set(device.peer.deviceId, refused - 1)
      if (refused > 0) return answer({ type: 'error', code: 'RATE_LIMITED' })
      this.disturb.onFrame(frame, device.peer.deviceId)
      // A silenced request is not carried out at all, though onFrame has seen it.
      if (!this.disturb.silent.has(frame.type)) this.serve(device, frame, answer)
    })
  }

  private isProven({ deviceId, publicKey, role }: Peer, nonce: string, signature: string): boolean {
    const transcript = authTranscript(nonce, `http://127.0.0.1:${this.port}`, deviceId, role)
    try {
      this.crypto.verify(publicKey, transcript, signature)
      return true
    } catch {
      return false
    }
  }

  private serve({ peer }: Device, frame: Frame, answer: (reply: Reply) => void): void {
    const ok = (): void => answer({ type: 'ack', status: 'ok' })
    const refuse = (code: ErrorCode): void => answer({ type: 'error', code })
    switch (frame.type) {
      case 'ping':
        return answer({ type: 'pong' })
      case 'send': {
        // Counted over all devices together, unlike the refusals.
        if (this.disturb.busySends > 0) {
          this.disturb.busySends -= 1
          return refuse('BACKPRESSURE')
        }
        // A receiver that is offline and one that is not paired look the same to the sender:
        // not_delivered.
        const reachable = this.devices.has(frame.to) && this.peersOf(peer.deviceId).some((p) => p.deviceId === frame.to)
        if (reachable) {
          this.tell(frame.to, { type: 'deliver', from: peer.deviceId, payload: frame.payload })
        }
        // "delivered" means handed to tell. While messages are held, the receiver may not have it
        // yet.
        return answer({ type: 'ack', status: reachable ? 'delivered' : 'not_delivered' })
      }
      case 'pair_offer_create': {
        const { pairingId, tokenHash, expiresAt } = frame
        this.offers.set(pairingId, { desktop: peer.deviceId, tokenHash, expiresAt })
        return ok()
      }
      case 'pair_claim': {
        const offer = this.offers.get(frame.pairingId)
        const hash = this.crypto.hash(this.crypto.decode(frame.token))
        // The token is checked first, so only its holder learns whether the offer is used or
        // expired. An offer expires in the very millisecond of expiresAt.
        if (!offer || offer.tokenHash !== hash) return refuse('PAIRING_INVALID')
        if (offer.phone !== undefined) return refuse('PAIRING_USED')
        if (offer.expiresAt <= Date.now()) return refuse('PAIRING_EXPIRED')
        offer.phone = peer.deviceId
        const { pairingId, payload } = frame
        this.tell(offer.desktop, { type: 'pair_forward', pairingId, phone: peer, payload })
        return ok()
      }
      case 'pair_reply':
      case 'pair_confirm':
      case 'pair_reject': {
        const offer = this.offers.get(frame.pairingId)
        // From the desktop to the phone, otherwise to the desktop. With no offer, or before any
        // claim, there is no receiver, yet the sender still gets its ack.
        const other = offer?.desktop === peer.deviceId ? offer.phone : offer?.desktop
        const { pairingId } = frame
        if (other !== undefined) {
          if (frame.type === 'pair_reject') this.tell(other, { type: 'pair_reject', pairingId })
          else this.tell(other, { type: frame.type, pairingId, payload: frame.payload })
        }
        return ok()
      }
      case 'pair_complete': {
        // The phone's key and role come from its live connection, so it must be online, and it
        // must be the one that claimed this offer.
        const phone = this.devices.get(frame.phoneId)?.peer
        if (!phone || this.offers.get(frame.pairingId)?.phone !== phone.deviceId) return refuse('PAIRING_INVALID')
        this.introduce(peer, phone)
        ok()
        const { pairingId } = frame
        this.tell(peer.deviceId, { type: 'pair_complete', pairingId, peer: phone })
        this.tell(phone.deviceId, { type: 'pair_complete', pairingId, peer })
        this.tellPresence(peer.deviceId, phone.deviceId, true)
        this.tellPresence(phone.deviceId, peer.deviceId, true)
        return
      }
      case 'list_devices':
        return answer({ type: 'devices', devices: [...this.peersOf(peer.deviceId)] })
      case 'revoke_device':
        // The pairs go before the cut, so the closing connection has no peers left to be told. The
        // mark in revoked keeps the device from coming back.
        this.forget(frame.deviceId)
        this.revoked.add(frame.deviceId)
        ok()
        return this.cut(frame.deviceId, CLOSE.revoked)
      case 'push_send':
        this.pushes.push({ time: Date.now(), phone: frame.phoneId, hint: frame.hint })
        return ok()
      case 'push_register':
        return ok()
      // welcome handles hello and auth before it calls serve; the rest are requests that this
      // relay refuses.
      case 'hello':
      case 'auth':
      case 'desktop_register':
      case 'unpair':
      case 'pong':
        return refuse('INVALID_MESSAGE')
    }
  }

  private peersOf(device: string): readonly Peer[] {
    return [...this.pairs.values()].flatMap(([desktop, phone]) => {
      if (desktop.deviceId === device) return [phone]
      return phone.deviceId === device ? [desktop] : []
    })
  }

  private announce(device: string, online: boolean): void {
    for (const { deviceId } of this.peersOf(device)) this.tellPresence(deviceId, device, online)
  }

  /**
   * desktopId carries the id of whichever device the news is about, a phone's too.
   */
  private tellPresence(to: string, about: string, online: boolean): void {
    this.tell(to, { type: 'presence', desktopId: about, online })
  }

  private tell(device: string, message: Reply): void {
    // Looked up now, not when a held message is released: it stays bound to this connection even
    // if the device has a new one by then. For an offline device the message is dropped.
    const socket = this.devices.get(device)?.socket
    const send = (): void => {
      if (socket) this.send(socket, this.disturb.alter(message), device)
    }
    if (this.disturb.held) this.disturb.held.push(send)
    else send()
  }

  private send(socket: WebSocket, message: object, device: string | undefined): void {
    // Checks the message after any alteration and throws if it does not fit the protocol. Only
    // inject goes around this.
    const text = JSON.stringify(ServerMessage.parse({ v: 1, ...message }))
    this.note({ device: device ?? null, direction: 'out', text })
    socket.send(text)
  }
}
