/*
 * Checks how trust comes about between a desktop and a phone that scans its code, and that none is
 * left when an offer fails. The start functions put what they start into `running`, and
 * `afterEach` stops it in reverse, so that the relay goes last. A test hands the `qrDataUrl` of
 * `startPairing` to a phone's `pair` and then compares `stored`, `results` or the client's pins.
 * Trouble comes from the relay's `disturb`, from a clock that is moved on or from storing that is
 * held up.
 */
import { afterEach, expect, test } from 'vitest'
import { createCrypto } from '../../src/main/remote/relay/crypto.ts'
import type { Peer } from '../../src/main/remote/relay/protocol.ts'
import { type Desktop, makeDesktop, next } from '../support/relay/ends.ts'
import { TestPhone } from '../support/relay/phone.ts'
import { type Reply, TestRelay } from '../support/relay/relay.ts'
import { StrangerPhone } from '../support/relay/strangerPhone.ts'

const crypto = await createCrypto()
const running: { readonly stop: () => void }[] = []
afterEach(() => {
  for (const part of running.splice(0).toReversed()) part.stop()
})

async function startRelay(): Promise<TestRelay> {
  const relay = await TestRelay.start()
  running.push({ stop: () => relay.close() })
  return relay
}

async function startDesktop(relay: TestRelay, more: Parameters<typeof makeDesktop>[2] = {}): Promise<Desktop> {
  const desktop = makeDesktop(crypto, relay.url, more)
  // Noted before the connection is up, so that a client that never connects is stopped too.
  running.push(desktop.client)
  const connected = next(desktop.client, 'connected')
  desktop.client.start()
  await connected
  return desktop
}

async function startPhone(relay: TestRelay): Promise<TestPhone> {
  const phone = new TestPhone(crypto, relay.url)
  running.push(phone)
  const connected = next(phone, 'connected')
  phone.start()
  await connected
  return phone
}

test('a phone that scans the code is trusted and can talk at once', async () => {
  const relay = await startRelay()
  const [desktop, phone] = await Promise.all([startDesktop(relay), startPhone(relay)])
  const { handle, qrDataUrl } = await desktop.client.startPairing()
  // Listens from before the scan, because the session may open before `pair` has given its result.
  const ready = next(desktop.client, 'session')
  expect(await phone.pair(qrDataUrl)).toEqual(desktop.peer)
  expect(await ready).toBe(phone.deviceId)
  expect(desktop.stored).toEqual([phone.peer])
  expect(desktop.results).toEqual([{ handle, result: 'paired', phoneId: phone.deviceId }])
  expect(await desktop.client.listDevices()).toMatchObject({ devices: [phone.peer] })
  // The code works once.
  const second = await startPhone(relay)
  await expect(second.pair(qrDataUrl)).rejects.toThrow('PAIRING_USED')
})

test('a phone of another make pairs and talks', async () => {
  const relay = await startRelay()
  const desktop = await startDesktop(relay)
  const phone = new StrangerPhone(relay.url)
  running.push({ stop: () => phone.close() })
  await phone.signIn()
  const resumed = next(desktop.client, 'message')
  expect(await phone.pair((await desktop.client.startPairing()).qrDataUrl)).toBe(desktop.peer.deviceId)
  expect(await resumed).toEqual({ from: phone.deviceId, message: { kind: 'resume', lastSeq: 0 } })
  // The first text has letters of two bytes and a sign of four, 12 bytes for 7 characters, and the
  // second is long. Both go there and back, so the two makes have to agree on the encoding in each
  // direction.
  for (const text of ['Grüße 🐢', 'x'.repeat(100_000)]) {
    const asked = next(desktop.client, 'message')
    const command = { kind: 'command', requestId: crypto.randomId(), method: 'say', params: { text } } as const
    phone.say(command)
    expect((await asked).message).toEqual(command)
    const response = { kind: 'response', requestId: command.requestId, result: { text } } as const
    await desktop.client.sendApp(phone.deviceId, response)
    expect(await phone.hear()).toEqual(response)
  }
})

test.each<[Reply['type'], string, (message: Extract<Reply, { payload: string }>, stranger: Peer) => object]>([
  ['pair_forward', 'changes the claim', changeProof],
  ['pair_reply', 'changes the reply', changeProof],
  ['pair_confirm', 'changes the confirmation', changeProof],
  ['pair_forward', 'puts a phone of its own in place of the one that scans', (_message, phone) => ({ phone })],
])('nobody is trusted when the relay, in a "%s", %s', async (type, _what, change) => {
  const relay = await startRelay()
  const [desktop, phone, stranger] = await Promise.all([startDesktop(relay), startPhone(relay), startPhone(relay)])
  // Only frames of the type under test are changed. The last row leaves the payload alone and
  // swaps the phone's identity, so a proof that is intact must not vouch for another device.
  relay.disturb.alter = (message) =>
    message.type === type && 'payload' in message ? { ...message, ...change(message, stranger.peer) } : message
  await expect(phone.pair((await desktop.client.startPairing()).qrDataUrl)).rejects.toThrow()
  expect([desktop.stored, desktop.client['pins'].size]).toEqual([[], 0])
})

