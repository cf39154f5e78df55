import { expect, test } from 'vitest'
import { ChunkAssembler, chunkPayload } from './chunks.ts'
import { createCrypto } from './crypto.ts'
import { encodePairingQr, parsePairingQr } from './pairingProof.ts'
import { type AppMessage, type Chunk, LIMITS } from './protocol.ts'
import { SessionInitiator, SessionResponder } from './session.ts'

const crypto = await createCrypto()
const [desktop, phone] = [crypto.identity(), crypto.identity()]

test.each<[string, object, string]>([
  ['expired', { expiresAt: 1000 }, 'Expired or invalid desktop identity'],
  ['too far ahead', { expiresAt: 301_001 }, 'Expired or invalid desktop identity'],
  ['of another key', { desktopKey: phone.publicKey }, 'Expired or invalid desktop identity'],
  ['unencrypted', { relayUrl: 'ws://relay.example/v1/ws' }, 'Pairing requires WSS'],
  ['of another path', { relayUrl: 'wss://relay.example/v1/ws/' }, 'Invalid relay URL'],
])('a code that is %s is refused', (_what, fault, message) => {
  const qr = crypto.createPairingOffer(desktop, 'wss://relay.example/v1/ws', 1000)
  expect(parsePairingQr(encodePairingQr(qr, crypto), crypto, 1000)).toEqual(qr)
  expect(() => parsePairingQr(encodePairingQr({ ...qr, ...fault }, crypto), crypto, 1000)).toThrow(message)
})

test('a session takes each message once and in order, and no failure costs it a number', () => {
  const initiator = new SessionInitiator(crypto, phone, desktop.publicKey)
  const responder = new SessionResponder(crypto, desktop, phone.publicKey, initiator.start())
  const { message: finish, session: ofPhone } = initiator.finish(responder.reply)
  const ofDesktop = responder.finish(finish)
  expect(() => responder.finish(finish)).toThrow('Wrong session')

  const event = (data: string): AppMessage => ({ kind: 'event', seq: 1, name: 'e', data })
  const room = 163_840 - JSON.stringify(event('')).length
  // Bytes count, not characters.
  expect(() => ofDesktop.encrypt(event('é'.repeat(room / 2 + 1)))).toThrow('Chunk payload first')
  const [first, second] = [ofDesktop.encrypt(event('x'.repeat(room))), ofDesktop.encrypt(event('2'))]
  expect([first.counter, second.counter]).toEqual([0, 1])
  expect(() => ofPhone.decrypt(second)).toThrow('out-of-order')
  expect(() => ofPhone.decrypt({ ...first, ciphertext: second.ciphertext })).toThrow()
  expect(ofPhone.decrypt(first)).toMatchObject({ kind: 'event' })
  expect(() => ofPhone.decrypt(first)).toThrow('Replayed')
  expect(ofPhone.decrypt(second)).toEqual(event('2'))
})

test.each<[string, (chunks: readonly Chunk[]) => readonly Chunk[], string]>([
  ['repeated', ([a]) => [a!, a!], 'Invalid chunk'],
  ['missing at the start', ([, b]) => [b!], 'Transfer limit or order'],
  ['too short', ([a]) => [{ ...a!, data: 'AAAA' }], 'Invalid chunk size'],
  ['changed', ([a, b]) => [a!, { ...b!, data: 'AA' }], 'Transfer hash mismatch'],
])('a transfer ends with a chunk that is %s', (_what, disturb, message) => {
  const payload = new Uint8Array(LIMITS.chunkBytes + 1).fill(7)
  const chunks = [...chunkPayload(crypto, payload, 'image/png')]
  const assembler = new ChunkAssembler(crypto)
  expect(() => disturb(chunks).forEach((chunk) => assembler.add(chunk))).toThrow(message)
  expect(() => assembler.add(chunks[1])).toThrow('Transfer limit or order')
  expect(chunks.map((chunk) => assembler.add(chunk)?.data.length)).toEqual([undefined, payload.length])
})

test('a transfer has a minute for each chunk, and two may be open', () => {
  let now = 0
  const assembler = new ChunkAssembler(crypto, () => now)
  const [a, b, c] = [1, 2, 3].map(() => [...chunkPayload(crypto, new Uint8Array(2 * LIMITS.chunkBytes + 1), 'a/b')])
  assembler.add(a![0])
  assembler.add(b![0])
  expect(() => assembler.add(c![0])).toThrow('Transfer limit or order')
  now = 59_999
  assembler.add(a![1])
  now = 60_000
  expect(() => assembler.add(b![1])).toThrow('Transfer limit or order')
  now = 119_998
  expect(assembler.add(a![2])).toBeDefined()
})
