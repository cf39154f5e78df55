/*
 * Opens the real window with a real browser and watches it from both ends: page scripts call the
 * kivo bridge, and handlers in this process record what arrives. show writes a page into the
 * test's own folder and opens it, while received has to be set up before the page sends, or the
 * message finds no handler. Three shared callbacks tell how a window or browser ended. After a
 * test the window is closed first, and only then is the folder with the browser's profile deleted.
 */
import { build } from 'esbuild'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright-core'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { IPC } from '../shared/api.ts'
import { PAGE_RECEIVER } from '../shared/wire.ts'
import { findBrowser } from './browser.ts'
import { handleRequest, sendToWindows } from './channels.ts'
import { closeWindow, openWindow, type WindowOptions } from './window.ts'
import { PATIENCE } from '../../tests/support/patience.ts'

const onClosed = vi.fn()
const onQuit = vi.fn()
const onGivenUp = vi.fn()

let folder: string
beforeEach(() => {
  // The three callbacks are shared by the whole file, so their calls are forgotten here; otherwise
  // toHaveBeenCalledOnce would count those of earlier tests.
  vi.clearAllMocks()
  folder = mkdtempSync(join(tmpdir(), 'window-'))
})
afterEach(async () => {
  await closeWindow()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** Opens the real window on a page with this script. */
async function show(script: string, more: Partial<WindowOptions> = {}): Promise<void> {
  const page = join(folder, 'page')
  mkdirSync(page, { recursive: true })
  writeFileSync(join(page, 'index.html'), '<!doctype html><script type="module" src="/script.js"></script>')
  writeFileSync(join(page, 'script.js'), script)
  // The bridge is bundled in memory from its source, so a test runs against the current code and
  // needs no build beforehand. The relative entry point depends on the tests being started in the
  // project's root.
  const bridge = await build({ entryPoints: ['src/preload/index.ts'], bundle: true, format: 'iife', write: false })
  await openWindow({
    profile: join(folder, 'browser'),
    size: { width: 800, height: 600 },
    background: '#000',
    headless: true,
    page: { folder: page },
    bridge: bridge.outputFiles[0]!.text,
    ready: Promise.resolve(),
    onClosed,
    onQuit,
    onGivenUp,
    ...more,
  })
}

/** What the page hands to this channel, which nobody else serves. */
function received(channel: string): Promise<readonly unknown[]> {
  // Only the first call settles the promise; what the page sends later on the channel changes
  // nothing.
  return new Promise((resolve) => handleRequest(channel, (_sender, ...args) => resolve(args)))
}

const SIZES = [100_000, 0, 32_768, 1_000_000]
/**
 * The pattern repeats after 251 bytes, a prime, so pieces in a wrong place or order show. The byte
 * at 32768, for instance, is 138 and not 0, as it would be if the pattern had 256 steps.
 */
const BYTES = `const bytes = (size) => Uint8Array.from({ length: size }, (_, at) => at % 251)\n`

/** Whether the page has made these of as many bytes. A failed comparison of whole arrays would fill the memory. */
function areBytes(value: unknown, size: number): boolean {
  return value instanceof Uint8Array && value.length === size && value.every((byte, at) => byte === at % 251)
}

// The page sends the large request first and the small one after it, yet the small one has to be
// heard first. On the way back, text sent before the answer must arrive before it, and text sent
// after it must come last.
test('bytes of any size arrive whole, small messages pass them, and large news keep their place', async () => {
  const heard: unknown[] = []
  handleRequest(IPC.keepAwakeGet, () => void heard.push('small'))
  handleRequest(IPC.tasksCreate, (_sender, { files }: { files: readonly unknown[] }, ...others) => {
    heard.push(
      files.map((file, at) => areBytes(file, SIZES[at]!)),
      others,
    )
    sendToWindows(IPC.evDeployOutput, 'a'.repeat(200_000))
    // Runs only after the handler has returned, so this short text is sent behind the large answer
    // and must not overtake it.
    setImmediate(() => sendToWindows(IPC.evDeployOutput, 'c'))
    return '\0b'.repeat(150_000)
  })
  const told = received(IPC.keepAwakeSet)
  await show(`${BYTES}
    const told = []
    const tell = (text) => told.push(text[0] + text.length) === 3 && kivo.keepAwake.set(...told)
    kivo.on.deployOutput(tell)
    kivo.tasks.create({ files: ${JSON.stringify(SIZES)}.map(bytes) }, undefined, null).then(tell)
    kivo.keepAwake.get()
  `)
  // Each entry is the first character and the length of a text: the answer repeats two characters
  // 150000 times, which makes 300000. The page reports once, when the third text has come.
  expect(await told).toEqual(['a200000', '\x00300000', 'c1'])
  expect(heard).toEqual(['small', [true, true, true, true], [undefined, null]])
})

// The first load starts a message of 50 million bytes and reloads at once. The mark in
// sessionStorage survives the reload and sends the second load down the other branch, where a
// stray end of a message must not spoil the new ones.
test('a page that reloads in the middle of large messages starts anew', async () => {
  handleRequest(IPC.projectsList, () => 'x'.repeat(200_000))
  const told = received(IPC.projectsUpdate)
  await show(`${BYTES}
    if (sessionStorage.loaded) {
      // What the browser hands to the new page when it held back the end of a message for the one before.
      ${PAGE_RECEIVER}('end of a text"]]', 2, 3)
      const text = await kivo.projects.list()
      kivo.projects.update(text.length, bytes(100_000))
    } else {
      sessionStorage.loaded = true
      kivo.projects.update('never whole', new Uint8Array(50_000_000))
      location.reload()
    }
  `)
  // Had the interrupted message still arrived, it would have settled told first, and length would
  // be the text 'never whole'.
  const [length, file] = await told
  expect(length).toBe(200_000)
  expect(areBytes(file, 100_000)).toBe(true)
})

test('a request that the page has given up is no failure', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  onTestFinished(() => warn.mockRestore())
  const script = `
    const given = new AbortController()
    fetch('/slow', { signal: given.signal }).catch(() => kivo.projects.context('given up'))
    await fetch('/when-asked')
    given.abort()`
  const asked = new Map<string, ServerResponse>()
  const server = createServer(({ url }, response) => {
    if (url === '/') response.setHeader('content-type', 'text/html').end(`<script type="module">${script}</script>`)
    else asked.set(url!, response)
    // The second request is answered only once the slow one has reached the server, in whichever
    // order they come. So the page gives up a request that is truly under way.
    if (asked.has('/slow')) asked.get('/when-asked')?.end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const givenUp = received(IPC.projectsContext)
  await show('', { page: { folder, devServer: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` } })
  await givenUp
  // The held answer ends only now, after the page has told that it gave up, so it belongs to a
  // request that nobody waits for.
  asked.get('/slow')!.end()
  // A failure is told after a second, for a window that closes causes some.
  await delay(1500)
  expect(warn).not.toHaveBeenCalled()
})

// As root the browser is started with a flag that silences it.
const AS_USER = process.getuid?.() === 0 ? 'unshare --user --map-user=1000 --map-group=1000' : ''
/**
 * Tries whether a user namespace can be made, as root inside another one that maps to an ordinary
 * user. It runs while the file loads, because runIf needs the result before any test starts.
 */
const canBeUser = spawnSync('sh', ['-c', `${AS_USER} unshare --user true`]).status === 0

test.runIf(canBeUser)('the browser sees no reason to put a warning above the page', async () => {
  const program = join(folder, 'program')
  // Takes each option from the front and puts it back at the end unless it is one of the two to
  // drop, so the others keep their order. The loop goes over the list as it was at the start,
  // which shift and set do not disturb.
  const script = `for option do
    shift
    case $option in --no-sandbox | --test-type) ;; *) set -- "$@" "$option" ;; esac
  done
  exec ${AS_USER} '${findBrowser()}' "$@"`
  writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  vi.stubEnv('KIVO_BROWSER_EXECUTABLE_PATH', program)
  onTestFinished(() => void vi.unstubAllEnvs())
  const told = received(IPC.reposList)
  // The difference in height is what the browser shows above the page. The second of waiting gives
  // a warning time to appear.
  await show(`setTimeout(() => kivo.repos.list(outerHeight - innerHeight), 1000)`)
  expect(await told).toEqual([0])
})

test('a page that can not start is a failure, and one that keeps crashing costs the window only', async () => {
  const [program, starter, broken, pids] = ['program', 'starter', 'broken', 'pids'].map((name) => join(folder, name))
  const write = (file: string, command: string): void => writeFileSync(file, `#!/bin/sh\n${command}\n`, { mode: 0o700 })
  write(program!, `exec '${findBrowser()}' --no-sandbox '--renderer-cmd-prefix=${starter}' "$@"`)
  // While the file broken exists, no page process can start. Otherwise the script notes its
  // process id and then becomes the page process by exec, which keeps the id, so pids lists the
  // processes to kill.
  write(starter!, `[ -e '${broken}' ] && exit 1\necho $$ >> '${pids}'\nexec "$@"`)
  vi.stubEnv('KIVO_BROWSER_EXECUTABLE_PATH', program)
  onTestFinished(() => void vi.unstubAllEnvs())

  writeFileSync(broken!, '')
  await expect(show('')).rejects.toThrow('The browser could not open a window.')

  rmSync(broken!)
  await show('')
  // The mark has to be back before the kill, or a new page process could start and the window
  // would recover.
  writeFileSync(broken!, '')
  // Some browsers keep another one ready.
  spawnSync('kill', ['-9', ...readFileSync(pids!, 'utf8').trim().split('\n')])
  await vi.waitFor(() => expect(onGivenUp).toHaveBeenCalledOnce(), PATIENCE)
  expect(onClosed).not.toHaveBeenCalled()
})

test('a browser that ends in good order comes back when the user has not closed it', async () => {
  await show('')
  const shown = received(IPC.projectsCreate)
  // The window that comes back loads this new script, so the call can only come from it and not
  // from the first one.
  writeFileSync(join(folder, 'page/script.js'), 'kivo.projects.create()')
  // The lock is a symbolic link to the host's name, a hyphen and the process id: my-host-4711
  // gives 4711. The last part is taken because the name may hold hyphens itself.
  const browser = Number(readlinkSync(join(folder, 'browser/SingletonLock')).split('-').at(-1))
  // As at the end of the desktop's session bus.
  process.kill(browser, 'SIGTERM')
  await shown
  expect(onClosed).not.toHaveBeenCalled()
  expect(onQuit).not.toHaveBeenCalled()
})

test('a window that is asked for while the last one closes opens after it', async () => {
  await show('')
  // Not awaited on purpose: the next window is asked for while this one still closes, and both use
  // the same profile folder.
  const closing = closeWindow()
  const shown = received(IPC.projectsRemove)
  await show(`kivo.projects.remove('again')`)
  expect(await shown).toEqual(['again'])
  await closing
})

test('a file that macOS hands to our browser opens in the user’s own, and one dropped on the window nowhere', async () => {
  const application = join(folder, 'Browser.app')
  const program = join(application, 'Contents/MacOS/Browser')
  mkdirSync(dirname(program), { recursive: true })
  writeFileSync(program, `#!/bin/sh\nexec '${findBrowser()}' "$@"\n`, { mode: 0o700 })
  vi.stubEnv('KIVO_BROWSER_EXECUTABLE_PATH', application)
  vi.stubEnv('TEST_DESKTOP', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const report = join(folder, 'report.html')
  writeFileSync(report, 'All green')
  const onDockClick = vi.fn()
  await show('document.body.style.height = "500px"', { onDockClick, debugPort: '0' })
  const [port] = readFileSync(join(folder, 'browser/DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const [page] = browser.contexts()[0]!.pages()
  const session = await page!.context().newCDPSession(page!)
  // Listens before the file is dropped, so that the end of a target can't be missed. The browser
  // sends such events only after discovery has been turned on.
  const closed = new Promise((resolve) => session.on('Target.targetDestroyed', resolve))
  await session.send('Target.setDiscoverTargets', { discover: true })
  const data = { items: [], files: [report], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 50, y: 50, data })
  }
  await closed
  const opened = join(folder, 'opened')
  expect(existsSync(opened)).toBe(false)

  // Asks the browser itself for a new tab with the file, which plays the part of macOS here. This
  // time the address must turn up in opened, and it must not count as a click in the Dock.
  await fetch(`http://127.0.0.1:${port}/json/new?${pathToFileURL(report).href}`, { method: 'PUT' })
  await vi.waitFor(() => expect(readFileSync(opened, 'utf8')).toContain(`${pathToFileURL(report).href}\n`), PATIENCE)
  expect(onDockClick).not.toHaveBeenCalled()
  await browser.close()
})

test('in the Dock a browser goes on without its window, brings it back when asked, and quits the application with itself', async () => {
  const profile = join(folder, 'browser')
  const application = join(folder, 'Browser.app')
  const program = join(application, 'Contents/MacOS/Browser')
  mkdirSync(dirname(program), { recursive: true })
  // On macOS this is how every browser behaves.
  writeFileSync(program, `#!/bin/sh\nexec '${findBrowser()}' --keep-alive-for-test "$@"\n`, { mode: 0o700 })
  vi.stubEnv('KIVO_BROWSER_EXECUTABLE_PATH', application)
  const opened = join(folder, 'opened')
  for (const name of ['open', 'xdg-open'])
    writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$*" >> '${opened}'\n`, { mode: 0o700 })
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  // Read afresh on each call, since the link names the process that holds the profile now. Equal
  // texts mean the same browser, different ones a new start.
  const browser = (): string => readlinkSync(join(profile, 'SingletonLock'))

  const onDockClick = vi.fn()
  // A page that closes as soon as its window has been shown.
  let showing: Promise<void> | undefined
  // The page's request is answered only when show has finished, and the page closes itself after
  // that. The handler reads showing at each call, so it serves the second window as well.
  handleRequest(IPC.models, () => showing)
  const showForAMoment = (more: Partial<WindowOptions>): Promise<void> =>
    (showing = show('kivo.models().then(() => close())', more))
  await showForAMoment({ onDockClick, debugPort: '0' })
  await vi.waitFor(() => expect(onClosed).toHaveBeenCalledOnce(), PATIENCE)
  const first = browser()
  const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const ask = (url: string) => fetch(`http://127.0.0.1:${port}/json/new?${url}`, { method: 'PUT' })
  // A link in another application, which macOS has given to the wrong instance.
  await ask('https://example.com/link')
  await vi.waitFor(
    () => expect(readFileSync(opened, 'utf8')).toBe(`-n -a ${application} --args https://example.com/link\n`),
    PATIENCE,
  )
  expect(onDockClick).not.toHaveBeenCalled()
  // A click in the Dock.
  await ask('chrome://newtab/')
  await vi.waitFor(() => expect(onDockClick).toHaveBeenCalledOnce(), PATIENCE)
  expect(browser()).toBe(first)

  // Opening a window again gives a new browser process here, while the click in the Dock left the
  // first one running.
  await showForAMoment({ onDockClick })
  expect(browser()).not.toBe(first)
  await vi.waitFor(() => expect(onClosed).toHaveBeenCalledTimes(2), PATIENCE)
  expect(onQuit).not.toHaveBeenCalled()
  // Without a window, the browser's end counts as quitting: onQuit is called once, and onClosed
  // stays at the two calls for the two windows.
  process.kill(Number(browser().split('-').at(-1)), 'SIGTERM')
  await vi.waitFor(() => expect(onQuit).toHaveBeenCalledOnce(), PATIENCE)
  expect(onClosed).toHaveBeenCalledTimes(2)
})
