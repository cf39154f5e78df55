import { readFile } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'

/** Where the page seems to come from: a secure context whose local storage survives restarts. */
export const ORIGIN = 'https://kivo.localhost'

interface PageAnswer {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: Buffer
}

export interface PageSource {
  /** The folder of the built page. */
  readonly folder: string
  /** While developing: the server that builds the page on every change. */
  readonly devServer?: string
}

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
}

const POLICY =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:"

/** Answers what the page asks its origin for. */
export async function answerPage(source: PageSource, url: URL, headers: Readonly<Record<string, string>>) {
  return source.devServer === undefined
    ? fromFolder(source.folder, url.pathname)
    : fromDevServer(source.devServer, url, headers)
}

async function fromFolder(folder: string, path: string): Promise<PageAnswer> {
  const file = path === '/' ? '/index.html' : normalize(decodeURIComponent(path))
  const body = await readFile(join(folder, file)).catch(() => undefined)
  return {
    status: body ? 200 : 404,
    headers: {
      'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
      'content-security-policy': POLICY,
    },
    body: body ?? Buffer.alloc(0),
  }
}

async function fromDevServer(
  server: string,
  url: URL,
  { host: _host, ...headers }: Readonly<Record<string, string>>,
): Promise<PageAnswer> {
  const answer = await fetch(new URL(url.pathname + url.search, server), { headers })
  // The body arrives here unpacked and whole.
  const dropped = ['content-encoding', 'content-length', 'transfer-encoding']
  const kept = [...answer.headers].filter(([name]) => !dropped.includes(name))
  const socket = server.replace(/^http/, 'ws').replace(/\/$/, '')
  const policy = `${POLICY.replace("script-src 'self'", "script-src 'self' 'unsafe-inline'")}; connect-src 'self' ${socket}`
  return {
    status: answer.status,
    headers: { ...Object.fromEntries(kept), 'content-security-policy': policy },
    body: Buffer.from(await answer.arrayBuffer()),
  }
}
