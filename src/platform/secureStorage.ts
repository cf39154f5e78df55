import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { Entry } from '@napi-rs/keyring'
import { macKeychain } from './macKeychain.ts'

export interface SecureStorage {
  readonly isEncryptionAvailable: () => boolean
  /**
   * On a Mac: gets the key, for which the user may have to unlock the keychain. Nothing can be encrypted or decrypted
   * before. Who has refused is asked again only for something they have pressed. Never rejects.
   */
  readonly open?: (pressed?: boolean) => Promise<void>
  /** Throws when the system's keychain can't be used. */
  readonly encryptString: (text: string) => Buffer
  readonly decryptString: (bytes: Uint8Array) => string
}

const NONCE_BYTES = 12
const TAG_BYTES = 16

let key: Buffer | undefined
let opening: Promise<void> | undefined
let refused = false

/** Encrypts with one random key that the operating system's keychain keeps. Without a keychain nothing is encrypted. */
export const secureStorage: SecureStorage = {
  ...(process.platform === 'darwin' ? { open: openOnMac } : {}),

  isEncryptionAvailable() {
    try {
      masterKey()
      return true
    } catch {
      return false
    }
  },

  encryptString(text) {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', masterKey(), nonce)
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), body])
  },

  decryptString(bytes) {
    const tagEnd = NONCE_BYTES + TAG_BYTES
    if (bytes.length < tagEnd) throw new Error('Not an encrypted text')
    const decipher = createDecipheriv('aes-256-gcm', masterKey(), bytes.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    })
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, tagEnd))
    return Buffer.concat([decipher.update(bytes.subarray(tagEnd)), decipher.final()]).toString('utf8')
  },
}

function masterKey(): Buffer {
  if (key) return key
  if (process.platform === 'darwin') throw new Error('The keychain has not been opened')
  const keychain = desktopKeychain()
  let text = keychain.getPassword()
  if (text === null) {
    keychain.setPassword(newKey())
    // What counts is what the next start will find.
    text = keychain.getPassword()
  }
  return (key = checkedKey(text))
}

function openOnMac(pressed = false): Promise<void> {
  if (refused && pressed) opening = undefined
  return (opening ??= readMacKey())
}

async function readMacKey(): Promise<void> {
  refused = false
  try {
    let text = await macKeychain.getPassword()
    if (text === null) {
      await macKeychain.setPassword(newKey())
      text = await macKeychain.getPassword()
    }
    key = checkedKey(text)
  } catch (error) {
    refused = true
    console.warn('Secrets can not be read or stored', error)
  }
}

const newKey = (): string => randomBytes(32).toString('base64')

function checkedKey(text: string | null): Buffer {
  const found = Buffer.from(text ?? '', 'base64')
  if (found.length !== 32) throw new Error('The keychain entry "kIVO" does not hold a key of ours')
  return found
}

function desktopKeychain(): Entry {
  // Takes longer to load than all else that the window waits for.
  const keyring = createRequire(import.meta.url)('@napi-rs/keyring') as typeof import('@napi-rs/keyring')
  // The kernel's key ring, which would step in on Linux, forgets everything when the computer restarts.
  return new keyring.Entry('kIVO', 'secure storage', { linux: { store: 'secret-service' } })
}
