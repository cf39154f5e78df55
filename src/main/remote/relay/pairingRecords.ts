import * as z from 'zod'
import { LABELS } from './labels.ts'
import { absoluteUrl, id, publicKey, signature } from './protocol.ts'

/** What the QR code tells a phone. */
export const PairingQr = z.strictObject({
  v: z.literal(1),
  relayUrl: absoluteUrl,
  desktopId: id,
  desktopKey: publicKey,
  pairingId: id,
  pairingSecret: publicKey,
  expiresAt: z.int().positive(),
})
export type PairingQr = Readonly<z.infer<typeof PairingQr>>

export const pairOffer = z.strictObject({
  pairingId: id,
  phoneKey: publicKey,
  ephemeral: publicKey,
  challenge: publicKey,
})
export type PairOffer = Readonly<z.infer<typeof pairOffer>>

export const pairReply = z.strictObject({
  pairingId: id,
  phoneKey: publicKey,
  desktopKey: publicKey,
  phoneEphemeral: publicKey,
  desktopEphemeral: publicKey,
  challenge: publicKey,
  signature,
})
export type PairReply = Readonly<z.infer<typeof pairReply>>

export const pairConfirm = z.strictObject({ pairingId: id, signature })

/** What both sides of a pairing sign. */
export function pairTranscript(reply: Omit<PairReply, 'signature'>): string {
  const { pairingId, phoneKey, desktopKey, phoneEphemeral, desktopEphemeral, challenge } = reply
  return JSON.stringify([
    LABELS.pairingTranscript,
    1,
    pairingId,
    phoneKey,
    desktopKey,
    phoneEphemeral,
    desktopEphemeral,
    challenge,
  ])
}
