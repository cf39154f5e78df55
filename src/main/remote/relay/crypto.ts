/*
 * Turns libsodium's primitives into the operations that pairing and the relay connection need:
 * identities and signatures, hashes, derived keys and sealed JSON. Text results are unpadded
 * URL-safe base64, so encode and decode mark the border between text and bytes. The suite keeps no
 * keys: callers pass in those that a call uses. createCrypto hands out a suite only once the
 * library is ready.
 */
import { isUtf8 } from 'node:buffer'
import { randomBytes } from 'node:crypto'
import type Sodium from 'libsodium-wrappers-sumo'
import * as z from 'zod'
import { LABELS } from './labels.ts'
import { PairingQr } from './pairingRecords.ts'
import { id, LIMITS, publicKey, signature } from './protocol.ts'

/** A device's long-lived key pair and the id that follows from it. */
const IdentitySchema = z.strictObject({ deviceId: id, publicKey, privateKey: signature })
export type Identity = Readonly<z.infer<typeof IdentitySchema>>

export type KeyPair = { readonly publicKey: Uint8Array; readonly privateKey: Uint8Array }

/**
 * Also the length of seeds and of full hashes.
 */
const KEY_BYTES = 32
const ID_BYTES = 16
const NONCE_BYTES = 24
const TAG_BYTES = 16

/** The library is large, and most users never switch remote access on. */
export async function createCrypto(): Promise<CryptoSuite> {
  const { default: sodium } = await import('libsodium-wrappers-sumo')
  // The library's functions can't be used before this resolves.
  await sodium.ready
  return new CryptoSuite(sodium)
}

/** Every cryptographic operation of remote access. */
export class CryptoSuite {
  readonly sodium: typeof Sodium
  /** The library's own takes a call for every four bytes, and each frame needs an id. */
  readonly random: (bytes: number) => Uint8Array = randomBytes

  constructor(sodium: typeof Sodium) {
    this.sodium = sodium
  }

  encode(bytes: Uint8Array): string {
    return this.sodium.to_base64(bytes, this.sodium.base64_variants.URLSAFE_NO_PADDING)
  }

  decode(text: string): Uint8Array {
    return this.sodium.from_base64(text, this.sodium.base64_variants.URLSAFE_NO_PADDING)
  }

  randomId(): string {
    return this.encode(this.random(ID_BYTES))
  }

  hash(data: Uint8Array | string): string {
    return this.encode(this.sodium.crypto_generichash(KEY_BYTES, data, null))
  }

  /**
   * Hashes the key's bytes, not its text. The 16 bytes of the result become 22 characters.
   */
  deviceId(key: string): string {
    return this.encode(this.sodium.crypto_generichash(ID_BYTES, this.decode(key), null))
  }

  identity(): Identity {
    return this.identityOf(this.random(KEY_BYTES))
  }

  /**
   * The same seed gives the same pair each time, which is what lets restoreIdentity recompute a
   * stored identity and compare.
   */
  private identityOf(seed: Uint8Array): Identity {
    const pair = this.sodium.crypto_sign_seed_keypair(seed)
    const key = this.encode(pair.publicKey)
    return { deviceId: this.deviceId(key), publicKey: key, privateKey: this.encode(pair.privateKey) }
  }

  serializeIdentity(identity: Identity): string {
    // The round trip makes an inconsistent identity fail here, before it is stored, rather than at
    // the next start.
    const { deviceId, publicKey, privateKey } = this.restoreIdentity(JSON.stringify(identity))
    return JSON.stringify({ deviceId, publicKey, privateKey })
  }

  restoreIdentity(text: string): Identity {
    const identity = IdentitySchema.parse(JSON.parse(text))
    // An Ed25519 private key is 64 bytes: the seed, then the public key. The first half is
    // therefore enough to derive all three fields again.
    const derived = this.identityOf(this.decode(identity.privateKey).subarray(0, KEY_BYTES))
    const consistent =
      derived.publicKey === identity.publicKey &&
      derived.privateKey === identity.privateKey &&
      derived.deviceId === identity.deviceId
    if (!consistent) throw new Error('Invalid identity')
    return identity
  }

  sign(identity: Identity, text: string): string {
    return this.encode(this.sodium.crypto_sign_detached(text, this.decode(identity.privateKey)))
  }

  /**
   * Returns nothing and throws on a mismatch, so a caller can't overlook a failed check.
   */
  verify(key: string, text: string, signed: string): void {
    if (this.sodium.crypto_sign_verify_detached(this.decode(signed), text, this.decode(key))) return
    throw new Error('Identity verification failed')
  }

  /** What a phone shows the relay to claim an offer. */
  token(qr: PairingQr): string {
    return this.encode(this.derive(this.decode(qr.pairingSecret), LABELS.relayToken))
  }

  /**
   * The secret is the hash's key and the context its message, so one secret gives unrelated keys
   * for different labels.
   */
  derive(key: Uint8Array, context: string): Uint8Array {
    return this.sodium.crypto_generichash(KEY_BYTES, context, key)
  }

  /**
   * The result is nonce, ciphertext and tag in one. The context is authenticated but not included,
   * so open needs the same one. For {"a":1} that is 24 + 7 + 16 = 47 bytes, or 63 characters.
   */
  seal(key: Uint8Array, value: unknown, context: string): string {
    const nonce = this.random(NONCE_BYTES)
    const text = JSON.stringify(value)
    const box = this.sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(text, context, null, nonce, key)
    const sealed = new Uint8Array(NONCE_BYTES + box.length)
    sealed.set(nonce)
    sealed.set(box, NONCE_BYTES)
    return this.encode(sealed)
  }

  open(key: Uint8Array, text: string, context: string): unknown {
    const sealed = this.decode(text)
    // Anything under 40 bytes can't hold both nonce and tag. A wrong key, a changed byte or
    // another context fails later, in the decryption.
    if (sealed.length < NONCE_BYTES + TAG_BYTES) throw new Error('Invalid pairing proof')
    const nonce = sealed.subarray(0, NONCE_BYTES)
    const box = sealed.subarray(NONCE_BYTES)
    return parseUtf8Json(this.sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, box, context, nonce, key))
  }

  createPairingOffer(identity: Identity, relayUrl: string, now = Date.now()): PairingQr {
    return PairingQr.parse({
      v: 1,
      relayUrl,
      desktopId: identity.deviceId,
      desktopKey: identity.publicKey,
      pairingId: this.randomId(),
      pairingSecret: this.encode(this.random(KEY_BYTES)),
      expiresAt: now + LIMITS.pairingTtlMs,
    })
  }

  kx(): KeyPair {
    return this.sodium.crypto_kx_seed_keypair(this.random(KEY_BYTES))
  }
}

/** Bytes that are no UTF-8 fail instead of turning into other characters. */
export function parseUtf8Json(bytes: Uint8Array): unknown {
  // Many times as fast as a strict TextDecoder.
  if (!isUtf8(bytes)) throw new Error('Invalid UTF-8')
  // The array may be a view into a larger buffer; without offset and length its neighbours would
  // be parsed, too.
  return JSON.parse(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString())
}
