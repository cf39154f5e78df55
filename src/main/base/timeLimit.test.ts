/*
 * Sends requests to a local server that never answers, so that only the signal from
 * `withTimeLimit` can end them.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { withTimeLimit } from './timeLimit.ts'

let silent: Server
beforeAll(async () => {
  silent = createServer(() => undefined)
  await new Promise<void>((resolve) => silent.listen(0, '127.0.0.1', resolve))
})
afterAll(() => silent.closeAllConnections())

const ask = (limitMs: number, own?: AbortSignal): Promise<unknown> => {
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
  return withTimeLimit(limitMs, own, (signal) => fetch(url, { signal }), 'Too late.')
}

test('the time ends a request, also when garbage is collected meanwhile', async () => {
  setFlagsFromString('--expose_gc')
  // The flag is set while Node is running, so `gc` is taken from a context created afterwards.
  // Every 20 ms leaves room for several collections before the 300 ms are over.
  const collect = setInterval(runInNewContext('gc') as () => void, 20)
  await expect(ask(300, new AbortController().signal)).rejects.toThrow('Too late.')
  clearInterval(collect)
})

test('so does the caller, at any time', async () => {
  const abort = new AbortController()
  const asked = ask(60_000, abort.signal)
  abort.abort(new Error('Stopped.'))
  await expect(asked).rejects.toThrow('Stopped.')
  // This signal has aborted already and fires no further event; only the look at `aborted` catches
  // it.
  await expect(ask(60_000, abort.signal)).rejects.toThrow('Stopped.')
})
