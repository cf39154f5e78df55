/*
 * Checks `testConnection` against a played MCP server on HTTP. Each test stores a server entry,
 * may replace how the played server answers, and then compares the result or the requests that
 * arrived. An interception that returns false leaves the request to the normal playing; one that
 * returns true has dealt with it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useDatabase } from '../../../tests/support/database.ts'
import { type Interception, playMcpServer, type PlayedMcpServer } from '../../../tests/support/mcp/httpServer.ts'
import type { McpServerConfig } from '../../shared/mcp.ts'
import { testConnection } from './connectionTest.ts'
import { saveServer } from './registry.ts'

useDatabase()

let server: PlayedMcpServer
let intercept: Interception
beforeEach(async () => {
  intercept = () => false
  // The arrow looks up `intercept` at each request, so a test can replace it although the server
  // is already running.
  server = await playMcpServer((request, response) => intercept(request, response))
})
afterEach(() => server.close())

/**
 * Stores an HTTP server without login unless `fields` says otherwise, and returns the id that
 * `testConnection` takes.
 */
function add(fields: Partial<McpServerConfig> = {}): string {
  const auth = { kind: 'none' } as const
  return saveServer({ name: 'tools', transport: 'http', url: server.url, auth, enabledByDefault: true, ...fields }).id
}

test('names the tools of all pages and ends its session', async () => {
  expect(await testConnection(add())).toEqual({ ok: true, toolCount: 2, toolNames: ['first', 'second'] })
  const methods = server.requests.map(({ method }) => method)
  // Two calls of `tools/list` show that the second page was fetched. The DELETE is sent only where
  // the server has given a session id.
  expect(methods).toEqual(['initialize', 'notifications/initialized', 'tools/list', 'tools/list', 'DELETE'])
})

// The third entry is the status text expected in the message. Where it is given, the result must
// also be marked as refused.
test.each<[string, Interception, string?]>([
  ['refuses', (_request, response) => Boolean(response.writeHead(401).end()), ' (HTTP 401)'],
  ['leads elsewhere', (_request, response) => Boolean(response.writeHead(302, { location: '/mcp' }).end())],
  [
    'has tools without a name',
    ({ id, method }, response) => {
      // Lets the greeting pass, so that the failure comes from the list of tools.
      if (method !== 'tools/list') return false
      return Boolean(response.end(JSON.stringify({ id, result: { tools: [{}] } })))
    },
  ],
  [
    'names a version that no header can hold',
    ({ id }, response) => {
      // A line break cannot stand in a header value. The session id makes `close` send a request
      // as well, and the result must still be an ordinary failure.
      response.writeHead(200, { 'mcp-session-id': 's-1' })
      return Boolean(response.end(JSON.stringify({ id, result: { protocolVersion: '2025-06-18\nX-Role: admin' } })))
    },
  ],
  ['names no version', ({ id }, response) => Boolean(response.end(JSON.stringify({ id, result: {} })))],
])('fails at a server that %s', async (_fault, interception, status = '') => {
  intercept = interception
  const error = `MCP connection failed${status}. Check the URL and authentication, then retry.`
  expect(await testConnection(add())).toEqual({ ok: false, error, ...(status === '' ? {} : { refused: true }) })
})

test('does not wait for ever for a server that is silent', async () => {
  intercept = () => true
  // Gives 100 ms in place of the usual 20 seconds.
  expect(await testConnection(add(), 100)).toMatchObject({ ok: false })
})

test.each<[Partial<McpServerConfig>, RegExp]>([
  [{ auth: { kind: 'bearer' } }, /^Login required\./],
  [{ auth: { kind: 'oauth' } }, /^Login required\./],
  [{ transport: 'sse' }, /^Connection testing requires Streamable HTTP\./],
  [{ transport: 'stdio', command: 'x' }, /^Stdio servers are started by the agent CLI/],
])('does not try %o', async (fields, error) => {
  expect(await testConnection(add(fields))).toEqual({ ok: false, error: expect.stringMatching(error) })
  // Shows that the refusal came before any request was sent.
  expect(server.requests).toEqual([])
})
