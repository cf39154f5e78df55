import { expect, test, vi } from 'vitest'
import { useDatabase } from '../../../tests/support/database.ts'
import { writeSetting } from '../db/settings.ts'
import { getSettings, relayUrl, saveSettings, validateRelayUrl } from './settings.ts'

useDatabase()

test.each([
  ['WSS://Relay.Example:443/v1/ws', 'wss://relay.example/v1/ws'],
  ['ws://127.0.0.1:8080/v1/ws', 'ws://127.0.0.1:8080/v1/ws'],
  ['ws://[::1]/v1/ws', 'ws://[::1]/v1/ws'],
])('%s is the address of a relay', (text, url) => {
  expect(validateRelayUrl(text)).toBe(url)
})

test.each([
  'ws://relay.example/v1/ws',
  'https://relay.example/v1/ws',
  'wss://relay.example/v1/ws/',
  'wss://relay.example/v1/ws?',
  'wss://relay.example/v1/ws#',
  'wss://me:secret@relay.example/v1/ws',
  ' wss://relay.example/v1/ws',
  `wss://${'a.'.repeat(1020)}example/v1/ws`,
  7,
])('%s is none', (value) => {
  expect(() => validateRelayUrl(value)).toThrow('invalid_url')
})

test('only settings that lead to a relay are kept', () => {
  const own = { enabled: true, relay: 'custom', customUrl: 'wss://relay.example/v1/ws', more: 1 }
  const saved = { enabled: true, terminal: false, relay: 'custom', customUrl: 'wss://relay.example/v1/ws' }
  expect(saveSettings(own)).toEqual(saved)
  for (const wrong of [
    { customUrl: '' },
    { customUrl: 'x', relay: 'default' },
    { enabled: 1 },
    { customUrl: undefined },
  ]) {
    expect(() => saveSettings({ ...own, ...wrong })).toThrow('invalid_url')
  }
  expect(getSettings()).toEqual(saved)
  expect(saveSettings({ ...own, relay: 'default', customUrl: '' }).customUrl).toBeNull()
  vi.stubEnv('KIVO_RELAY_URL', '')
  expect(getSettings).toThrow('invalid_url')
  vi.stubEnv('KIVO_RELAY_URL', 'wss://other.example/v1/ws')
  expect(relayUrl(getSettings())).toBe('wss://other.example/v1/ws')
  vi.unstubAllEnvs()
  writeSetting('remoteAccess', 'scribble')
  expect(getSettings).toThrow('invalid_url')
})
