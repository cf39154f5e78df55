/*
 * Tests the browser tools mostly from outside: the built program runs as a server and as a command
 * against a small local site, and the pictures it leaves are read back. The program, the site and
 * its address are made once and shared by the tests. Argument parsing and the installation lock
 * are tested directly, without a browser.
 */
import { execFile, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { buildProgram } from '../../../../tests/support/program.ts'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { BROWSER_TOOLS_EXECUTABLE_ENV, BROWSER_TOOLS_OUTPUT_DIR_ENV } from '../../../shared/browserTools.ts'
import { builtinBrowserTools } from '../../mcp/builtIn.ts'
import { StdioMcpConnection } from '../../mcp/client/stdio.ts'
import { withInstallLock } from './installLock.ts'
import { browserCliInstructions, createBrowserRunDir } from './runFolder.ts'
import type { ScreenshotResult } from './screenshot.ts'
import { parseScreenshotArgs } from './screenshotArgs.ts'

/**
 * Logs one error while it is parsed and throws another once loaded, so that a picture's report has
 * one entry in each of its lists.
 */
const PAGE = `<!doctype html><title>Shop</title><body style="margin:0;background:#00ff00"><h1>Basket</h1>
  <script>console.error('price is missing'); onload = () => { throw new Error('late') }</script>`

let script: string
let site: Server
let url: string

beforeAll(async () => {
  script = buildProgram('src/main/toolServers/browser/serverMain.ts')
  // The package lies beside the real build.
  vi.stubEnv('NODE_PATH', resolve('node_modules'))
  // Port 0 lets the system pick a free one, so the address can be read only after the server
  // listens.
  site = createServer((_, answer) => answer.setHeader('content-type', 'text/html').end(PAGE)).listen(0, '127.0.0.1')
  await once(site, 'listening')
  url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
})

afterAll(() => {
  // Connections that a browser has kept open would hold up the close.
  site.closeAllConnections()
  site.close()
})

/** Width and height, as the picture itself says. */
function sizeOf(png: string): readonly number[] {
  const bytes = readFileSync(png)
  // A PNG starts with 8 bytes of signature, then 4 of length and 4 of type. The width follows at
  // byte 16 and the height at 20.
  return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
}

it('opens a page at the width of a phone and leaves its picture in the run’s folder', async () => {
  const { outputDir, cleanup } = createBrowserRunDir()
  // An empty folder to run in: it must still be empty at the end.
  const cwd = makeFolder()
  const env = { ...process.env, [BROWSER_TOOLS_OUTPUT_DIR_ENV]: outputDir }
  const server = spawn(process.execPath, [script], { cwd, env, stdio: ['pipe', 'pipe', 'inherit'] })
  // Anything that is no JSON fails here.
  const answers: { readonly id?: number; readonly result?: Record<string, unknown> }[] = []
  createInterface(server.stdout).on('line', (line) => answers.push(JSON.parse(line) as object))
  let lastId = 0
  const ask = async (method: string, params: object): Promise<Record<string, unknown>> => {
    // Answers are found by their id, so it doesn't matter in which order they or other messages
    // arrive.
    const id = (lastId += 1)
    server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`)
    return (await vi.waitUntil(() => answers.find((answer) => answer.id === id), PATIENCE)).result!
  }
  const call = (name: string, args: object = {}) => ask('tools/call', { name, arguments: args })

  const client = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'test', version: '1' } }
  await ask('initialize', client)
  const { tools } = (await ask('tools/list', {})) as { tools: readonly { readonly name: string }[] }
  const names = tools.map(({ name }) => name)
  expect(names).toEqual(expect.arrayContaining(['browser_navigate', 'browser_resize', 'browser_take_screenshot']))
  expect(names).not.toContain('browser_run_code_unsafe')

  await call('browser_navigate', { url })
  expect(JSON.stringify(await call('browser_snapshot'))).toContain('Basket')
  await call('browser_resize', { width: 360, height: 800 })
  await call('browser_take_screenshot')
  await call('browser_close')
  // The call gave no file name, so the picture is found by its ending.
  const [picture] = readdirSync(outputDir).filter((name) => name.endsWith('.png'))
  expect(sizeOf(join(outputDir, picture!))).toEqual([360, 800])
  expect(readdirSync(cwd)).toEqual([])
  // The end of its input must be enough to end the server. Waiting for that keeps it from writing
  // while the folder is removed.
  server.stdin.end()
  await once(server, 'exit')
  cleanup()
  expect(existsSync(outputDir)).toBe(false)
})

it('leaves nothing outside the run’s folder, and nobody behind, when it is stopped with a page open', async () => {
  const usual = tmpdir()
  // In a deeper one the browser would have no room for its socket.
  vi.stubEnv('TMPDIR', '/tmp')
  // The limit is 62 bytes: 107 less the 45 of the socket's own part. Beyond that `temporaryDir`
  // would be the shared temporary folder, and the last check would fail.
  const { cleanup, ...folders } = createBrowserRunDir()
  vi.stubEnv('TMPDIR', usual)
  const { env, ...server } = builtinBrowserTools({ ...folders, script, imageResponses: 'allow' })
  // The package doesn't lie beside this build, so the server's own environment must name the
  // place, too.
  const connection = new StdioMcpConnection({ ...server, env: { ...env, NODE_PATH: resolve('node_modules') } })
  await connection.initialize()
  await connection.callTool('browser_navigate', { url })
  const profiles = (): readonly string[] =>
    readdirSync(folders.temporaryDir).filter((name) => name.startsWith('playwright_chromium'))
  // Shows that a browser is really running before the connection closes.
  expect(profiles()).toHaveLength(1)
  // The page is deliberately left open: closing the connection must end the browser as well.
  await connection.close()
  // A browser that still wrote into it would make this fail.
  cleanup()
  expect(existsSync(folders.temporaryDir)).toBe(false)
})

it('takes one picture for whoever types the command that agents are told', async () => {
  const { outputDir, cleanup } = createBrowserRunDir()
  // Taken from the very text that agents get, so instructions that don't work fail here.
  const [, told] = /Run `(.*?)`/.exec(browserCliInstructions(outputDir, script)) ?? []
  // The subfolder doesn't exist yet and must be made. The short wait gives the error thrown on
  // load time to be reported.
  const command = `${told!.replace('<url>', url).replace('1280x800', '360x800')} --out shots/phone.png --wait-ms 50`
  const { stdout } = await promisify(execFile)('sh', ['-c', command])
  // Standard output holds the result alone, whatever else was said goes elsewhere.
  expect(stdout.trimEnd().split('\n')).toHaveLength(1)
  const result = JSON.parse(stdout) as ScreenshotResult
  // The source of the browser is left out, since it depends on the machine.
  expect(result).toMatchObject({
    ok: true,
    url,
    title: 'Shop',
    innerWidth: 360,
    screenshot: join(outputDir, 'shots/phone.png'),
    consoleErrors: ['price is missing'],
    pageErrors: ['late'],
  })
  expect(sizeOf(result.screenshot)).toEqual([360, 800])
  cleanup()
})

// All three run with a browser that doesn't exist. That the first still complains about its path
// shows that the path is checked before the browser.
it.each([
  [['screenshot', 'http://localhost:1/', '--out', '../x.png'], /^kivo_browser: Relative --out path must stay inside/],
  [['screenshot', 'http://localhost:1/'], /^kivo_browser: Headless browser unavailable: .* \(\/no\/browser\)\. Fix: /],
  [['install-browser'], /^kivo_browser: Headless browser unavailable: .* \(\/no\/browser\)\. Fix: /],
])('says what keeps %j from working', (args, message) => {
  // A broken choice also rules out an installation, so these cases download nothing.
  const env = { ...process.env, [BROWSER_TOOLS_EXECUTABLE_ENV]: '/no/browser' }
  const { status, stdout, stderr } = spawnSync(process.execPath, [script, ...args], { env, encoding: 'utf8' })
  expect([status, stdout]).toEqual([1, ''])
  expect(stderr).toMatch(message)
})

// Most of these lack a URL as well, yet fail for their option: values are checked as they are
// read, the missing URL only at the end.
it.each([
  [['localhost:80/'], 'Unsupported URL protocol "localhost:"'],
  [['--viewport', '0x800'], 'Invalid viewport dimensions "0x800"'],
  [['--viewport', '1280x'], 'Invalid viewport "1280x"'],
  [['--wait-ms', '30001'], '--wait-ms must be between 0 and 30000.'],
  [['http://a/', 'http://b/'], 'Unknown argument: http://b/'],
  [['--url'], 'Missing value for --url.'],
  [[], 'Missing URL.'],
])('refuses %j', (args, message) => {
  expect(() => parseScreenshotArgs(args)).toThrow(message)
})

it('lets one process install at a time, and none wait for one that has ended', async () => {
  const folder = makeFolder()
  const lock = join(folder, 'kivo-automation-install.lock')
  // No system hands out a process number this high, so the owner counts as gone. The time is
  // fresh, so the lock can't be taken over for its age.
  writeFileSync(lock, JSON.stringify({ pid: 2 ** 30, ts: Date.now() }))
  const steps: string[] = []
  const install = (name: string): Promise<void> =>
    withInstallLock(folder, async () => {
      steps.push(`${name} begins`)
      // Leaves the other one time to get in between, if the lock let it.
      await new Promise((done) => setTimeout(done, 20))
      steps.push(`${name} ends`)
    })
  await Promise.all([install('a'), install('b')])
  // Without the lock both would begin before either ends.
  expect(steps).toEqual(['a begins', 'a ends', 'b begins', 'b ends'])
  expect(existsSync(lock)).toBe(false)
})
