/*
 * Runs a local server that sends its headers and then stays silent, so reading the answer can end
 * only through the signal, and checks that both the read and the server's socket end.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test } from 'vitest'
import { abortableFetch } from './abortableFetch.ts'

test('the signal ends an answer that has begun, and its connection, also after garbage was collected', async () => {
  // The flag reaches only contexts created after it is set, so gc is taken from a new one.
  setFlagsFromString('--expose_gc')
  const collect = runInNewContext('gc') as () => void
  const server = createServer((_, response) => response.flushHeaders())
  onTestFinished(() => void server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Listened for before the request starts, or the event could pass unseen.
  const connected = once(server, 'connection')
  const abort = new AbortController()
  // Nobody else may hold the answer.
  const read = async (): Promise<string> => {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    return (await abortableFetch(url, { redirect: 'error', signal: abort.signal })).text()
  }
  const text = read()
  const [socket] = (await connected) as [NodeJS.EventEmitter]
  const closed = once(socket, 'close')
  for (let times = 0; times < 5; times++) {
    await new Promise((resolve) => setTimeout(resolve, 10))
    collect()
  }
  abort.abort(new Error('Stopped.'))
  await expect(text).rejects.toThrow('Stopped.')
  await closed
})
