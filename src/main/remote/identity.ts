import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SecureStorage } from '../../platform/shell.ts'
import { replaceText } from '../base/files.ts'
import { IDENTITY } from '../backup/contents.ts'
import type { CryptoSuite, Identity } from './relay/crypto.ts'

/** By this the phones know the desktop. Kept in the user-data folder, sealed with the system's keychain. */
export interface IdentityStore {
  /** To be awaited before the others: the user may have to unlock the keychain. Never rejects. */
  readonly open: (pressed?: boolean) => Promise<void>
  /** The desktop's identity, made when there is none. One that can't be read is never replaced by this. */
  readonly load: (crypto: CryptoSuite) => Identity
  readonly reset: (crypto: CryptoSuite) => Identity
}

export function identityStore(folder: string, storage: SecureStorage): IdentityStore {
  const file = join(folder, IDENTITY)
  const check = (): void => {
    if (!storage.isEncryptionAvailable()) throw new Error('secure_storage_unavailable')
  }
  const reset = (crypto: CryptoSuite): Identity =>
    safely(() => {
      check()
      const identity = crypto.identity()
      replaceText(file, storage.encryptString(crypto.serializeIdentity(identity)), 0o600)
      return identity
    })
  const load = (crypto: CryptoSuite): Identity =>
    safely(() => {
      check()
      return existsSync(file) ? crypto.restoreIdentity(storage.decryptString(readFileSync(file))) : reset(crypto)
    })
  return { open: async (pressed) => storage.open?.(pressed), load, reset }
}

function safely<T>(work: () => T): T {
  try {
    return work()
  } catch (error) {
    throw new Error('secure_storage_unavailable', { cause: error })
  }
}
