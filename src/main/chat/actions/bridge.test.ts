/*
 * Runs real bridges on loopback ports and checks what comes back over the wire. Raw sockets send
 * the requests that a normal client would refuse to build, while `fetch` serves where only the
 * JSON answer counts. One shared bridge echoes its input and closes after the last test. The tests
 * of timing and revocation make their own, as they need other limits or a dispatcher that can be
 * held up.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { afterAll, expect, it } from 'vitest'
import type { AssistantToolSession } from '../turns/assistantTools.ts'
import { AssistantToolError } from '../turns/assistantTools.ts'
import { AssistantToolsBridge, bridgeFailure } from './bridge.ts'

/**
 * `authorize` does nothing here, so the refusals below come from the bridge itself.
 */
const session: AssistantToolSession = {
  projectId: 'p',
  messageId: 'm',
  mode: 'agent',
  depth: 0,
  counters: new Map(),
  authorize: () => undefined,
}
const bridge = new AssistantToolsBridge(async (_session, tool, input) => ({ tool, input }))
afterAll(() => bridge.close())

/** Everything that comes back until the bridge closes the connection. */
async function raw(port: number, ...pieces: readonly string[]): Promise<string> {
  const socket = connect(port, '127.0.0.1')
  let answer = ''
  socket.setEncoding('utf8').on('data', (data: string) => (answer += data))
  socket.on('error', () => undefined)
  for (const piece of pieces) socket.write(piece)
  // Waits for the close, so each request must lead the server to hang up: `ask` sends `Connection:
  // close`, and a half-sent request runs into the time limit.
  await once(socket, 'close')
  return answer
}

it('hears only its own server, and tells everybody else why not', async () => {
  const { url, token } = await bridge.lease(session)
  const port = Number(url.split(':')[2])
  // The defaults make a valid request, so a case that changes one part shows the effect of that
  // part alone. `body` brings its own last headers and the blank line.
  const ask = async (
    { path = '/v1/tools/get_task', host = `127.0.0.1:${port}`, method = 'POST', type = 'application/json' } = {},
    extra: readonly string[] = [],
    body = 'Content-Length: 2\r\n\r\n{}',
  ): Promise<string> => {
    const head = [`${method} ${path} HTTP/1.1`, `Host: ${host}`, `Authorization: Bearer ${token}`]
    const lines = [...head, `Content-Type: ${type}`, 'Connection: close', ...extra, body]
    // In `HTTP/1.1 200 OK` the status stands at positions 9 to 11.
    return (await raw(port, lines.join('\r\n'))).slice(9, 12)
  }
  // One byte more than the bridge's `MAX_BODY` of 262,144.
  const large = 'x'.repeat(262_145)
  // Without a Content-Length the early size check sees 0 and passes, so `readBody` has to count
  // the bytes itself.
  const chunked = `Transfer-Encoding: chunked\r\n\r\n${large.length.toString(16)}\r\n${large}\r\n0\r\n\r\n`
  expect({
    plain: await ask(),
    charset: await ask({ type: 'APPLICATION/JSON; charset=utf-8' }),
    origin: await ask({}, ['Origin: http://example.com']),
    twice: await ask({}, [`authorization: Bearer ${token}`]),
    localhost: await ask({ host: `localhost:${port}` }),
    manyHeaders: await ask(
      {},
      Array.from({ length: 40 }, (_, index) => `x-${index}: 1`),
    ),
    query: await ask({ path: '/v1/tools/get_task?a=1' }),
    read: await ask({ method: 'GET' }),
    unknown: await ask({ path: '/v1/tools/erase_disk' }),
    text: await ask({ type: 'text/plain' }),
    noJson: await ask({}, [], 'Content-Length: 1\r\n\r\n{'),
    chunked: await ask({}, [], chunked),
  }).toEqual({
    plain: '200',
    charset: '200',
    origin: '401',
    twice: '401',
    localhost: '401',
    manyHeaders: '401',
    query: '404',
    read: '404',
    unknown: '404',
    text: '400',
    noJson: '400',
    chunked: '413',
  })
})

it('waits less for the beginning of a request than for all of it', async () => {
  // With ten minutes for the whole request, only the 50 ms for the headers can run out.
  const impatient = new AssistantToolsBridge(async () => ({}), { requestMs: 600_000, headersMs: 50 })
  const { url } = await impatient.lease(session)
  expect(await raw(Number(url.split(':')[2]), 'POST /v1/tools/get_task HTTP/1.1\r\nHost: 127')).toMatch(/ 408 /)
  await impatient.close()
})

it('asks after each wait whether the call may go on', async () => {
  let goOn = (): void => undefined
  let entered = (): void => undefined
  const inside = new Promise<void>((resolve) => (entered = resolve))
  const waiting = new AssistantToolsBridge(async ({ authorize }) => {
    entered()
    // `goOn` is set in the same synchronous stretch as `entered()`, so it is the real resolver by
    // the time the test gets past `await inside`.
    await new Promise<void>((resolve) => (goOn = resolve))
    // The bridge's own `authorize`, which also looks at the lease, not the empty one of `session`.
    authorize()
    return {}
  })
  const lease = await waiting.lease(session)
  const call = (): Promise<unknown> =>
    fetch(`${lease.url}/v1/tools/get_task`, {
      method: 'POST',
      headers: { authorization: `Bearer ${lease.token}`, 'content-type': 'application/json' },
      body: '{}',
    }).then((response) => response.json())
  const answer = call()
  await inside
  lease.revoke()
  goOn()
  expect(await answer).toMatchObject({ ok: false, error: { code: 'revoked' } })
  // The token is no longer known, so this call is refused before the dispatcher and does not wait
  // for `goOn`.
  expect(await call()).toMatchObject({ ok: false, error: { code: 'unauthorized' } })
  await waiting.close()
  expect((await waiting.lease(session)).url).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/)
  await waiting.close()
  // The mode is checked before the bridge starts to listen, so nothing is left to close.
  await expect(waiting.lease({ ...session, mode: 'consult' })).rejects.toThrow('Agent mode is required')
})

it('tells the agent only of failures that are meant for it', () => {
  expect(bridgeFailure(new AssistantToolError('busy', 'Later.'))).toEqual({
    ok: false,
    error: { code: 'busy', message: 'Later.' },
  })
  // `ENOENT` is a code, but not one of the bridge's, so the message is replaced by a general one.
  expect(JSON.stringify(bridgeFailure(Object.assign(new Error('/secret'), { code: 'ENOENT' })))).not.toContain('secret')
})