function changeProof({ payload }: { readonly payload: string }): { readonly payload: string } {
  // `A` becomes `B` and any other first character becomes `A`, so the payload always differs and
  // keeps its length.
  return { payload: (payload.startsWith('A') ? 'B' : 'A') + payload.slice(1) }
}

test.each<[string, (desktop: Desktop, handle: string, relay: TestRelay) => void]>([
  ['cancelled', ({ client }, handle) => client.cancelPairing(handle)],
  ['connection_lost', ({ peer }, _handle, relay) => relay.cut(peer.deviceId)],
  ['connection_lost', ({ client }) => client.stop()],
])('an offer that ends as %s while the phone is being stored leaves no trust behind', async (result, end) => {
  const relay = await startRelay()
  const phone = await startPhone(relay)
  // Two promises, settled by hand, hold the desktop inside `onPin`: `storing` tells that it has
  // got there, and `stored` keeps it there until `finishStoring`. Their executors run at once, so
  // both empty functions are replaced before anybody calls them.
  let finishStoring = (): void => undefined
  const stored = new Promise<void>((resolve) => (finishStoring = resolve))
  let reached = (): void => undefined
  const storing = new Promise<void>((resolve) => (reached = resolve))
  const onPin = (): Promise<void> => {
    reached()
    return stored
  }
  const desktop = await startDesktop(relay, { onPin })
  const { handle, qrDataUrl } = await desktop.client.startPairing()
  // Takes the rejection from the start, as it may come long before the test awaits it.
  const refused = expect(phone.pair(qrDataUrl)).rejects.toThrow()
  await storing
  end(desktop, handle, relay)
  await expect.poll(() => desktop.results).toEqual([{ handle, result }])
  expect(desktop.cancelled).toEqual([phone.deviceId])
  // Storing succeeds only now, when the offer has ended and its result is out. This late success
  // must not bring the pin back.
  finishStoring()
  phone.stop()
  await refused
  expect(desktop.client['pins'].has(phone.deviceId)).toBe(false)
})

test('a failed new pairing leaves a phone alone that is paired already', async () => {
  const relay = await startRelay()
  const [desktop, phone] = await Promise.all([startDesktop(relay), startPhone(relay)])
  const ready = next(desktop.client, 'session')
  await phone.pair((await desktop.client.startPairing()).qrDataUrl)
  await ready
  const { handle, qrDataUrl } = await desktop.client.startPairing()
  // The reply to its claim never comes.
  relay.disturb.silent.add('pair_reply')
  const refused = expect(phone.pair(qrDataUrl)).rejects.toThrow('The desktop refused')
  // The log still holds the frames of the first pairing, so a single match would not show that the
  // new offer has got as far as its reply.
  await expect.poll(() => relay.log.filter(({ text }) => text.includes('"pair_reply"')).length).toBeGreaterThan(2)
  desktop.client.cancelPairing(handle)
  await refused
  expect(desktop.results.at(-1)).toEqual({ handle, result: 'cancelled' })
  const heard = next(phone, 'message')
  await desktop.client.sendApp(phone.deviceId, { kind: 'event', seq: 1, name: 'still here', data: null })
  expect((await heard).message).toMatchObject({ name: 'still here' })
})

test('an offer that nobody takes expires once', async () => {
  const relay = await startRelay()
  let late = 0
  const desktop = await startDesktop(relay, { now: () => Date.now() + late })
  const phone = await startPhone(relay)
  const { handle, qrDataUrl } = await desktop.client.startPairing()
  // The desktop's clock adds `late` at each call, so this moves it on by five minutes at once,
  // after the offer was made.
  late = 300_000
  await expect(phone.pair(qrDataUrl)).rejects.toThrow('The desktop refused')
  expect(desktop.results).toEqual([{ handle, result: 'expired' }])
  // Neither a cancel nor a stop may report a second result for an offer that has already expired.
  desktop.client.cancelPairing(handle)
  desktop.client.stop()
  expect(desktop.results).toHaveLength(1)
  await expect(desktop.client.startPairing()).rejects.toThrow('connection_lost')
})
