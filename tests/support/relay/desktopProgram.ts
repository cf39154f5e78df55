import { currentSeq, epoch, eventsSince, publish, subscribe } from '../../../src/main/events.ts'
import { transferHash } from '../../../src/main/remote/relay/chunks.ts'
import { createCrypto } from '../../../src/main/remote/relay/crypto.ts'
import type { Json } from '../../../src/main/remote/relay/protocol.ts'
import { makeDesktop, next } from './ends.ts'

// A desktop in a process of its own. It hears numbers, publishes an event for each, and gives and takes large things.

const { client } = makeDesktop(await createCrypto(), process.argv[2]!)
const said: Json[] = []
const uploads = new Set<string>()
const outcomes = new Map<string, Json>()
let numbered = 0

const operations: Record<string, (params: Record<string, Json>) => Json> = {
  say: ({ n }) => {
    said.push(n!)
    publish('taskRemoved', { id: String(Number(n)), projectId: 'p' }, 'p')
    return null
  },
  large: ({ size }) => 'x'.repeat(Number(size)),
  report: () => ({ said: [...said], uploads: [...uploads] }),
  'sync.snapshot': () => ({ epoch, seq: currentSeq(), projects: [], tasks: {}, chat: {} }),
  'sync.resume': (params) => eventsSince(params['sinceSeq'], params['epoch'] as string) as unknown as Json,
}

client.on('transfer', ({ data }) => uploads.add(transferHash(data)))
client.on('message', ({ from, message }) => {
  if (message.kind !== 'command') return
  const { requestId, method, params } = message
  // What changes something is done once, however often the phone asks.
  const outcome = outcomes.get(requestId) ?? { ok: true, result: operations[method]!(params as Record<string, Json>) }
  if (method === 'say') outcomes.set(requestId, outcome)
  respond(from, requestId, outcome).catch(() => undefined)
})

async function respond(phone: string, requestId: string, outcome: Json): Promise<void> {
  const bytes = Buffer.from(JSON.stringify(outcome))
  if (bytes.length <= 153_600) return client.sendApp(phone, { kind: 'response', requestId, result: outcome })
  const mime = 'application/json'
  await client.sendTransfer(phone, bytes, mime)
  const transferred = { sha256: transferHash(bytes), size: bytes.length, mime }
  return client.sendApp(phone, { kind: 'response', requestId, result: { transferred } })
}

let unsubscribe = (): void => undefined
client.on('session', (phone) => {
  unsubscribe()
  unsubscribe = subscribe((event) => {
    const data = { epoch, event } as unknown as Json
    client.sendApp(phone, { kind: 'event', seq: ++numbered, name: event.type, data }).catch(() => undefined)
  })
})

const connected = next(client, 'connected')
client.start()
await connected
process.send!((await client.startPairing()).qrDataUrl)
