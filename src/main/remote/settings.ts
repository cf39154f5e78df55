import type { RemoteAccessSettings } from '../../shared/remoteAccess.ts'
import { isRecord } from '../../shared/json.ts'
import { changeNotice } from '../base/changeNotice.ts'
import { setting, writeSetting } from '../db/settings.ts'
import { relayUrlFault } from './relay/relayUrl.ts'

/** Nobody runs a relay under this name: whoever distributes the application puts the address of theirs here. */
export const DEFAULT_RELAY_URL = 'wss://relay.kivo.invalid/v1/ws'

const KEY = 'remoteAccess'
const MAX_URL = 2048

export const DEFAULT_SETTINGS: RemoteAccessSettings = {
  enabled: false,
  terminal: false,
  relay: 'default',
  customUrl: null,
}

const saved = changeNotice<RemoteAccessSettings>()

/** Hears of every save, also of one that changes nothing. */
export const onRemoteAccessSaved = saved.subscribe

/** Fails with "invalid_url" when what is stored, or the relay that it leads to, can't be used. */
export function getSettings(): RemoteAccessSettings {
  const stored = setting<unknown>(KEY, undefined)
  return stored === undefined ? DEFAULT_SETTINGS : validateSettings(stored)
}

export function saveSettings(input: unknown): RemoteAccessSettings {
  const settings = validateSettings(input)
  writeSetting(KEY, settings)
  saved.notify(settings)
  return settings
}

/** The relay that the settings lead to. */
export function relayUrl({ relay, customUrl }: RemoteAccessSettings): string {
  return validateRelayUrl(relay === 'custom' ? customUrl : (process.env['KIVO_RELAY_URL'] ?? DEFAULT_RELAY_URL))
}

function validateSettings(input: unknown): RemoteAccessSettings {
  if (!isRecord(input)) return refuse()
  const { enabled, terminal, relay, customUrl } = input
  if (typeof enabled !== 'boolean' || (relay !== 'default' && relay !== 'custom')) return refuse()
  if (customUrl !== null && typeof customUrl !== 'string') return refuse()
  const settings: RemoteAccessSettings = {
    enabled,
    terminal: terminal === true,
    relay,
    customUrl: customUrl ? validateRelayUrl(customUrl) : null,
  }
  relayUrl(settings)
  return settings
}

/** Gives the address as URLs are written, so that two of one relay are the same text. */
export function validateRelayUrl(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_URL || value !== value.trim()) return refuse()
  // An empty query or fragment does not show in the parsed URL.
  return /[?#]/.test(value) || relayUrlFault(value) ? refuse() : new URL(value).href
}

function refuse(): never {
  throw new Error('invalid_url')
}
