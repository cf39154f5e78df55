import { type CryptoSuite, type Identity, parseUtf8Json } from './crypto.ts'
import { LABELS } from './labels.ts'
import { pairConfirm, PairingQr, pairOffer, type PairReply, pairTranscript } from './pairingRecords.ts'
import { LIMITS } from './protocol.ts'
import { relayUrlFault } from './relayUrl.ts'

const PREFIX = 'kivo-pair:1:'
const MAX_QR_CHARS = 2048

export function encodePairingQr(qr: PairingQr, crypto: CryptoSuite): string {
  return PREFIX + crypto.encode(new TextEncoder().encode(JSON.stringify(PairingQr.parse(qr))))
}

export function parsePairingQr(text: string, crypto: CryptoSuite, now = Date.now()): PairingQr {
  if (!text.startsWith(PREFIX) || text.length > MAX_QR_CHARS) throw new Error('Invalid pairing QR')
  const qr = PairingQr.parse(parseUtf8Json(crypto.decode(text.slice(PREFIX.length))))
  const fault = relayUrlFault(qr.relayUrl)
  if (fault) throw new Error(fault === 'insecure' ? 'Pairing requires WSS' : 'Invalid relay URL')
  const current = qr.expiresAt > now && qr.expiresAt <= now + LIMITS.pairingTtlMs
  if (!current || crypto.deviceId(qr.desktopKey) !== qr.desktopId) {
    throw new Error('Expired or invalid desktop identity')
  }
  return qr
}

/** The key that only those have who have seen the QR code. */
export function pairingProofKey(qr: PairingQr, crypto: CryptoSuite): Uint8Array {
  return crypto.derive(crypto.decode(qr.pairingSecret), LABELS.pairingProofKey)
}

/** The desktop's side of one pairing. */
export class PairingResponder {
  private readonly crypto: CryptoSuite
  private readonly identity: Identity
  private readonly qr: PairingQr
  private readonly phoneKey: string
  private readonly key: Uint8Array
  /** From the accepted claim until its one confirmation. */
  private transcript: string | undefined

  /** The phone's key is the one that the relay reports. */
  constructor(crypto: CryptoSuite, identity: Identity, qr: PairingQr, phoneKey: string) {
    if (qr.desktopKey !== identity.publicKey) throw new Error('Wrong desktop identity')
    this.crypto = crypto
    this.identity = identity
    this.qr = qr
    this.phoneKey = phoneKey
    this.key = pairingProofKey(qr, crypto)
  }

  /** Gives the sealed reply to the phone's claim. */
  accept(payload: string): string {
    const { pairingId } = this.qr
    const offer = pairOffer.parse(this.crypto.open(this.key, payload, LABELS.pairingClaim + pairingId))
    if (offer.pairingId !== pairingId || offer.phoneKey !== this.phoneKey) throw new Error('Pairing identity mismatch')
    const reply: Omit<PairReply, 'signature'> = {
      pairingId,
      phoneKey: this.phoneKey,
      desktopKey: this.identity.publicKey,
      phoneEphemeral: offer.ephemeral,
      desktopEphemeral: this.crypto.encode(this.crypto.kx().publicKey),
      challenge: offer.challenge,
    }
    this.transcript = pairTranscript(reply)
    const signature = this.crypto.sign(this.identity, this.transcript)
    return this.crypto.seal(this.key, { ...reply, signature }, LABELS.pairingReply + pairingId)
  }

  /** Fails unless the phone itself has confirmed this very pairing. */
  confirm(payload: string): void {
    if (this.transcript === undefined) throw new Error('Pairing not started')
    const { pairingId } = this.qr
    const label = LABELS.pairingConfirmation
    const confirmation = pairConfirm.parse(this.crypto.open(this.key, payload, label + pairingId))
    if (confirmation.pairingId !== pairingId) throw new Error('Wrong pairing')
    this.crypto.verify(this.phoneKey, label + this.transcript, confirmation.signature)
    this.transcript = undefined
  }
}
