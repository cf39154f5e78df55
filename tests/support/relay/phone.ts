/*
 * Plays the phone's side of the relay protocol: pairing from a QR text, commands, and transfers in
 * both directions. In pairing, the claim goes out from pair, and the frames that follow arrive in
 * pairMessage, which settles the promise that pair waits on through the shared pairing record.
 * Commands and uploads run through insist, which repeats them across lost connections and
 * sessions. Large answers come as transfers, and call exchanges the hash in the response for the
 * bytes stored under it.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { transferHash } from '../../../src/main/remote/relay/chunks.ts'
import { ClientError, RelayClient, type RelayClientOptions } from '../../../src/main/remote/relay/client.ts'
import type { CryptoSuite } from '../../../src/main/remote/relay/crypto.ts'
import { LABELS } from '../../../src/main/remote/relay/labels.ts'
import { pairingProofKey, parsePairingQr } from '../../../src/main/remote/relay/pairingProof.ts'
import {
  type PairingQr,
  type PairOffer,
  pairReply,
  pairTranscript,
} from '../../../src/main/remote/relay/pairingRecords.ts'
import type { Json, Peer, ServerMessage } from '../../../src/main/remote/relay/protocol.ts'
import { PlatformSocket } from '../../../src/main/remote/relay/socket.ts'

interface Pairing {
  readonly qr: PairingQr
  readonly key: Uint8Array
  /**
   * Kept to compare with the reply, which has to repeat its values.
   */
  readonly offer: PairOffer
  readonly resolve: (desktop: Peer) => void
  readonly reject: (error: unknown) => void
  /**
   * True once the desktop's signature has been verified; a pair_complete before that fails the
   * pairing.
   */
  confirmed: boolean
}

/** An image as a command names it; its bytes travel apart from it. */
export interface UploadedImage {
  readonly name: string
  readonly mimeType: string
  readonly upload: { readonly sha256: string; readonly size: number }
}

type RemoteAnswer =
  | { readonly ok: true; readonly result?: Json }
  | { readonly ok: false; readonly error: { readonly code: string; readonly message: string } }

/** What a phone does: it scans a code, asks until it is answered, and sends pictures. */
export class TestPhone extends RelayClient {
  private pairing: Pairing | undefined
  /** Answers too large for one message, by the hash that their response names. */
  private readonly received = new Map<string, Uint8Array>()

  constructor(crypto: CryptoSuite, url: string, more: Partial<RelayClientOptions> = {}) {
    super('phone', {
      url,
      crypto,
      identity: crypto.identity(),
      WebSocket: PlatformSocket,
      pinnedPeers: [],
      onPin: async () => undefined,
      reconnectBaseMs: 20,
      requestTimeoutMs: 30_000,
      ...more,
    })
    // The pairing stays in its field after it has ended. A later disconnect then rejects a settled
    // promise, which has no effect.
    this.on('disconnected', () => this.pairing?.reject(new ClientError('DISCONNECTED')))
    this.on('transfer', ({ data }) => this.received.set(transferHash(data), data))
  }

  get peer(): Peer {
    const { deviceId, publicKey } = this.options.identity
    return { deviceId, publicKey, role: 'phone' }
  }

  /** Gives the desktop once both sides trust each other. */
  async pair(qrText: string): Promise<Peer> {
    const { crypto, identity } = this.options
    const qr = parsePairingQr(qrText, crypto)
    const { pairingId } = qr
    const key = pairingProofKey(qr, crypto)
    const offer: PairOffer = {
      pairingId,
      phoneKey: identity.publicKey,
      ephemeral: crypto.encode(crypto.kx().publicKey),
      challenge: crypto.encode(crypto.random(32)),
    }
    const payload = crypto.seal(key, offer, LABELS.pairingClaim + pairingId)
    const paired = new Promise<Peer>((resolve, reject) => {
      // The promise runs this function at once, so the pairing is in place before the claim leaves
      // and no reply can find the field empty.
      this.pairing = { qr, key, offer, resolve, reject, confirmed: false }
    })
    // Waiting for both together lets a refused claim fail the call at once, even though no reply
    // would ever settle the other promise.
    await Promise.all([paired, this.request({ type: 'pair_claim', pairingId, token: crypto.token(qr), payload })])
    return paired
  }

