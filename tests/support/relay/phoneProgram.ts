import { randomBytes } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { createCrypto } from '../../../src/main/remote/relay/crypto.ts'
import { next } from './ends.ts'
import { Mirror } from './mirror.ts'
import { TestPhone } from './phone.ts'

// A phone in a process of its own: scans the code, says its numbers, follows the events, and sends and fetches something large.

const [, , url, qrText, count, bytes] = process.argv
const phone = new TestPhone(await createCrypto(), url!)
const connected = next(phone, 'connected')
phone.start()
await connected
const { deviceId: desktop } = await phone.pair(qrText!)
const mirror = new Mirror(phone, desktop)
while (mirror.snapshot === null) await delay(5)
process.send!('ready')

async function talk(): Promise<void> {
  for (let n = 1; n <= Number(count); n += 1) await phone.ask(desktop, 'say', { n })
}

/** A relay can acknowledge what a breaking line then loses: only the desktop knows whether the picture is there. */
async function upload(picture: Uint8Array): Promise<string> {
  for (;;) {
    const { sha256 } = (await phone.upload(desktop, 'large.png', 'image/png', picture)).upload
    const { uploads } = (await phone.ask(desktop, 'report')) as { readonly uploads: readonly string[] }
    if (uploads.includes(sha256)) return sha256
  }
}

// With what stands around it the answer has as many bytes as the picture.
const size = Number(bytes) - JSON.stringify({ ok: true, result: '' }).length
const [uploaded, answer] = await Promise.all([
  upload(randomBytes(Number(bytes))),
  phone.ask(desktop, 'large', { size }),
  talk(),
])
while (mirror.events.length < Number(count)) await delay(5)
process.send!({
  ...((await phone.ask(desktop, 'report')) as object),
  uploaded,
  missing: size - (answer as string).length,
  events: mirror.events.map(({ payload }) => Number((payload as { readonly id: string }).id)),
})
phone.stop()
