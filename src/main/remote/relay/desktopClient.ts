/*
 * Runs the desktop's side of a pairing over the relay connection. An offer is kept in memory from
 * its creation until it is completed, rejected, found expired or cut off by a disconnect. In
 * between, the relay's frames pass through pairMessage to advance: a claim is answered, a
 * confirmation pins the phone, and a completion announces it. A step that fails ends the offer.
 */
import { RelayClient, type RelayClientOptions } from './client.ts'
import { encodePairingQr, PairingResponder } from './pairingProof.ts'
import type { PairingQr } from './pairingRecords.ts'
import type { Peer, ServerMessage } from './protocol.ts'

export type PairingFrame = Extract<ServerMessage, { pairingId: string }>

interface Offer {
  readonly qr: PairingQr
  /** Since a phone's claim was accepted. */
  pairing?: { readonly responder: PairingResponder; readonly peer: Peer }
}

/** The desktop's connection: pairs phones, and asks the relay about them. */
export class DesktopRelayClient extends RelayClient {
  private readonly offers = new Map<string, Offer>()

  constructor(options: RelayClientOptions) {
    super('desktop', options)
    this.on('disconnected', () => this.offers.clear())
  }

  /** Gives the text for the QR code. The secret in it never goes to the relay. */
  async createPairingOffer(): Promise<string> {
    const { crypto, identity, url } = this.options
    const now = this.now()
    for (const { qr } of this.offers.values()) if (qr.expiresAt <= now) this.forgetOffer(qr.pairingId)
    const qr = crypto.createPairingOffer(identity, url, now)
    const { pairingId, expiresAt } = qr
    // Stored before the relay knows of it, so that a claim can't arrive for an offer that isn't
    // there yet.
    this.offers.set(pairingId, { qr })
    try {
      // The relay gets only a hash of the token's bytes; the phone later shows the token itself.
      const tokenHash = crypto.hash(crypto.decode(crypto.token(qr)))
      await this.request({ type: 'pair_offer_create', pairingId, tokenHash, expiresAt })
    } catch (error) {
      this.forgetOffer(pairingId)
      throw error
    }
    return encodePairingQr(qr, crypto)
  }

  listDevices(): Promise<ServerMessage> {
    return this.request({ type: 'list_devices' })
  }

  async revokeDevice(deviceId: string): Promise<void> {
    // The phone stays pinned if the relay refuses or can't be reached.
    await this.request({ type: 'revoke_device', deviceId })
    this.unpin(deviceId)
  }

  /** Wakes a phone. The hint is the id of a notification that it may ask for. */
  push(phoneId: string, hint?: string): Promise<ServerMessage> {
    return this.request({ type: 'push_send', phoneId, ...(hint === undefined ? {} : { hint }) })
  }

  protected forgetOffer(pairingId: string): void {
    this.offers.delete(pairingId)
  }

  protected override async pairMessage(frame: ServerMessage): Promise<void> {
    if (!('pairingId' in frame)) return
    try {
      await this.advance(frame)
    } catch (error) {
      this.forgetOffer(frame.pairingId)
      // Not awaited, and its own failure is swallowed, so that the caller gets the error that
      // ended the pairing.
      this.request({ type: 'pair_reject', pairingId: frame.pairingId }).catch(() => undefined)
      throw error
    }
  }

  private async advance(frame: PairingFrame): Promise<void> {
    const { pairingId } = frame
    const offer = this.offers.get(pairingId)
    // An offer ends at the very millisecond: with expiresAt 5000 it is open at 4999 and no longer
    // at 5000.
    const open = offer && offer.qr.expiresAt > this.now()
    const pairing = offer?.pairing
    switch (frame.type) {
      case 'pair_forward': {
        if (!open || pairing) throw new Error('Invalid pairing offer')
        const { crypto, identity } = this.options
        const responder = new PairingResponder(crypto, identity, offer.qr, frame.phone.publicKey)
        const payload = responder.accept(frame.payload)
        // Set only once the payload is accepted, and before the wait below, so that a second claim
        // in the meantime is refused.
        offer.pairing = { responder, peer: frame.phone }
        await this.request({ type: 'pair_reply', pairingId, payload })
        return
      }
      case 'pair_confirm': {
        if (!open || !pairing) throw new Error('Unknown pairing')
        const { responder, peer } = pairing
        responder.confirm(frame.payload)
        await this.pin(peer)
        // Comparing the object itself covers an offer that was removed as well as one that was
        // replaced during the wait.
        if (this.offers.get(pairingId) !== offer) {
          // It ended while the phone was being stored.
          this.unpin(peer.deviceId)
          throw new Error('Unknown pairing')
        }
        await this.request({ type: 'pair_complete', pairingId, phoneId: peer.deviceId })
        return
      }
      case 'pair_complete': {
        const { deviceId, publicKey } = frame.peer
        // The relay's word alone isn't enough: the phone must be pinned already, and its key must
        // be the one that made the claim.
        if (!pairing || !this.pins.has(deviceId) || publicKey !== pairing.peer.publicKey) {
          throw new Error('Unverified pairing')
        }
        this.forgetOffer(pairingId)
        this.emit('paired', frame.peer)
        return
      }
      case 'pair_reject':
        // Doesn't throw, so no rejection is sent back in answer to one.
        this.forgetOffer(pairingId)
        return
      case 'pair_reply':
    }
  }
}
