import { build } from 'esbuild'
import { existsSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeWindow, handleRequest, notify, onSend, openWindow, sendToWindows } from '../src/platform/shell.ts'
import { PATIENCE } from './support/patience.ts'

const folder = mkdtempSync(join(tmpdir(), 'shell-'))
const onClosed = vi.fn()
const onQuit = vi.fn()
const onGivenUp = vi.fn()
let page: Page

/** The window alone, with handlers of the test's own behind the channels. */
async function open(): Promise<void> {
  const { outputFiles } = await build({
    entryPoints: ['src/preload/index.ts'],
    bundle: true,
    format: 'iife',
    write: false,
  })
  await openWindow({
    profile: join(folder, 'browser'),
    size: { width: 1200, height: 800 },
    background: '#15151c',
    headless: true,
    debugPort: '0',
    page: { folder },
    bridge: outputFiles[0]!.text,
    ready: Promise.resolve(),
    onClosed,
    onQuit,
    onGivenUp,
  })
}

/** The browser's lock names its computer and its process. */
function killBrowser(): void {
  process.kill(Number(readlinkSync(join(folder, 'browser/SingletonLock')).split('-').at(-1)), 'SIGKILL')
}

async function connect(): Promise<Page> {
  const port = readFileSync(join(folder, 'browser/DevToolsActivePort'), 'utf8').split('\n')[0]
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const found = browser.contexts()[0]!.pages()[0]!
  await found.waitForSelector('#web')
  return found
}

beforeAll(async () => {
  process.env['TEST_DESKTOP'] = folder
  process.env['PATH'] = [join(import.meta.dirname, 'support/bin'), process.env['PATH']].join(delimiter)
  writeFileSync(
    join(folder, 'index.html'),
    `<!doctype html><title>kIVO</title>
     <a id="web" href="https://example.com/page">web</a> <a id="file" href="file:///etc/hostname">file</a>
     <script src="page.js"></script>`,
  )
  writeFileSync(join(folder, 'page.js'), "kivo.terminal.resize('loaded')")
  handleRequest('tasks:create', (_sender, ...args: readonly unknown[]) => ({
    args,
    kinds: args.map((value) => (value instanceof Uint8Array ? 'bytes' : typeof value)),
  }))
  await open()
  page = await connect()
})

