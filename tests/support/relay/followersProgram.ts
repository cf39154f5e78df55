import { setTimeout as delay } from 'node:timers/promises'
import { createCrypto } from '../../../src/main/remote/relay/crypto.ts'
import { next } from './ends.ts'
import { Mirror } from './mirror.ts'
import { TestPhone } from './phone.ts'
import { TestRelay } from './relay.ts'

// A relay, and as many phones as it is sent codes for. Asked "how far", it tells which event all of them know.

const [relay, crypto] = await Promise.all([TestRelay.start(), createCrypto()])
relay.note = () => undefined
const mirrors: Mirror[] = []

process.on('message', (text: string) => {
  if (text === 'how far') {
    process.send!(Math.min(...mirrors.map(({ seq }) => seq)))
    return
  }
  follow(text).catch(console.error)
})

async function follow(text: string): Promise<void> {
  const phone = new TestPhone(crypto, relay.url)
  const connected = next(phone, 'connected')
  phone.start()
  await connected
  const mirror = new Mirror(phone, (await phone.pair(text)).deviceId)
  mirrors.push(mirror)
  while (mirror.snapshot === null) await delay(5)
  process.send!('paired')
}

process.send!(relay.url)
