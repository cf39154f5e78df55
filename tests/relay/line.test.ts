/*
 * Connects a desktop and a phone through a relay that can be told to misbehave, and checks what
 * the desktop's owner hears, what crosses the wire and whether a session comes back. A test fills
 * `ends` first, which `afterEach` closes, and then sets a fault in `relay.disturb`, cuts a line or
 * injects a frame. Whoever waits with `next` starts to listen before the event can happen, or it
 * would be missed. `hear` and `flood` serve the table of faults, and later tests compare the
 * messages that arrived or the frames in `relay.log`.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import { CLOSE } from '../../src/main/remote/relay/protocol.ts'
import { type Ends, next, startEnds } from '../support/relay/ends.ts'

let ends: Ends
afterEach(() => ends.close())

/** All that the desktop's owner hears of its line. */
function hear({ desktop: { client } }: Ends): string[] {
  const heard: string[] = []
  client.on('connected', () => heard.push('connected'))
  client.on('disconnected', (code) => heard.push(`disconnected ${code}`))
  client.on('error', (error) => heard.push(error.message))
  return heard
}

/** The first frame waits for an answer that never comes, and all others for the first. */
function flood({ relay, desktop }: Ends, count: number, frame: object): void {
  // `silent` names the types of frame that the relay leaves unanswered. The type goes in before
  // the `pair_reply` that provokes it, so the desktop is sure to wait on its own `pair_reject`
  // while the other frames pile up.
  relay.disturb.silent.add('pair_reject')
  const { deviceId } = desktop.peer
  relay.inject(deviceId, { v: 1, type: 'pair_reply', pairingId: 'x'.repeat(22), payload: 'x' })
  // The table asks for 7000 small frames to pass the limit on their number, and for 450 with
  // 240,000 characters each, 108,000,000 in all, to pass the limit on their size.
  for (let i = 0; i < count; i += 1) relay.inject(deviceId, frame)
}

// Short limits only where one has to be met: a busy machine would meet them by itself.
test.each<[string, (ends: Ends, desktop: string) => void, readonly string[], Parameters<typeof startEnds>[0]?]>([
  ['restarts', ({ relay }, desktop) => relay.cut(desktop, CLOSE.restart), ['disconnected 1012']],
  ['vanishes', ({ relay }, desktop) => relay.cut(desktop), ['disconnected 1006']],
  [
    'answers no ping',
    ({ relay }) => relay.disturb.silent.add('ping'),
    ['disconnected 4000'],
    { heartbeatMs: 100, requestTimeoutMs: 2000 },
  ],
  [
    'sends a frame with a key too many',
    ({ relay }, desktop) => relay.inject(desktop, { v: 1, type: 'presence', desktopId: desktop, online: true, x: 1 }),
    ['Invalid relay frame', 'disconnected 1008'],
  ],
  [
    'sends a frame that is too large',
    ({ relay }, desktop) => relay.inject(desktop, 'x'.repeat(262_144)),
    ['Invalid relay frame', 'disconnected 1008'],
  ],
  [
    'sends more frames than anybody could handle',
    (ends) => flood(ends, 7000, { v: 1, type: 'error', code: 'INTERNAL' }),
    ['Too many relay frames', 'disconnected 1009'],
  ],
  [
    'sends larger frames than there is room for',
    (ends) => flood(ends, 450, { v: 1, type: 'deliver', from: ends.phone.deviceId, payload: 'x'.repeat(240_000) }),
    ['Too many relay frames', 'disconnected 1009'],
  ],
  [
    'names another origin',
    ({ relay }, desktop) => {
      // `ws:` becomes `http:` and the path goes, which leaves the same host under another scheme.
      // The desktop notices only when it connects anew, hence the cut right after.
      relay.disturb.origin = relay.url.replace('ws:', 'http:').replace('v1/ws', '')
      relay.cut(desktop)
    },
    ['disconnected 1006', 'Relay origin mismatch', 'disconnected 4000'],
    { authTimeoutMs: 2000 },
  ],
])('the line comes back by itself when the relay %s', async (_what, disturb, expected, limits) => {
  ends = await startEnds(limits)
  const { relay, desktop, phone } = ends
  const heard = hear(ends)
  // The code of the last loss marks the end of the trouble: `disconnected 4000` gives 4000. With
  // another origin the cut itself is heard first, as 1006, and the filter below passes over it.
  const last = Number(expected.at(-1)!.split(' ')[1])
  const lost = next(desktop.client, 'disconnected', (code) => code === last)
  disturb(ends, desktop.peer.deviceId)
  await lost
  // The fault has to go before the next attempt, or that would fail too and the list would hold
  // more than the one `connected`.
  relay.disturb.silent.clear()
  delete relay.disturb.origin
  await next(desktop.client, 'session')
  expect(heard).toEqual([...expected, 'connected'])

  const message = { kind: 'event', seq: 1, name: 'hello', data: 'again' } as const
  const heardByPhone = next(phone, 'message')
  await desktop.client.sendApp(phone.deviceId, message)
  expect(await heardByPhone).toEqual({ from: desktop.peer.deviceId, message })
})