afterAll(async () => {
  await closeWindow()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('arguments and answers cross as they are', async () => {
  const answer = await page.evaluate(`kivo.tasks.create('a', undefined, null, new Uint8Array([0, 200]), NaN).then(
    ({ args, kinds }) => ({ kinds, length: args.length, absent: args[1] === undefined, bytes: args[3] instanceof Uint8Array && args[3][1] }))`)
  expect(answer).toEqual({
    kinds: ['string', 'undefined', 'object', 'bytes', 'number'],
    length: 5,
    absent: true,
    bytes: 200,
  })
})

test('large files fit into one call', async () => {
  handleRequest('tasks:addAttachments', (_sender, _id: string, files: readonly { data: Uint8Array }[]) =>
    files.map(({ data }) => [data.length, data.at(-1)]),
  )
  const size = 10 * 1024 * 1024
  const sizes = await page.evaluate(`kivo.tasks.addAttachments('id', [1, 2].map((last) => {
    const data = new Uint8Array(${size})
    data[data.length - 1] = last
    return { name: 'file', mimeType: '', data }
  }))`)
  expect(sizes).toEqual([
    [size, 1],
    [size, 2],
  ])
})

test('an answer stands where it was given among the events', async () => {
  handleRequest('tasks:move', () => {
    sendToWindows('ev:taskChanged', 'before')
    queueMicrotask(() => queueMicrotask(() => queueMicrotask(() => sendToWindows('ev:taskChanged', 'after'))))
    return 'answer'
  })
  const seen = await page.evaluate(`(async () => {
    const seen = []
    const last = new Promise((resolve) => kivo.on.taskChanged((payload) => { seen.push(payload); if (payload === 'after') resolve() }))
    await kivo.tasks.move().then((answer) => seen.push(answer))
    await last
    return seen
  })()`)
  expect(seen).toEqual(['before', 'answer', 'after'])
})

test('an unsubscribed listener hears nothing more, and a failing one does not silence the others', async () => {
  const written = new Promise((resolve) => onSend('terminal:write', (_sender, ...args) => resolve(args)))
  await page.evaluate(`(() => {
    const heard = []
    const listener = (payload) => heard.push(payload)
    kivo.on.runChanged(() => { throw new Error('broken view') })
    const stop = kivo.on.runChanged(listener)
    kivo.on.runChanged(listener)
    kivo.on.runChanged(() => kivo.terminal.write('heard', heard.length))
    stop()
    stop()
  })()`)
  sendToWindows('ev:runChanged', {})
  expect(await written).toEqual(['heard', 1])
})

test('an error crosses as its bare message', async () => {
  handleRequest('tasks:remove', () => Promise.reject(new TypeError('Task 7 not found')))
  const messages = await page.evaluate(`Promise.all([kivo.tasks.remove(), kivo.tasks.list()].map((request) =>
    request.catch((error) => error.message)))`)
  expect(messages).toEqual(['Task 7 not found', 'Nothing answers "tasks:list" yet'])
})

test('a click on a notification comes back to who raised it', async () => {
  // The system shows notifications, and nobody is there to click on one.
  await page.evaluate(`window.Notification = class {
    constructor(title, { body }) { setTimeout(() => title + body === 'kIVODone' && this.onclick()) }
  }`)
  await new Promise<void>((onClick) => notify({ title: 'kIVO', body: 'Done', onClick }))
})

test('nothing leads the window away or opens another one', async () => {
  const opened = join(folder, 'opened')
  await page.click('#web')
  await page.click('#web', { button: 'middle' })
  await page.click('#file')
  await page.click('#file', { modifiers: ['Shift'] })
  await page.evaluate(`{
    window.open('https://example.com/opened')
    window.open('file:///etc/hostname')
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.contentWindow.open('https://example.com/from-a-frame')
    location.href = 'https://example.com/away'
    location.href = 'file:///etc/hostname'
  }`)
  await vi.waitFor(
    () => expect(existsSync(opened) && readFileSync(opened, 'utf8').trim().split('\n')).toHaveLength(3),
    PATIENCE,
  )
  expect(readFileSync(opened, 'utf8').trim().split('\n').sort()).toEqual([
    'https://example.com/opened',
    'https://example.com/page',
    'https://example.com/page',
  ])
  expect(await page.evaluate('location.href + typeof kivo')).toBe('https://kivo.localhost/object')
  expect(page.context().pages()).toHaveLength(1)
})

test('the window comes back when its page or its browser crashes', async () => {
  const loaded = (): Promise<unknown> =>
    new Promise((resolve) => onSend('terminal:resize', (_sender, state) => resolve(state)))
  let back = loaded()
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => undefined)
  expect(await back).toBe('loaded')

  back = loaded()
  killBrowser()
  expect(await back).toBe('loaded')
  expect(onClosed).not.toHaveBeenCalled()
})

test('a window that can not come back stays closed until somebody opens it, and ends nothing', async () => {
  vi.stubEnv('KIVO_BROWSER_EXECUTABLE_PATH', '/bin/false')
  killBrowser()
  await vi.waitFor(() => expect(onGivenUp).toHaveBeenCalledOnce(), PATIENCE)
  expect(onClosed).not.toHaveBeenCalled()
  vi.unstubAllEnvs()
  await open()
})

test('closing the window is no crash', async () => {
  await closeWindow()
  await vi.waitFor(() => expect(onClosed).toHaveBeenCalledOnce(), PATIENCE)
})
