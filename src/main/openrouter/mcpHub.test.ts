/*
 * Checks the hub through real connections: over stdio to child processes that run a support
 * script, and over HTTP to a played server whose requests are recorded. A test describes its
 * servers, connects a hub to them, calls tools by flat name, and compares outcomes, warnings and
 * recorded requests. Played servers and hubs put their closing into one shared list, which is
 * worked off after each test, so a failed expectation leaves nothing open. The last tests need no
 * connection: they check the server filter and the result formatter alone.
 */
import { join } from 'node:path'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { playMcpServer, type Interception } from '../../../tests/support/mcp/httpServer.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { isAlive } from '../../../tests/support/processes.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import type { ResolvedMcpServer } from '../mcp/inject.ts'
import { filterPermittedMcpServers, OpenRouterMcpHub, type McpHubOptions } from './mcpHub.ts'
import { formatMcpCallResult } from './mcpResult.ts'

const SCRIPT = join(import.meta.dirname, '../../../tests/support/mcp/server.mjs')

// Shorter than what a broken connection would wait for.
vi.setConfig({ testTimeout: PATIENCE.timeout })

/**
 * Taking everything out with splice keeps one test's closers from running again after the next.
 * They run in the order they were added, one at a time.
 */
const closers: (() => unknown)[] = []
afterEach(async () => {
  for (const close of closers.splice(0)) await close()
})

/**
 * Runs the script with the same Node binary as the tests, so nothing has to be on the PATH.
 * Further arguments reach the script itself.
 */
function started(name: string, ...args: readonly string[]): ResolvedMcpServer {
  return { name, transport: 'stdio', command: process.execPath, args: [SCRIPT, ...args], headers: {} }
}

/**
 * An interception that returns false leaves the request to the played server; true means that it
 * dealt with the request itself, even if by not answering.
 */
async function remote(name: string, intercept?: Interception) {
  const server = await playMcpServer(intercept)
  closers.push(server.close)
  const resolved: ResolvedMcpServer = { name, transport: 'http', url: server.url, headers: { 'X-Key': 'k' } }
  return { resolved, requests: server.requests }
}

async function connect(
  servers: readonly ResolvedMcpServer[],
  options: Partial<McpHubOptions> = {},
  initTimeoutMs = PATIENCE.timeout,
): Promise<OpenRouterMcpHub> {
  const hub = new OpenRouterMcpHub(false, initTimeoutMs)
  // Registered before connecting, so that a hub whose connect rejects is closed too. Tests may
  // also close the hub themselves: a second close finds its maps empty and does nothing.
  closers.push(() => hub.close())
  await hub.connect(servers, { reservedToolNames: ['Read'], ...options })
  return hub
}