test.each([
  [CLOSE.revoked, 'DEVICE_REVOKED'],
  [CLOSE.replaced, 'CONNECTION_REJECTED'],
])('after close %i there is no new connection until the user asks for one', async (code, error) => {
  ends = await startEnds()
  const { relay, desktop } = ends
  const heard = hear(ends)
  // Taken before the cut, so that any new connection shows as a difference.
  const before = relay.connected
  const told = next(desktop.client, 'error')
  relay.cut(desktop.peer.deviceId, code)
  await told
  // Ten times the longest wait after a first loss.
  await delay(200)
  expect(heard).toEqual([`disconnected ${code}`, error])
  expect(relay.connected).toBe(before)
  desktop.client.start()
  await next(desktop.client, 'session')
})

test('a busy relay gets the same ciphertext again, and the session goes on', async () => {
  ends = await startEnds()
  const { relay, desktop, phone } = ends
  const from = relay.log.length
  relay.disturb.busySends = 2
  const messages = [1, 2].map((seq) => ({ kind: 'event', seq, name: 'news', data: null }) as const)
  const arrived: unknown[] = []
  phone.on('message', ({ message }) => arrived.push(message))
  await Promise.all(messages.map((message) => desktop.client.sendApp(phone.deviceId, message)))
  await expect.poll(() => arrived).toEqual(messages)
  const sent = relay.log
    .slice(from)
    .filter(({ device, direction }) => device === desktop.peer.deviceId && direction === 'in')
    .map(({ text }) => (JSON.parse(text) as { payload: string }).payload)
  // Two busy answers make the first message go out three times and the second once, 3 + 1 = 4. The
  // three are equal to the letter, so a repeat is not encrypted anew, and the second message waits
  // until the first is through.
  expect(sent).toHaveLength(4)
  expect(new Set(sent.slice(0, 3)).size).toBe(1)
  expect(sent[3]).not.toBe(sent[0])
})

test('a relay that wants fewer messages gets all of them later, and a refused ping costs nobody the line', async () => {
  ends = await startEnds({ heartbeatMs: 300 })
  const { relay, desktop, phone } = ends
  const heard = hear(ends)
  const messages = [1, 2, 3].map((seq) => ({ kind: 'event', seq, name: 'news', data: null }) as const)
  const arrived: unknown[] = []
  phone.on('message', ({ message }) => arrived.push(message))
  // The refusals can meet the messages and also a ping, which falls due after 300 ms. The empty
  // list at the end shows that neither led to an error or a lost line.
  relay.disturb.refusals.set(desktop.peer.deviceId, 3)
  await Promise.all(messages.map((message) => desktop.client.sendApp(phone.deviceId, message)))
  await expect.poll(() => arrived).toEqual(messages)
  expect(heard).toEqual([])
})

test('a session begins also while the relay is busy', async () => {
  ends = await startEnds()
  const { relay, desktop, phone } = ends
  const tried = new Set<string>()
  // Turns away each new payload once and lets its repeat pass. Without `tried` the repeat would be
  // refused as well, and no session could begin.
  relay.disturb.onFrame = (frame) => {
    if (frame.type !== 'send' || tried.has(frame.payload)) return
    tried.add(frame.payload)
    relay.disturb.busySends = 1
  }
  const session = next(phone, 'session')
  relay.cut(phone.deviceId)
  await session
  expect(desktop.client.hasSession(phone.deviceId)).toBe(true)
})

