import { createCrypto } from '../../../src/main/remote/relay/crypto.ts'
import { TestPhone } from './phone.ts'
import { TestRelay } from './relay.ts'

// A relay, and as many phones as it is sent codes for. Asked to "count", it tells how many run events they have heard.

const [relay, crypto] = await Promise.all([TestRelay.start(), createCrypto()])
relay.note = () => undefined
let heard = 0

process.on('message', (text: string) => {
  if (text === 'count') {
    process.send!(heard)
    return
  }
  const phone = new TestPhone(crypto, relay.url)
  phone.on('message', ({ message }) => {
    if (message.kind === 'event' && message.name === 'runEvent') heard += 1
  })
  phone.on('connected', () => void phone.pair(text).catch(console.error))
  phone.on('session', () => process.send!('paired'))
  phone.start()
})
process.send!(relay.url)
