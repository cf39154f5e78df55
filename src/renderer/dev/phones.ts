/*
 * Plays remote access with settings, relay status and paired phones held in a closure. Status and
 * phones change through two small helpers that store the new value and then emit it, so
 * subscribers and later reads agree. Changing the settings also moves the status, while pairing
 * yields a code and a handle that cancelling sends back as an event. No phone is added by pairing
 * here.
 */
import { toDataURL } from 'qrcode'
import type { KivoApi } from '../../shared/api.ts'
import type { PairingEvent, PhoneView, RemoteAccessSettings, RemoteAccessStatus } from '../../shared/remoteAccess.ts'
import { channel } from './channel.ts'
import { ago } from './data.ts'

const HOUR = 3_600_000

/** Two paired phones and a relay, or nothing of it yet. */
export function fakeRemoteAccess(newcomer: boolean): KivoApi['remoteAccess'] {
  const onStatus = channel<RemoteAccessStatus>()
  const onPairing = channel<PairingEvent>()
  const onDevices = channel<readonly PhoneView[]>()
  let settings: RemoteAccessSettings = { enabled: !newcomer, terminal: false, relay: 'default', customUrl: null }
  let status: RemoteAccessStatus = {
    state: newcomer ? 'disabled' : 'connected',
    relayUrl: 'wss://relay.kivo.example/v1/ws',
  }
  let phones: readonly PhoneView[] = newcomer
    ? []
    : [
        {
          id: '7c2e91b4kQ0xYt2nPd8sVw',
          name: 'Mara’s phone',
          pairedAt: ago(600 * HOUR),
          lastSeenAt: ago(HOUR),
          online: true,
          otherRelay: false,
        },
        {
          id: 'e05d3af8Lm1zRb7cHf4gJu',
          name: 'Spare phone',
          pairedAt: ago(1800 * HOUR),
          lastSeenAt: null,
          online: false,
          otherRelay: true,
        },
      ]
  // Status changes go through here, because a bare assignment would leave subscribers with the old
  // state.
  const show = (next: RemoteAccessStatus): void => {
    status = next
    onStatus.emit(status)
  }
  // Takes the full list, not a change to it: renaming, removing and resetting each pass the phones
  // that should remain.
  const keep = (next: readonly PhoneView[]): void => {
    phones = next
    onDevices.emit(phones)
  }
  return {
    getSettings: async () => settings,
    setSettings: async (next) => {
      // Checked before anything is stored, so a refused change leaves settings and status alone. A
      // null address fails as well, since the optional call gives undefined; with the default
      // relay the address is not looked at.
      if (next.relay === 'custom' && !next.customUrl?.startsWith('ws')) throw new Error('invalid_url')
      settings = next
      show({ ...status, state: settings.enabled ? 'connected' : 'disabled' })
      return settings
    },
    getStatus: async () => status,
    // Ends in an error each time, which gives the views a way to reach that state.
    retry: async () => show({ ...status, state: 'error', errorCode: 'identity_revoked' }),
    startPairing: async () => {
      // The payload is 12 + 8 × 40 = 332 characters, long enough to give a dense code.
      const qrDataUrl = await toDataURL(`kivo-pair:1:${'invented'.repeat(40)}`, { width: 560, margin: 4 })
      // Valid for 300,000 ms, or five minutes. No timer here announces the expiry.
      return { handle: String(Date.now()), qrDataUrl, expiresAt: Date.now() + 300_000 }
    },
    cancelPairing: async (handle) => onPairing.emit({ handle, result: 'cancelled' }),
    listDevices: async () => phones,
    renameDevice: async (id, name) => keep(phones.map((phone) => (phone.id === id ? { ...phone, name } : phone))),
    removeDevice: async (id) => keep(phones.filter((phone) => phone.id !== id)),
    resetIdentity: async () => keep([]),
    onStatus: onStatus.subscribe,
    onPairing: onPairing.subscribe,
    onDevices: onDevices.subscribe,
  }
}