test('a message that was changed on its way is refused', async () => {
  ends = await startEnds()
  const { relay, desktop, phone } = ends
  const refused = next(phone, 'error')
  // Changes the first character of the ciphertext: `Q` becomes `A`, and `A` becomes `B`, so that
  // it differs whatever stood there. The JSON around it stays intact, so the failure comes from
  // decryption and not from parsing.
  const change = (payload: string): string =>
    payload.replace(/"ciphertext":"./, (start) => start.slice(0, -1) + (start.endsWith('A') ? 'B' : 'A'))
  relay.disturb.alter = (message) =>
    message.type === 'deliver' ? { ...message, payload: change(message.payload) } : message
  phone.on('message', () => expect.unreachable())
  await desktop.client.sendApp(phone.deviceId, { kind: 'event', seq: 1, name: 'news', data: null })
  expect((await refused).message).toContain('decrypt')
})

test('a removed phone gets nothing more, not even what was already waiting', async () => {
  ends = await startEnds()
  const { relay, desktop, phone } = ends
  relay.disturb.busySends = Infinity
  // Neither send can finish while the relay stays busy. `allSettled` takes both rejections from
  // the start, so that none goes unhandled.
  const waiting = Promise.allSettled([
    desktop.client.sendTransfer(phone.deviceId, new Uint8Array(500_000), 'image/png'),
    desktop.client.sendApp(phone.deviceId, { kind: 'event', seq: 1, name: 'news', data: null }),
  ])
  desktop.client.forgetPeer(phone.deviceId)
  // From here on the relay would accept the frames, so it is the desktop that must have dropped
  // them. A send that went through after all would show as `false` in the list.
  relay.disturb.busySends = 0
  const codes = (await waiting).map((end) => end.status === 'rejected' && String(end.reason))
  expect(codes).toEqual(Array(2).fill('ClientError: SESSION_UNAVAILABLE'))
  expect(desktop.client.hasSession(phone.deviceId)).toBe(false)
  const refused = next(desktop.client, 'error')
  phone.beginSession(desktop.peer.deviceId).catch(() => undefined)
  expect((await refused).message).toBe('Untrusted peer')
})

test('a new session is not dropped for a send of the old one, nor given the rest of its transfer', async () => {
  ends = await startEnds()
  const { relay, desktop, phone } = ends
  const transfer = desktop.client.sendTransfer(phone.deviceId, new Uint8Array(2_000_000), 'image/png')
  const outcome = transfer.then(() => 'sent', String)
  // Acts once, on the first frame of the transfer, because the hook replaces itself. The desktop
  // still has that frame to repeat when the phone begins the new session.
  relay.disturb.onFrame = ({ type }, device) => {
    if (type !== 'send' || device !== desktop.peer.deviceId) return
    relay.disturb.onFrame = () => undefined
    relay.disturb.busySends = 1
    phone.beginSession(desktop.peer.deviceId).catch(() => undefined)
  }
  await next(desktop.client, 'session')
  expect(await outcome).toBe('ClientError: SESSION_UNAVAILABLE')
  const arrived = next(phone, 'transfer')
  await desktop.client.sendTransfer(phone.deviceId, new Uint8Array(100_000), 'image/png')
  expect((await arrived).data).toHaveLength(100_000)
})

test('while the relay owes the desktop a word about one session, the next can begin', async () => {
  ends = await startEnds({ requestTimeoutMs: 600_000 })
  const { relay, desktop, phone } = ends
  const lost = new Promise<void>((resolve) => {
    // The desktop's first `send` gets no answer, and the next frame from either device ends the
    // silence. That one answer stays missing, and with a limit of ten minutes no timeout can end
    // the wait for it within the test.
    relay.disturb.onFrame = ({ type }, device) => {
      if (type !== 'send' || device !== desktop.peer.deviceId) return
      relay.disturb.silent.add('send')
      relay.disturb.onFrame = () => relay.disturb.silent.clear()
      resolve()
    }
  })
  await phone.beginSession(desktop.peer.deviceId)
  await lost
  const session = next(desktop.client, 'session')
  await phone.beginSession(desktop.peer.deviceId)
  await session
})

test('large pictures arrive whole that phones have sent while the computer stood still', async () => {
  ends = await startEnds()
  const { relay, desktop, phone } = ends
  const heard = hear(ends)
  const held = (relay.disturb.held = [] as (() => void)[])
  await phone.sendTransfer(desktop.peer.deviceId, new Uint8Array(10_000_000), 'image/png')
  delete relay.disturb.held
  const arrived = next(desktop.client, 'transfer')
  // Hands over all that was held in one go, with no pause for the desktop to handle anything in
  // between. These 10,000,000 bytes must pass, unlike the masses that `flood` sends.
  for (const send of held) send()
  expect((await arrived).data).toHaveLength(10_000_000)
  expect(heard).toEqual([])
})
