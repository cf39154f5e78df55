/*
 * Keeps the user's OpenRouter keys encrypted in the settings, tells the state of the connection
 * and tests the active key against the service. Saving and removing write the keys and the status
 * in one transaction and then give notice, on which the client ends calls that have lost their
 * key. Plain keys exist only in the results of credential and on the way through saving and
 * testing. A replaced key stays while open requests still need it, and pruneCredentials drops it
 * afterwards.
 */
import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import type { OpenRouterConnection } from '../../shared/openrouterViews.ts'
import { changeNotice } from '../base/changeNotice.ts'
import { transaction } from '../db/open.ts'
import { credentialsOfOpenRequests } from '../db/openrouterRequests.ts'
import { setting, writeSetting } from '../db/settings.ts'
import { hasSecureStorage, openSecureStorage, requireSecureStorage } from '../mcp/secrets.ts'
import { callService, isSuccess, statusOf } from './service.ts'

/** The user's keys, encrypted. Beside the active one only those stay that open requests were sent with. */
interface OpenRouterCredentials {
  readonly active: string | null
  /** By credential id, in base64. */
  readonly encrypted: Readonly<Record<string, string>>
}

export interface OpenRouterCredential {
  readonly id: string
  readonly key: string
}

const CREDENTIALS = 'openrouter.credentials'
const STATUS = 'openrouter.status'
const TEST_LIMIT_MS = 15_000

const keyInput = z.strictObject({
  key: z
    .string()
    .regex(/^[\w-]{16,512}$/)
    .exactOptional(),
})

const MESSAGES: Partial<Record<OpenRouterConnection['status'], string>> = {
  missing: 'Add an OpenRouter key to use API models.',
  invalid: 'OpenRouter rejected this key. Replace it and test again.',
  unavailable:
    'OpenRouter or secure credential storage is unavailable. Retry when connected and your keychain is unlocked.',
}

const change = changeNotice()

/** Tells of every change of key, models, budget and ledger. */
export const onOpenRouterChanged = change.subscribe
export const changed = (): void => change.notify()

export function credentials(): OpenRouterCredentials {
  return setting<OpenRouterCredentials>(CREDENTIALS, { active: null, encrypted: {} })
}

/** Opens the secure storage if a key is in it. */
export async function openKey(pressed = false): Promise<void> {
  if (credentials().active !== null) await openSecureStorage(pressed)
}

/** Null also when the key can't be decrypted now. */
export function credential(id = credentials().active): OpenRouterCredential | null {
  // The ledger passes the id that a request was sent with, which may belong to a replaced key.
  const text = id === null ? undefined : credentials().encrypted[id]
  if (id === null || text === undefined) return null
  try {
    return { id, key: requireSecureStorage().decryptString(Buffer.from(text, 'base64')) }
  } catch {
    return null
  }
}

/** Forgets replaced keys as soon as no open request needs them for asking what it did cost. */
export function pruneCredentials(): void {
  const { active, encrypted } = credentials()
  const kept = neededKeys(encrypted, active)
  // What is kept is a part of what was there, so a lower count is enough to show a change, and
  // without one nothing is written.
  if (Object.keys(kept).length < Object.keys(encrypted).length) writeSetting(CREDENTIALS, { active, encrypted: kept })
}

function neededKeys(encrypted: OpenRouterCredentials['encrypted'], active: string | null = null): typeof encrypted {
  // A null among the ids does no harm, since the stored ids are strings and none equals it.
  const needed = new Set([active, ...credentialsOfOpenRequests()])
  return Object.fromEntries(Object.entries(encrypted).filter(([id]) => needed.has(id)))
}

export function connection(): OpenRouterConnection {
  const hasKey = credentials().active !== null
  const status = connectionStatus(hasKey)
  const message = MESSAGES[status]
  return {
    hasKey,
    secureStorage: hasSecureStorage(),
    status,
    catalogStatus: setting<OpenRouterConnection['catalogStatus']>('openrouter.catalogStatus', 'unavailable'),
    ...(message === undefined ? {} : { message }),
  }
}

function connectionStatus(hasKey: boolean): OpenRouterConnection['status'] {
  if (!hasKey) return 'missing'
  // The result of the last test counts only while the key can be decrypted; until then even a key
  // that was "ok" shows as unavailable.
  return credential() ? setting<OpenRouterConnection['status']>(STATUS, 'untested') : 'unavailable'
}

export function saveKey(input: unknown): OpenRouterConnection {
  const parsed = keyInput.safeParse(input)
  if (!parsed.success) {
    throw new Error('Invalid OpenRouter key. Paste a key without spaces, control characters, or quotes.')
  }
  const { key } = parsed.data
  // The key may be left out: an empty object changes nothing and just gives the present state.
  if (key === undefined) return connection()

  // Done before anything is written, so a failure leaves the old key in place.
  const ciphertext = encrypt(key)
  const id = randomUUID()
  transaction(() => {
    // The active id isn't passed, so the key being replaced stays only if an open request was sent
    // with it. With A active and one open request of B, what remains is B and the new key.
    const encrypted = { ...neededKeys(credentials().encrypted), [id]: ciphertext }
    writeSetting(CREDENTIALS, { active: id, encrypted })
    writeSetting(STATUS, 'untested')
  })
  // Given after the transaction, so that listeners read what has been committed.
  changed()
  return connection()
}

function encrypt(key: string): string {
  const { encryptString } = requireSecureStorage()
  try {
    return Buffer.from(encryptString(key)).toString('base64')
  } catch {
    throw new Error('Could not encrypt OpenRouter credentials. Unlock system secure storage and retry.')
  }
}

/** Forgets every key. What open requests did cost can't be asked any more, so they stay reserved. */
export function removeKey(): OpenRouterConnection {
  transaction(() => {
    writeSetting(CREDENTIALS, { active: null, encrypted: {} })
    writeSetting(STATUS, 'missing')
  })
  changed()
  return connection()
}

export async function testConnection(): Promise<OpenRouterConnection> {
  await openKey(true)
  const tested = credential()
  if (!tested) return connection()
  const status = await testKey(tested.key)
  // The key may have been replaced or removed during the test, and then the result tells nothing
  // about the present one.
  if (credentials().active === tested.id) {
    writeSetting(STATUS, status)
    changed()
  }
  return connection()
}

async function testKey(key: string): Promise<OpenRouterConnection['status']> {
  try {
    const response = await callService('/key', { key, signal: AbortSignal.timeout(TEST_LIMIT_MS) })
    // The status is all that is needed, so the body is dropped unread.
    response.destroy()
    if (isSuccess(response)) return 'ok'
    // Only these two speak about the key itself. A 500 or a timeout leaves open whether it is
    // valid.
    return [401, 403].includes(statusOf(response)) ? 'invalid' : 'unavailable'
  } catch {
    return 'unavailable'
  }
}
