import { AsyncLocalStorage } from 'node:async_hooks'
import * as z from 'zod'
import { setting, writeSetting } from '../db/settings.ts'

/** Encrypts with the operating system's keychain. */
interface McpSecureStorage {
  /** Where the user may have to unlock the keychain: asks them, again only for what they have `pressed`. */
  readonly open?: (pressed?: boolean) => Promise<void>
  readonly isEncryptionAvailable: () => boolean
  readonly encryptString: (text: string) => Uint8Array
  readonly decryptString: (bytes: Uint8Array) => string
}

/** A token that the user gave, or what an OAuth login left. */
export interface McpSecret {
  readonly token?: string
  readonly accessToken?: string
  readonly refreshToken?: string
  readonly expiresAt?: number
  /** Renewing the login has failed. */
  readonly needsLogin?: boolean
  readonly clientId?: string
  readonly clientSecret?: string
  readonly redirectUri?: string
  readonly tokenEndpoint?: string
  /** What the login was for, as the server writes it. Without it, older logins were for the server's address. */
  readonly resource?: string
}

const SECRETS_KEY = 'mcpSecrets'

let storage: McpSecureStorage | undefined

export function configureMcpStorage(secureStorage: McpSecureStorage): void {
  storage = secureStorage
}

/** Something that the user has begun, and whether it may still ask those who have refused before. */
const begun = new AsyncLocalStorage<{ mayAsk: boolean }>()

/**
 * Runs what the user has begun. The first time that this needs a secret, be it hours later, they are asked for the keychain
 * even if they have refused before.
 */
export function asBegunByUser<T>(work: () => T): T {
  return begun.run({ mayAsk: true }, work)
}

/** To be awaited before a secret is read or stored. Who waits for it must not be who answers the window's other requests. */
export async function openSecureStorage(pressed = false): Promise<void> {
  const work = begun.getStore()
  const again = pressed || work?.mayAsk === true
  if (work) work.mayAsk = false
  await storage?.open?.(again)
}

/** Asks for nothing where the user would have to answer. */
export function hasSecureStorage(): boolean {
  return storage !== undefined && (storage.open !== undefined || storage.isEncryptionAvailable())
}

export function requireSecureStorage(): McpSecureStorage {
  if (!storage?.isEncryptionAvailable()) {
    throw new Error('System secure storage is unavailable. Unlock your keychain and retry.')
  }
  return storage
}

/** Opens the secure storage if there are secrets in it. */
export async function openSecrets(pressed = false): Promise<void> {
  if (Object.keys(secretMap()).length > 0) await openSecureStorage(pressed)
}

/** Null also when the secret can't be read now: the server then counts as one without a login. */
export function getSecret(id: string): McpSecret | null {
  const text = secretMap()[id]
  if (text === undefined) return null
  try {
    return JSON.parse(requireSecureStorage().decryptString(Buffer.from(text, 'base64'))) as McpSecret
  } catch {
    return null
  }
}

export function setSecret(id: string, secret: McpSecret): void {
  const { encryptString } = requireSecureStorage()
  let text: string
  try {
    text = Buffer.from(encryptString(JSON.stringify(secret))).toString('base64')
  } catch {
    throw new Error('Could not encrypt MCP credentials. Unlock system secure storage and retry.')
  }
  writeSetting(SECRETS_KEY, { ...secretMap(), [id]: text })
}

/** Needs no keychain. */
export function removeSecret(id: string): void {
  const { [id]: _removed, ...others } = secretMap()
  writeSetting(SECRETS_KEY, others)
}

function secretMap(): Readonly<Record<string, string>> {
  return z.record(z.string(), z.string()).parse(setting<unknown>(SECRETS_KEY, {}))
}