describe('servers that are started', () => {
  test('one that breaks costs its own tools alone, and none is left at the end', async () => {
    const cwd = makeFolder()
    const hub = await connect([started('fine'), started('frail'), started('loud')], { cwd })
    expect(hub.instructions[0]).toBe('[MCP fine] Be kind.')
    const call = (name: string, args = {}) => hub.call(`mcp__${name}`, args)
    const places = await Promise.all(['fine', 'frail', 'loud'].map((name) => call(`${name}__where`)))
    // The tool answers with its folder and its process id. The ids are gathered while all three
    // servers still run, because one is about to die and the hub forgets its bindings on closing.
    const pids = places.map(({ output }) => Number(output.replace(`${cwd} `, '')))

    expect(await call('frail__die')).toEqual({
      isError: true,
      output: 'MCP tool frail.die failed: MCP server "frail" exited.',
    })
    // The dead server's tools stay bound, so a later call gets the connection's own error and not
    // "Unknown MCP tool".
    expect((await call('frail__echo')).output).toContain('MCP server "frail" is closed.')
    expect((await call('loud__flood')).output).toContain('MCP server "loud" response exceeded size limit.')
    expect(await call('fine__fail')).toEqual({ isError: true, output: 'MCP tool fine.fail failed: No such luck' })
    expect(await call('fine__echo', { text: 'ö' })).toEqual({ isError: false, output: 'ö' })
    expect((await call('fine__other')).output).toBe('Unknown MCP tool: mcp__fine__other')

    await hub.close()
    expect(hub.tools).toEqual([])
    expect(pids.filter(isAlive)).toEqual([])
  })

  test('one that never answers is left out, one that is needed ends the run', async () => {
    const silent = started('silent', 'silent')
    const missing: ResolvedMcpServer = { ...started('missing'), command: 'no-such-server' }
    const old: ResolvedMcpServer = { name: 'old', transport: 'sse', url: 'http://localhost/', headers: {} }
    // The script never answers here, so the short limit of 100 ms is what ends the wait.
    expect((await connect([silent], {}, 100)).warnings).toEqual([
      'MCP server "silent" could not start and was skipped.',
    ])
    const hub = await connect([missing, old, started('fine')])
    // Servers are connected one after another, which gives the warnings the order of the list.
    expect(hub.warnings).toEqual([
      'MCP server "missing" could not start and was skipped.',
      'MCP server "old" skipped: OpenRouter API requires Streamable HTTP or stdio.',
    ])
    expect(hub.tools).toHaveLength(6)

    const needed = { ...missing, name: 'kivo_agent' }
    // The same missing command that was only a warning above rejects under this name, because the
    // hub treats it as required.
    await expect(connect([needed])).rejects.toThrow(
      'Required MCP server "kivo_agent" failed to initialize: MCP server "kivo_agent" failed: spawn no-such-server ENOENT',
    )
    // With no servers the loop has nothing to fail on; the check after it rejects.
    await expect(connect([], { requireAssistantTools: true })).rejects.toThrow('Required kivo_agent MCP server')
  })

  test('a call ends with the run, and a long answer is cut', async () => {
    const hub = await connect([started('fine')])
    const abort = new AbortController()
    const waiting = hub.call('mcp__fine__wait', {}, abort.signal)
    abort.abort()
    expect((await waiting).output).toBe('MCP tool fine.wait failed: MCP request aborted.')
    const { output } = await hub.call('mcp__fine__echo', { text: 'x'.repeat(3_000_000) })
    // The first 1,048,576 bytes are kept, so from 1,048,570 on there are six more letters and then
    // the note: 3,000,000 − 1,048,576 = 1,951,424.
    expect(output.slice(1_048_570)).toBe('xxxxxx\n… (truncated 1951424 bytes)')
  })
})

describe('servers behind an address', () => {
  test('keep their session, hear their own protocol version, and are told the end', async () => {
    const { resolved, requests } = await remote('web')
    const hub = await connect([resolved])
    expect(hub.tools.map((tool) => tool.function.name)).toEqual(['mcp__web__first', 'mcp__web__second'])
    expect(await hub.call('mcp__web__second', { a: 1 })).toEqual({ isError: false, output: '{"a":1}' })
    await hub.close()
    const seen = requests.map(({ method, headers }) => {
      return [method, headers['mcp-protocol-version'], headers['mcp-session-id'], headers['x-key']]
    })
    // The first request offers one protocol version and has no session yet. Everything after it,
    // up to the closing DELETE, carries the version and the session that the server answered with,
    // and the configured header goes along each time.
    expect(seen).toEqual([
      ['initialize', '2025-06-18', undefined, 'k'],
      ...['notifications/initialized', 'tools/list', 'tools/list', 'tools/call', 'DELETE'].map((method) => {
        return [method, '2025-03-26', 's-1', 'k']
      }),
    ])
  })

  test('can say only so much of themselves', async () => {
    const { resolved } = await remote('web', ({ id, method }, response) => {
      if (method !== 'initialize') return false
      return Boolean(response.end(JSON.stringify({ id, result: { instructions: 'x'.repeat(3_000_000) } })))
    })
    const [said] = (await connect([resolved])).instructions
    // The limit counts the server's text without the prefix: 3,000,000 − 4096 = 2,995,904.
    expect(said).toMatch(/^\[MCP web\] x{4096}\n… \(truncated 2995904 bytes\)$/)
  })

  test('can lead nobody elsewhere, neither in a call nor at the end', async () => {
    const elsewhere = await remote('elsewhere')
    const location = elsewhere.resolved.url!
    const { resolved, requests } = await remote('web', ({ method }, response) => {
      if (method !== 'tools/call' && method !== 'DELETE') return false
      // A 307 asks for the same method and body at the new address, so a client that followed it
      // would repeat the call there.
      response.writeHead(307, { location }).end()
      return true
    })
    const hub = await connect([resolved])
    expect(await hub.call('mcp__web__first', {})).toMatchObject({ isError: true })
    await hub.close()
    expect(requests.at(-1)!.method).toBe('DELETE')
    expect(elsewhere.requests).toEqual([])
  })

  // Each server fails at a different point of coming up: by its status, by a page cursor that
  // never changes, by an id that belongs to no request, or by the time limit. All must end as one
  // warning, without connect rejecting.
  test.each<[string, Interception]>([
    ['refuses', (_request, response) => Boolean(response.writeHead(401).end())],
    [
      'repeats its pages',
      ({ id, method }, response) => {
        if (method !== 'tools/list') return false
        response.writeHead(200, { 'content-type': 'application/json' })
        response.end(JSON.stringify({ id, result: { tools: [], nextCursor: 'more' } }))
        return true
      },
    ],
    ['answers another request', (_request, response) => Boolean(response.end('{"id":99,"result":{}}'))],
    ['is silent', () => true],
  ])('one that %s is left out', async (_name, intercept) => {
    const { resolved } = await remote('web', intercept)
    expect((await connect([resolved], {}, 500)).warnings).toHaveLength(1)
  })
})

