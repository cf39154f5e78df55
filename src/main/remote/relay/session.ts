import { type CryptoSuite, type Identity, type KeyPair, parseUtf8Json } from './crypto.ts'
import { LABELS } from './labels.ts'
import {
  AppMessage,
  type Encrypted,
  encrypted,
  type SessionFinish,
  sessionFinish,
  type SessionReply,
  sessionReply,
  type SessionStart,
  sessionStart,
} from './protocol.ts'

/** What fits into one message. */
export const MAX_PLAINTEXT_BYTES = 163_840

/** What both sides sign, and what their keys are bound to. */
function sessionTranscript(phoneKey: string, desktopKey: string, startKey: string, replyKey: string): string {
  return JSON.stringify([LABELS.sessionTranscript, 1, phoneKey, desktopKey, startKey, replyKey])
}

/** The phone's side of the handshake. */
export class SessionInitiator {
  private readonly crypto: CryptoSuite
  private readonly identity: Identity
  private readonly desktopKey: string
  private readonly pair: KeyPair

  constructor(crypto: CryptoSuite, identity: Identity, desktopKey: string) {
    this.crypto = crypto
    this.identity = identity
    this.desktopKey = desktopKey
    this.pair = crypto.kx()
  }

  start(): SessionStart {
    return { kind: 'session_start', key: this.crypto.encode(this.pair.publicKey) }
  }

  finish(received: unknown): { readonly message: SessionFinish; readonly session: SecureSession } {
    const { crypto, identity, desktopKey, pair } = this
    const reply = sessionReply.parse(received)
    if (reply.startKey !== crypto.encode(pair.publicKey)) throw new Error('Wrong session offer')
    const transcript = sessionTranscript(identity.publicKey, desktopKey, reply.startKey, reply.key)
    crypto.verify(desktopKey, LABELS.sessionDesktop + transcript, reply.signature)
    const keys = crypto.sodium.crypto_kx_client_session_keys(pair.publicKey, pair.privateKey, crypto.decode(reply.key))
    const to = crypto.deviceId(desktopKey)
    const session = new SecureSession(crypto, identity.deviceId, to, transcript, keys.sharedTx, keys.sharedRx)
    const signature = crypto.sign(identity, LABELS.sessionPhone + transcript)
    return { message: { kind: 'session_finish', sessionId: session.id, signature }, session }
  }
}

/** The desktop's side of the handshake. */
export class SessionResponder {
  readonly reply: SessionReply
  private readonly crypto: CryptoSuite
  private readonly identity: Identity
  private readonly phoneKey: string
  private readonly startKey: string
  private readonly pair: KeyPair
  private readonly transcript: string
  private used = false

  constructor(crypto: CryptoSuite, identity: Identity, phoneKey: string, received: unknown) {
    this.crypto = crypto
    this.identity = identity
    this.phoneKey = phoneKey
    this.startKey = sessionStart.parse(received).key
    this.pair = crypto.kx()
    const key = crypto.encode(this.pair.publicKey)
    this.transcript = sessionTranscript(phoneKey, identity.publicKey, this.startKey, key)
    const signature = crypto.sign(identity, LABELS.sessionDesktop + this.transcript)
    this.reply = { kind: 'session_reply', startKey: this.startKey, key, signature }
  }

  finish(received: unknown): SecureSession {
    const { crypto, identity, phoneKey, pair, transcript } = this
    const finish = sessionFinish.parse(received)
    if (this.used || finish.sessionId !== crypto.hash(transcript)) throw new Error('Wrong session')
    crypto.verify(phoneKey, LABELS.sessionPhone + transcript, finish.signature)
    this.used = true
    const startKey = crypto.decode(this.startKey)
    const keys = crypto.sodium.crypto_kx_server_session_keys(pair.publicKey, pair.privateKey, startKey)
    const to = crypto.deviceId(phoneKey)
    return new SecureSession(crypto, identity.deviceId, to, transcript, keys.sharedTx, keys.sharedRx)
  }
}

/** One key for each direction; each side takes exactly the next message and no other. */
export class SecureSession {
  readonly id: string
  private readonly crypto: CryptoSuite
  private readonly from: string
  private readonly to: string
  private readonly tx: Uint8Array
  private readonly rx: Uint8Array
  private txCounter = 0
  private rxCounter = 0

  constructor(crypto: CryptoSuite, from: string, to: string, transcript: string, tx: Uint8Array, rx: Uint8Array) {
    this.crypto = crypto
    this.from = from
    this.to = to
    this.id = crypto.hash(transcript)
    this.tx = crypto.derive(tx, transcript)
    this.rx = crypto.derive(rx, transcript)
  }

  /** A call that fails spends no counter. */
  encrypt(message: AppMessage): Encrypted {
    const counter = this.txCounter
    const text = new TextEncoder().encode(JSON.stringify(AppMessage.parse(message)))
    if (text.length > MAX_PLAINTEXT_BYTES) throw new Error('Chunk payload first')
    const nonce = this.nonce(counter)
    const bound = this.aad(this.from, this.to, counter)
    const box = this.crypto.sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(text, bound, null, nonce, this.tx)
    this.txCounter += 1
    return { kind: 'encrypted', sessionId: this.id, counter, ciphertext: this.crypto.encode(box) }
  }

  /** A message that fails leaves the session as it was. */
  decrypt(received: unknown): AppMessage {
    const { sessionId, counter, ciphertext } = encrypted.parse(received)
    if (sessionId !== this.id || counter !== this.rxCounter) {
      throw new Error('Replayed, out-of-order or stale frame')
    }
    const nonce = this.nonce(counter)
    const bound = this.aad(this.to, this.from, counter)
    const box = this.crypto.decode(ciphertext)
    const text = this.crypto.sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, box, bound, nonce, this.rx)
    const message = AppMessage.parse(parseUtf8Json(text))
    this.rxCounter += 1
    return message
  }

  nonce(counter: number): Uint8Array {
    if (!Number.isSafeInteger(counter)) throw new Error('Session exhausted')
    const nonce = new Uint8Array(24)
    new DataView(nonce.buffer).setBigUint64(16, BigInt(counter))
    return nonce
  }

  aad(from: string, to: string, counter: number): string {
    return JSON.stringify([LABELS.sessionFrame, 1, from, to, this.id, counter])
  }
}
