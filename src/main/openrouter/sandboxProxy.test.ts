/*
 * Runs a real SandboxProxy on the loopback interface and talks to it through raw sockets. Its
 * lookup and connect are replaced: lookup gives the addresses a test has chosen, and connect notes
 * the target but dials a local port instead. Tests can thus check both the bytes a client gets and
 * where the proxy meant to go. What a test opens is registered in a shared list of closers, which
 * is emptied after each test.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo, connect, type Socket } from 'node:net'
import { connect as connectTls, createServer as createTlsServer } from 'node:tls'
import { afterEach, expect, test } from 'vitest'
import { SandboxProxy, type SandboxProxyOptions } from './sandboxProxy.ts'
import { isDisallowedIp } from './sandboxProxyAddresses.ts'

const REGISTRY = 'registry.npmjs.org'
const PUBLIC = '104.16.0.1'

const closers: (() => unknown)[] = []
afterEach(async () => {
  // Taking the entries out while closing them keeps the next test from closing them again.
  for (const close of closers.splice(0)) await close()
})

/** A proxy for which every public address leads to a port of this computer. */
async function startProxy(
  addresses: readonly string[] | Error,
  upstreamPort = 1,
): Promise<{ readonly proxy: SandboxProxy; readonly asked: string[]; readonly reached: string[] }> {
  const asked: string[] = []
  const reached: string[] = []
  const options: SandboxProxyOptions = {
    lookup: async (host) => {
      asked.push(host)
      // Stands for a name that can't be resolved: the lookup rejects.
      if (addresses instanceof Error) throw addresses
      return addresses.map((address) => ({ address }))
    },
    connect: ({ host, port }) => {
      // Notes the target the proxy asked for, before the connection is led to this computer.
      reached.push(`${host}:${port}`)
      return connect(upstreamPort, '127.0.0.1')
    },
  }
  const proxy = new SandboxProxy(options)
  await proxy.start()
  closers.push(() => proxy.close())
  return { proxy, asked, reached }
}

/** What the proxy answers before it ends the connection. */
async function exchange(proxy: SandboxProxy, request: string): Promise<string> {
  const socket = connect(proxy.port, '127.0.0.1')
  socket.write(request)
  let answer = ''
  // The loop ends when the proxy ends the connection, so a refusal that left it open would make
  // the test hang.
  for await (const chunk of socket) answer += String(chunk)
  return answer
}

const tunnelTo = (target: string): string => `CONNECT ${target} HTTP/1.1\r\nHost: x\r\n\r\n`

test('carries TLS to the very address that was looked at, and ends with the run', async () => {
  // With a key known to both ends, TLS works without a certificate. That is also why the client's
  // identity check is replaced below: there is no certificate to compare with a name.
  const secret = { psk: Buffer.from('c0ffee'), identity: 'me' }
  const ciphers = 'PSK'
  const server = createTlsServer({ ciphers, pskCallback: () => secret.psk }, (socket) => socket.pipe(socket))
  server.on('tlsClientError', () => undefined).listen(0, '127.0.0.1')
  await once(server, 'listening')
  closers.push(() => server.close())
  // Two addresses are given, but just the first may be dialled, as the list of reached targets
  // shows below.
  const { proxy, asked, reached } = await startProxy([PUBLIC, '2606:4700::1'], (server.address() as AddressInfo).port)
  // Starting again gives the port of the running server and opens no second one.
  expect(await proxy.start()).toBe(proxy.port)

  const socket = connect(proxy.port, '127.0.0.1')
  // The name is sent in capitals and must be looked up in small letters.
  socket.write(tunnelTo(`${REGISTRY.toUpperCase()}:443`))
  // This answer is plain text and has to be read before TLS takes over the socket.
  const [answer] = (await once(socket, 'data')) as [Buffer]
  expect(answer.toString()).toBe('HTTP/1.1 200 Connection Established\r\n\r\n')

  const secured = connectTls({ socket, ciphers, pskCallback: () => secret, checkServerIdentity: () => undefined })
  secured.write('GET /left-pad')
  expect(String((await once(secured, 'data'))[0])).toBe('GET /left-pad')
  expect({ asked, reached }).toEqual({ asked: [REGISTRY], reached: [`${PUBLIC}:443`] })

  // Listening begins before the proxy closes: the event may fire during that wait, and would then
  // be missed.
  const ended = once(secured, 'close')
  await proxy.close()
  await ended
  expect(proxy.port).toBe(0)
})