test('tools have names of their own', async () => {
  // Reserving the flat name makes the first server's echo collide, while the second server's echo
  // gets a name apart from it.
  const hub = await connect([started('a'), started('a.b')], { reservedToolNames: ['mcp__a__echo'] })
  expect(hub.warnings).toEqual(['MCP tool "a.echo" skipped due to name collision.'])
  const [flat] = hub.tools.map((tool) => tool.function.name).filter((name) => name.startsWith('mcp__a_b__echo'))
  // The dot can't stay in a flat name. The eight hex digits keep "a.b" distinct from a server that
  // is really called "a_b"; the binding still holds the original names.
  expect(flat).toMatch(/^mcp__a_b__echo_[\da-f]{8}$/)
  expect(hub.getBinding(flat!)).toMatchObject({ displayName: 'a.b.echo', originalName: 'echo' })
  expect(hub.tools[0]!.function).toEqual({ name: 'mcp__a__where', parameters: { type: 'object', properties: {} } })
})

test('a guarded run keeps our own servers for it, and those that the user allows', () => {
  const names = ['kivo_project', 'kivo_agent', 'kivo_browser', 'kivo_tests', 'A', 'B']
  const servers = names.map((name) => started(name))
  // Allowing a reserved name has no effect: "kivo_browser" is dropped from the allowed list before
  // the comparison. "B" is missing because nobody allowed it.
  const kept = filterPermittedMcpServers(servers, true, ['A', 'KIVO_TESTS', 'kivo_browser'])
  expect(kept.map(({ name }) => name)).toEqual(['kivo_project', 'kivo_agent', 'A'])
  expect(filterPermittedMcpServers(servers, false)).toEqual(servers)
})

/**
 * Upper case, a parameter and a line break in the data, all of which must be gone from the data
 * URL.
 */
const png = { type: 'image', mimeType: 'IMAGE/PNG; x=1', data: 'aGk\n=' }

// Blocks that are no record or of another type vanish without a note, images that can't be passed
// on are counted in one, and content that yields no text falls back to the JSON of the whole
// result.
test.each([
  [
    [{ type: 'text', text: 'a' }, { type: 'resource', resource: { text: 'b' } }, 7, { type: 'audio' }],
    true,
    'a\nb',
    undefined,
  ],
  [[png], true, '[Image returned (image/png)]', ['data:image/png;base64,aGk=']],
  [[png], false, '[Image omitted: selected model does not support this image input]', undefined],
  [
    [png, { ...png, mimeType: 'image/svg+xml' }],
    false,
    '[2 images omitted: selected model does not support image input]',
    undefined,
  ],
  [[{ ...png, data: 'a"b' }], true, '[Image omitted: selected model does not support this image input]', undefined],
  [[], true, '{"content":[]}', undefined],
])('%j reads for a model that sees (%s) as %s', (content, allowImages, output, images) => {
  expect(formatMcpCallResult({ content }, allowImages)).toEqual({
    isError: false,
    output,
    ...(images ? { images } : {}),
  })
})
