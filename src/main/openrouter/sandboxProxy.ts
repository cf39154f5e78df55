import { lookup } from 'node:dns/promises'
import { createServer, type IncomingMessage, type Server, STATUS_CODES } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { isDisallowedIp } from './sandboxProxyAddresses.ts'

export interface SandboxProxyOptions {
  /** All addresses of a name. */
  readonly lookup?: (host: string) => Promise<readonly { readonly address: string }[]>
  readonly connect?: (target: { readonly host: string; readonly port: number }) => Socket
}

const ALLOWED_HOSTS: readonly string[] = ['registry.npmjs.org']
const ALLOWED_PORT = 443

const MAX_AUTHORITY = 512
const MAX_LABEL = 128

/** The only way to the network for guarded shell commands of one run: TLS tunnels to the package registry. */
export class SandboxProxy {
  readonly #options: Required<SandboxProxyOptions>
  /** Those of the clients, and those to where their tunnels lead. */
  readonly #sockets = new Set<Socket>()
  #server: Server | undefined
  #port = 0

  constructor(options: SandboxProxyOptions = {}) {
    this.#options = {
      lookup: (host) => lookup(host, { all: true, verbatim: true }),
      connect,
      ...options,
    }
  }

  /** 0 while it does not listen. */
  get port(): number {
    return this.#port
  }

  /** Gives the port, which the system chooses. */
  async start(): Promise<number> {
    if (this.#server) return this.#port
    const server = createServer((request, response) => {
      const body = refusalText(hostOf(request))
      const headers = { 'content-type': 'text/plain', 'content-length': Buffer.byteLength(body), connection: 'close' }
      response.writeHead(403, headers).end(body)
    })
    server.on('connection', (socket) => this.#track(socket))
    server.on('connect', (request: IncomingMessage, socket: Socket, head: Buffer) => {
      this.#openTunnel(request.url ?? '', socket, head).catch((error: unknown) => {
        console.warn('A tunnel could not be opened', error)
        socket.destroy()
      })
    })
    this.#server = server
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(0, '127.0.0.1', resolve)
    })
    server.unref()
    this.#port = (server.address() as AddressInfo).port
    return this.#port
  }

  async close(): Promise<void> {
    const server = this.#server
    this.#server = undefined
    this.#port = 0
    for (const socket of this.#sockets) socket.destroy()
    await new Promise<unknown>((resolve) => (server ? server.close(resolve) : resolve(undefined)))
  }

  #track(socket: Socket): void {
    this.#sockets.add(socket)
    socket.on('close', () => this.#sockets.delete(socket))
    socket.on('error', () => socket.destroy())
  }

  async #openTunnel(target: string, client: Socket, head: Buffer): Promise<void> {
    const authority = parseAuthority(target)
    if (!authority) return refuse(client, 400, target || 'invalid')
    const { host, port } = authority
    const label = `${host}:${port}`
    const name = host.toLowerCase()
    if (!ALLOWED_HOSTS.includes(name) || port !== ALLOWED_PORT) return refuse(client, 403, label)

    const addresses = await this.#options.lookup(name).catch(() => [])
    const [first] = addresses
    if (!first) return refuse(client, 502, label)
    if (addresses.some(({ address }) => isDisallowedIp(address))) return refuse(client, 403, label)
    if (client.destroyed || !this.#server) return

    // To the very address that was looked at: asked again, the name could lead elsewhere.
    const upstream = this.#options.connect({ host: first.address, port })
    this.#track(upstream)
    let isOpen = false
    upstream.on('connect', () => {
      isOpen = true
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n')
      upstream.write(head)
      client.pipe(upstream)
      upstream.pipe(client)
    })
    upstream.on('error', () => (isOpen ? client.destroy() : refuse(client, 502, label)))
    upstream.on('close', () => endReading(client))
    client.on('close', () => upstream.destroy())
  }
}

function refuse(client: Socket, status: 400 | 403 | 502, label: string): void {
  if (client.destroyed) return
  const body = refusalText(label)
  const head = [
    `HTTP/1.1 ${status} ${STATUS_CODES[status]}`,
    'Content-Type: text/plain',
    `Content-Length: ${Buffer.byteLength(body)}`,
    'Connection: close',
  ]
  client.write(`${head.join('\r\n')}\r\n\r\n${body}`)
  endReading(client)
}

/** Ends our side. Only a socket that is read notices the end of the other side, and closes. */
function endReading(client: Socket): void {
  client.end()
  client.resume()
}

function refusalText(label: string): string {
  return `Connection to ${label.slice(0, MAX_LABEL)} not allowed by sandbox allowlist\n`
}

/** Where a plain request wants to go. */
function hostOf({ url = '', headers }: IncomingMessage): string {
  return (URL.canParse(url) && new URL(url).host) || headers.host || 'unknown'
}

interface Authority {
  readonly host: string
  readonly port: number
}

/** The target of a tunnel: "host:port", with brackets around an IPv6 address. */
function parseAuthority(text: string): Authority | undefined {
  if (text.length > MAX_AUTHORITY) return undefined
  const [, inBrackets, plain, digits = ''] = /^(?:\[([^\]]*)\]|([^[].*)):(\d+)$/.exec(text) ?? []
  const host = inBrackets ?? plain
  const port = Number(digits)
  return host !== undefined && port >= 1 && port <= 65_535 ? { host, port } : undefined
}