test('passes on what a client sends before the tunnel stands, and the answer until its end', async () => {
  const server = createServer({ allowHalfOpen: true }, (socket: Socket) => {
    // The server ends right after a million characters, so data is still on its way when the
    // upstream side closes. The proxy must deliver it before it ends the client.
    socket.once('data', (hello) => socket.end(`${String(hello)} ${'x'.repeat(1_000_000)}`))
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  closers.push(() => server.close())
  const { proxy } = await startProxy([PUBLIC], (server.address() as AddressInfo).port)
  // "hello" goes out in the same write as the CONNECT request, before there is a tunnel to carry
  // it.
  const answer = await exchange(proxy, `${tunnelTo(`${REGISTRY}:443`)}hello`)
  expect(answer).toMatch(/^HTTP\/1\.1 200 Connection Established\r\n\r\nhello x+$/)
  expect(answer.length).toBeGreaterThan(1_000_000)
})

// A target that can't be parsed gets 400, one outside the allowlist 403, and one that can't be
// reached 502. Port 80 is valid but not allowed, while 0 and 65536 lie outside 1 to 65535. The
// name of 600 letters makes a target of 604 characters, over the limit of 512, and its label is
// cut to 128. Labels keep the case that was sent, but lose the brackets of an IPv6 address.
test.each<[string, string, string, (readonly string[] | Error)?]>([
  [`${REGISTRY}:80`, '403 Forbidden', `${REGISTRY}:80`],
  ['Example.org:443', '403 Forbidden', 'Example.org:443'],
  [`${REGISTRY}.:443`, '403 Forbidden', `${REGISTRY}.:443`],
  ['127.0.0.1:443', '403 Forbidden', '127.0.0.1:443'],
  ['[::1]:443', '403 Forbidden', '::1:443'],
  [REGISTRY, '400 Bad Request', REGISTRY],
  [`${REGISTRY}:0`, '400 Bad Request', `${REGISTRY}:0`],
  [`${REGISTRY}:65536`, '400 Bad Request', `${REGISTRY}:65536`],
  [`${'a'.repeat(600)}:443`, '400 Bad Request', 'a'.repeat(128)],
  // A name that leads inside, if only with one of its addresses.
  [`${REGISTRY}:443`, '403 Forbidden', `${REGISTRY}:443`, [PUBLIC, '10.0.0.1']],
  [`${REGISTRY}:443`, '502 Bad Gateway', `${REGISTRY}:443`, new Error('ENOTFOUND')],
  [`${REGISTRY}:443`, '502 Bad Gateway', `${REGISTRY}:443`, []],
  // Nobody listens there.
  [`${REGISTRY}:443`, '502 Bad Gateway', `${REGISTRY}:443`, [PUBLIC]],
])('refuses %.40s with %s', async (target, status, label, addresses = [PUBLIC]) => {
  const { proxy } = await startProxy(addresses)
  // The labels are ASCII, so the length in characters equals the length in bytes.
  const body = `Connection to ${label} not allowed by sandbox allowlist\n`
  expect(await exchange(proxy, tunnelTo(target))).toBe(
    `HTTP/1.1 ${status}\r\nContent-Type: text/plain\r\nContent-Length: ${body.length}\r\nConnection: close\r\n\r\n${body}`,
  )
})

test('refuses plain requests', async () => {
  const { proxy } = await startProxy([PUBLIC])
  const plain = (line: string): Promise<string> => exchange(proxy, `GET ${line}\r\n\r\n`)
  // The host in the address wins over the Host header.
  expect(await plain('http://example.org:8080/a HTTP/1.1\r\nHost: other')).toMatch(
    /^HTTP\/1\.1 403 [^]*to example\.org:8080 not/,
  )
  // HTTP/1.0 is used because it allows a request without a Host header. Node itself would answer
  // such a request in HTTP/1.1 with 400.
  expect(await plain('/a HTTP/1.0')).toContain('Connection to unknown not allowed')
})

test.each([
  ['0.1.2.3 10.0.0.1 100.64.0.1 100.127.255.255 127.0.0.1 169.254.169.254 172.16.0.1 172.31.255.255', true],
  ['192.168.1.1 224.0.0.1 255.255.255.255 010.0.0.1 localhost', true],
  [':: ::1 fd00::1 fe80::1%eth0 febf::1 ff02::1 ::ffff:10.0.0.1 ::ffff:7f00:1 64:ff9b::127.0.0.1 64:ff9b::a00:1', true],
  ['1.1.1.1 11.0.0.1 100.63.255.255 100.128.0.1 172.15.0.1 172.32.0.1 223.255.255.255', false],
  ['2606:4700::1 fec0::1 ::ffff:1.1.1.1 64:ff9b::1.1.1.1', false],
])('%s: closed is %s', (addresses, closed) => {
  // Collects the addresses with the wrong verdict, so a failure names them.
  expect(addresses.split(' ').filter((address) => isDisallowedIp(address) !== closed)).toEqual([])
})
