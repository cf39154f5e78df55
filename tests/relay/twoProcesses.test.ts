/*
 * Lets a desktop and a phone, each in a process of its own, exchange numbered messages and
 * transfers through a relay that runs in this one. So the test can cut lines and read the frames
 * from outside while both programs work. `start` launches a program and `hear` takes its next
 * message. The phone speaks twice: once before the cuts begin, and once with the report that is
 * checked at the end.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, expect, test } from 'vitest'
import { buildRelayProgram } from '../support/relay/build.ts'
import { TestRelay } from '../support/relay/relay.ts'

const MESSAGES = 1000
const CUTS = 30
/** Each way. The largest that is allowed, 26,214,400, takes the best part of a minute. */
const TRANSFER_BYTES = 1_000_000

const relay = await TestRelay.start()
const children: ChildProcess[] = []
afterAll(() => {
  for (const child of children) child.kill('SIGKILL')
  relay.close()
})

async function start(program: string, ...args: readonly string[]): Promise<ChildProcess> {
  const child = fork(await buildRelayProgram(program), args)
  children.push(child)
  return child
}

async function hear<T>(child: ChildProcess): Promise<T> {
  // An exit rejects, so that a program that dies fails the test instead of leaving it to wait. A
  // message that came before this call is not seen.
  const [message] = await Promise.race([
    once(child, 'message'),
    once(child, 'exit').then(([code]) => Promise.reject(new Error(`It ended with ${code}`))),
  ])
  return message as T
}

/** Ends one side's connection now and then, most often without a word. */
function cutAtRandom(): { readonly cuts: () => number } {
  let done = 0
  // The first cut comes after 20 frames, and the pause before the next is at most 34, from 1000 /
  // 30 rounded up. The last one is therefore due after 20 + 29 × 34 = 1006 sends at the latest.
  let frames = 20
  relay.disturb.onFrame = (frame, device) => {
    frames -= 1
    if (frames > 0 || done === CUTS || frame.type !== 'send') return
    done += 1
    // Each message is a frame at least, so that all cuts fit in before the last one.
    frames = Math.ceil((Math.random() * MESSAGES) / CUTS)
    relay.cut(Math.random() < 0.5 ? device : frame.to, Math.random() < 0.3 ? 1012 : undefined)
  }
  return { cuts: () => done }
}

test('everything arrives once and in order over a line that breaks at random, and the relay can read none of it', async () => {
  const desktop = await start('desktopProgram', relay.url)
  const qrText = await hear<string>(desktop)
  const { pairingSecret } = JSON.parse(Buffer.from(qrText.split(':')[2]!, 'base64url').toString()) as {
    readonly pairingSecret: string
  }
  const readable: string[] = []
  let sealed = 0
  relay.note = ({ text }) => {
    // The payload is JSON within JSON, hence the escaped quotes. Decoding the ciphertext to one
    // character per byte would bring to light a text that was only encoded.
    const ciphertext = /\\"ciphertext\\":\\"([^\\]+)/.exec(text)?.[1]
    if (ciphertext) sealed += 1
    const shown = ciphertext ? text + Buffer.from(ciphertext, 'base64url').toString('latin1') : text
    if (/"requestId"|"taskRemoved"|"data":|xxxxxxxxxx/.test(shown) || text.includes(pairingSecret)) readable.push(text)
  }

  const phone = await start('phoneProgram', relay.url, qrText, String(MESSAGES), String(TRANSFER_BYTES))
  await hear(phone)
  const { cuts } = cutAtRandom()
  const report = await hear<Record<string, unknown>>(phone)

  const numbers = Array.from({ length: MESSAGES }, (_, index) => index + 1)
  expect(report).toMatchObject({ said: numbers, events: numbers, uploads: [report['uploaded']], missing: 0 })
  expect(cuts()).toBe(CUTS)
  // Shows that the pattern did find ciphertext, without which an empty `readable` would prove
  // little.
  expect(sealed).toBeGreaterThan(2 * MESSAGES)
  expect(readable).toEqual([])
})
