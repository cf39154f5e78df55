/*
 * Pairs, revokes, renames and purges phones in a test database and checks what their records hold
 * afterwards. The database functions write a record, and requireDevice, deviceScope and scopeEpoch
 * turn it into a usable phone and its rights. Purging and the time last seen depend on the clock,
 * so those tests hand in a time or set a fake one.
 */
import { expect, test, vi } from 'vitest'
import { useDatabase } from '../../../tests/support/database.ts'
import { pairPhone, RELAY } from '../../../tests/support/remote.ts'
import { getDb } from '../db/open.ts'
import {
  completePin,
  lookupDevice,
  nextEventSeq,
  pairedDevices,
  persistPin,
  raiseEventSeq,
  renamePhone,
  setRelayRevokePending,
  touchDevice,
} from '../db/remoteDevices.ts'
import { purgeRemoteRecords } from '../db/remoteUpkeep.ts'
import { deviceScope, requireDevice } from './devices.ts'
import { localRevoke } from './revocation.ts'
import { scopeEpoch } from './sync.ts'

useDatabase()

const peer = { deviceId: 'a-phone-with-22-letters', publicKey: 'k'.repeat(43) }

test('a phone that was removed and pairs again keeps its name and its count of events', () => {
  persistPin(peer, RELAY)
  expect(pairedDevices()).toEqual([])
  completePin(peer.deviceId)
  renamePhone(peer.deviceId, ' Mine ')
  // The count is kept in the record, which outlives the removal: it still holds 2 there, and the
  // new pairing goes on with 3.
  expect([nextEventSeq(peer.deviceId), nextEventSeq(peer.deviceId)]).toEqual([1, 2])
  localRevoke(peer.deviceId)
  expect(() => nextEventSeq(peer.deviceId)).toThrow('Device unavailable')
  expect(() => requireDevice(peer.deviceId)).toThrow('Unknown or revoked device.')
  expect(lookupDevice(peer.deviceId)).toMatchObject({ relayRevokePending: true, eventSeq: 2 })

  // The second pairing comes over another relay and moves the same record there, which is why the
  // list for RELAY is empty.
  persistPin(peer, 'wss://other.test/v1/ws')
  completePin(peer.deviceId)
  expect(pairedDevices(RELAY)).toEqual([])
  expect(pairedDevices()).toMatchObject([{ name: 'Mine', relayRevokePending: false, revokedAt: null }])
  expect(nextEventSeq(peer.deviceId)).toBe(3)
})

test('after a restore the count of events goes on where the phone has come to', () => {
  const { id } = pairPhone()
  raiseEventSeq(id, 500)
  // A lower number must not pull the count back: after 500 and then 20 the next event is 501.
  raiseEventSeq(id, 20)
  expect(nextEventSeq(id)).toBe(501)
})

test('a pairing that came to nothing is forgotten once the relay has forgotten it, too', () => {
  const inElevenMinutes = Date.now() + 11 * 60_000
  const paired = pairPhone()
  persistPin(peer, RELAY)
  // Eleven minutes on, the unfinished pairing is only marked for the relay. Its record goes once
  // that mark is cleared and the time has passed; the completed pairing outlasts all three purges.
  purgeRemoteRecords(getDb(), inElevenMinutes)
  expect(lookupDevice(peer.deviceId)).toMatchObject({ relayRevokePending: true })
  setRelayRevokePending(peer.deviceId, false)
  purgeRemoteRecords(getDb())
  expect(lookupDevice(peer.deviceId)).toBeDefined()
  purgeRemoteRecords(getDb(), inElevenMinutes)
  expect(lookupDevice(peer.deviceId)).toBeUndefined()
  expect(lookupDevice(paired.id)).toBeDefined()
})

test('the scope of a phone changes with its rights, not with how they are written', () => {
  const phone = pairPhone()
  // The first two lists give the same scope, since deviceScope drops the second b and sorts the
  // rest. Leaving out b is a real change of rights.
  const texts = ['["b","a","b"]', '["a","b"]', '["a"]'].map((projects) => {
    phone.limit({ project_ids: projects })
    const device = requireDevice(phone.id)
    return [deviceScope(device), scopeEpoch(device)].join(' ')
  })
  expect(texts[1]).toBe(texts[0])
  expect(texts[2]).not.toBe(texts[0])
  expect(texts[0]).toMatch(/ [\w-]{36}_[0-9a-f]{32}$/)
})

test('a phone is seen at most every half a minute, and its name is a short text', () => {
  vi.useFakeTimers({ now: 1_000_000 })
  const { id } = pairPhone()
  // 20 seconds after pairing the stored time stays as it was; at 31 seconds it is written anew.
  vi.setSystemTime(1_020_000)
  touchDevice(id)
  expect(lookupDevice(id)?.lastSeenAt).toBe(1_000_000)
  vi.setSystemTime(1_031_000)
  touchDevice(id)
  expect(lookupDevice(id)?.lastSeenAt).toBe(1_031_000)
  vi.useRealTimers()
  for (const name of ['  ', 'x'.repeat(81), 7]) expect(() => renamePhone(id, name)).toThrow('Invalid device name')
})