  protected override async pairMessage(frame: ServerMessage): Promise<void> {
    const { pairing } = this
    if (!pairing || !('pairingId' in frame) || frame.pairingId !== pairing.qr.pairingId) return
    try {
      if (frame.type === 'pair_reply') await this.confirm(pairing, frame.payload)
      if (frame.type === 'pair_complete') {
        if (!pairing.confirmed || frame.peer.publicKey !== pairing.qr.desktopKey) throw new Error('Another desktop')
        // The pin is finished before pair resolves, so its caller can rely on the desktop being
        // pinned.
        await this.pin(frame.peer)
        pairing.resolve(frame.peer)
      }
      if (frame.type === 'pair_reject') throw new Error('The desktop refused')
    } catch (error) {
      // A failure in any step surfaces in pair, not in the code that hands over the frames.
      pairing.reject(error)
    }
  }

  private async confirm(pairing: Pairing, payload: string): Promise<void> {
    const { crypto, identity } = this.options
    const { key, offer, qr } = pairing
    const { pairingId } = qr
    const { signature, ...reply } = pairReply.parse(crypto.open(key, payload, LABELS.pairingReply + pairingId))
    // A reply counts only if it repeats this offer's fresh ephemeral key and challenge, and the
    // desktop key from the scanned code.
    const mine =
      reply.pairingId === pairingId &&
      reply.phoneKey === offer.phoneKey &&
      reply.desktopKey === qr.desktopKey &&
      reply.phoneEphemeral === offer.ephemeral &&
      reply.challenge === offer.challenge
    if (!mine) throw new Error('The reply belongs to another pairing')
    const transcript = pairTranscript(reply)
    // Throws if the signature does not fit, so nothing below runs for a desktop without the key
    // from the code.
    crypto.verify(qr.desktopKey, transcript, signature)
    const label = LABELS.pairingConfirmation
    const confirmation = { pairingId, signature: crypto.sign(identity, label + transcript) }
    // Set before the request, since pair_complete may be handled before the await below returns.
    pairing.confirmed = true
    await this.request({
      type: 'pair_confirm',
      pairingId,
      payload: crypto.seal(key, confirmation, label + pairingId),
    })
  }

  /** Gives what the desktop answers, or fails with its refusal. */
  async ask(desktop: string, method: string, params: Json = {}): Promise<Json> {
    const answer = (await this.call(desktop, method, params)) as unknown as RemoteAnswer
    if (answer.ok) return answer.result ?? null
    throw new Error(`${answer.error.code}: ${answer.error.message}`)
  }

  /** Gives the outcome of one operation. Asks again with the same id until there is one, however often the line is lost. */
  async call(desktop: string, method: string, params: Json = {}): Promise<Json> {
    // One id for all attempts, which marks them as the same operation.
    const requestId = this.options.crypto.randomId()
    // Each new session sends the command again under that id. A failed send is ignored, because
    // the next session repeats it.
    const again = this.on('session', () => {
      this.sendApp(desktop, { kind: 'command', requestId, method, params }).catch(() => undefined)
    })
    try {
      const result = await this.insist(desktop, () => this.command(desktop, method, params, requestId))
      // A large answer is replaced by the hash of a transfer. The transferred bytes hold the whole
      // answer as JSON, so ask reads both kinds alike.
      if (result === null || typeof result !== 'object' || !('transferred' in result)) return result
      const { sha256 } = result.transferred as { readonly sha256: string }
      const bytes = this.received.get(sha256)
      if (!bytes) throw new Error('The answer names a transfer that has not arrived')
      // Taken out once used, so that large answers do not pile up.
      this.received.delete(sha256)
      return JSON.parse(Buffer.from(bytes).toString()) as Json
    } finally {
      again()
    }
  }

  /** Sends a picture and gives what a command needs to name it. */
  async upload(desktop: string, name: string, mimeType: string, bytes: Uint8Array): Promise<UploadedImage> {
    await this.insist(desktop, () => this.sendTransfer(desktop, bytes, mimeType))
    return { name, mimeType, upload: { sha256: transferHash(bytes), size: bytes.length } }
  }

  private async insist<T>(desktop: string, attempt: () => Promise<T>): Promise<T> {
    for (;;) {
      try {
        return await attempt()
      } catch (error) {
        // Only client errors are worth another attempt; anything else goes to the caller. There is
        // no limit on attempts.
        if (!(error instanceof ClientError)) throw error
        // Nothing else tells a phone that the desktop has dropped its session.
        if (error.code === 'TIMEOUT') await this.beginSession(desktop).catch(() => undefined)
      }
      while (!this.hasSession(desktop)) await delay(5)
    }
  }
}
