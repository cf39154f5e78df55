import { randomUUID } from 'node:crypto'
import type { PairingOffer, PairingResult } from '../../../shared/remoteAccess.ts'
import type { RelayClientOptions } from './client.ts'
import { DesktopRelayClient, type PairingFrame } from './desktopClient.ts'
import { parsePairingQr } from './pairingProof.ts'
import type { ServerMessage } from './protocol.ts'

/** Hears once how each offer ended; of the phone only when it is paired. */
type PairingResultCallback = (
  event: { readonly handle: string; readonly result: PairingResult },
  phoneId?: string,
) => void

interface LocalOffer {
  readonly handle: string
  readonly expiresAt: number
  readonly timer: NodeJS.Timeout
  /** The phone that has claimed the offer. */
  phone?: { readonly id: string; readonly knownBefore: boolean }
}

/** The connection that the desktop runs: each offer of a pairing ends once, whatever happens. */
export class PairingClient extends DesktopRelayClient {
  private readonly result: PairingResultCallback
  private readonly cancelPeer: (phoneId: string) => void
  private readonly renderQr: (text: string) => Promise<string>
  private readonly localOffers = new Map<string, LocalOffer>()

  /** `cancelPeer` hears of each phone whose pairing came to nothing; a phone that was paired before stays trusted. */
  constructor(
    options: RelayClientOptions,
    result: PairingResultCallback,
    cancelPeer: (phoneId: string) => void,
    renderQr: (text: string) => Promise<string> = renderPng,
  ) {
    super(options)
    this.result = result
    this.cancelPeer = cancelPeer
    this.renderQr = renderQr
    this.on('disconnected', () => this.endAll('connection_lost'))
    this.on('paired', ({ deviceId }) => {
      for (const [pairingId, { phone, handle }] of this.localOffers) {
        if (phone?.id !== deviceId) continue
        this.takeOffer(pairingId)
        quietly(() => this.result({ handle, result: 'paired' }, deviceId))
      }
    })
  }

  async startPairing(): Promise<PairingOffer> {
    if (!this.connected) throw new Error('connection_lost')
    let pairingId: string | undefined
    try {
      const text = await this.createPairingOffer()
      const qr = parsePairingQr(text, this.options.crypto, this.now())
      const { expiresAt } = qr
      const id = (pairingId = qr.pairingId)
      const timer = setTimeout(() => this.end(id, 'expired'), Math.max(0, expiresAt - this.now()))
      const handle = randomUUID()
      this.localOffers.set(id, { handle, expiresAt, timer })
      const qrDataUrl = await this.renderQr(text)
      if (!this.connected || !this.localOffers.has(id)) throw new Error('The offer has ended')
      return { handle, qrDataUrl, expiresAt }
    } catch {
      if (pairingId !== undefined) this.end(pairingId, 'failed')
      throw new Error('pairing_failed')
    }
  }

  cancelPairing(handle: string): void {
    for (const [pairingId, offer] of this.localOffers) if (offer.handle === handle) this.end(pairingId, 'cancelled')
  }

  forgetPeer(phoneId: string): void {
    this.unpin(phoneId)
  }

  override stop(): void {
    this.endAll('connection_lost')
    super.stop()
  }

  protected override async pairMessage(frame: ServerMessage): Promise<void> {
    if (!('pairingId' in frame)) return
    const { pairingId } = frame
    const offer = this.localOffers.get(pairingId)
    if (!offer || offer.expiresAt <= this.now()) {
      this.end(pairingId, 'expired')
      if (frame.type !== 'pair_reject') await this.reject(pairingId)
      return
    }
    if (frame.type === 'pair_forward') this.noteClaim(offer, frame)
    try {
      await super.pairMessage(frame)
      if (frame.type === 'pair_reject') this.end(pairingId, 'failed')
    } catch {
      this.end(pairingId, 'failed')
    }
  }

  /** The first claim counts: a second one ends the offer, and with it the pairing of the first. */
  private noteClaim(offer: LocalOffer, { phone }: Extract<PairingFrame, { type: 'pair_forward' }>): void {
    offer.phone ??= { id: phone.deviceId, knownBefore: this.pins.has(phone.deviceId) }
  }

  private endAll(result: PairingResult): void {
    for (const pairingId of this.localOffers.keys()) this.end(pairingId, result)
  }

  private end(pairingId: string, result: PairingResult): void {
    const offer = this.takeOffer(pairingId)
    if (!offer) return
    const { phone } = offer
    if (phone) {
      // Whoever claims an offer has proven nothing yet, and must not cost a paired phone its place.
      if (!phone.knownBefore) this.unpin(phone.id)
      quietly(() => this.cancelPeer(phone.id))
      this.reject(pairingId).catch(() => undefined)
    }
    quietly(() => this.result({ handle: offer.handle, result }))
  }

  /** Whoever takes an offer out ends it; nobody else can any more. */
  private takeOffer(pairingId: string): LocalOffer | undefined {
    const offer = this.localOffers.get(pairingId)
    clearTimeout(offer?.timer)
    this.localOffers.delete(pairingId)
    this.forgetOffer(pairingId)
    return offer
  }

  private async reject(pairingId: string): Promise<void> {
    await this.request({ type: 'pair_reject', pairingId }).catch(() => undefined)
  }
}

async function renderPng(text: string): Promise<string> {
  const { default: qrcode } = await import('qrcode')
  return qrcode.toDataURL(text, { errorCorrectionLevel: 'M', width: 460, margin: 4 })
}

function quietly(callback: () => void): void {
  try {
    callback()
  } catch (error) {
    console.error('Could not report the end of a pairing', error)
  }
}
