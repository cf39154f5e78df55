import { SHELL_CHANNELS } from '../shared/wire.ts'
import { within } from '../shared/within.ts'
import { startBrowser, type Browser, type BrowserOptions } from './browser.ts'
import { profileFree } from './browserProfile.ts'
import { handleRequest, joinChannels, onSend } from './channels.ts'
import { isQuitting } from './lifecycle.ts'
import { isWebAddress, openExternal, openInOwnBrowser } from './open.ts'
import { Page } from './page.ts'
import type { PageSource } from './pageFiles.ts'

export interface WindowOptions extends BrowserOptions {
  readonly page: PageSource
  /** The script that runs before the page and gives it its way to the core. */
  readonly bridge: string
  /** Until then the window is empty, for nobody could answer its page. */
  readonly ready: Promise<void>
  /** The window has closed, by the user's hand or ours. Not called when it comes back after a crash. */
  readonly onClosed: () => void
  /** The user has quit the browser, or closed its window where the two are the same. */
  readonly onQuit: () => void
  /** On macOS the browser stays in the Dock when its window closes, and a click there asks for the window again. */
  readonly onDockClick?: () => void
  /** The window has crashed too often. It stays closed until somebody opens it again. */
  readonly onGivenUp: () => void
}

interface OpenWindow {
  readonly browser: Browser
  readonly page: Page
  /** Resolves when the window shows the page. */
  readonly ready: Promise<void>
  /** The window is closed, and its browser goes on in the Dock. */
  readonly isInDock: () => boolean
}

/** A window that crashes again and again is not brought back for ever. */
const CRASH_LIMIT = 3
const CRASH_WINDOW_MS = 60_000

/** Nobody waits longer for a page that has stopped to answer. */
const HANG_LIMIT_MS = 1000

let current: OpenWindow | undefined
let lastWindowId = 0
let crashes: readonly number[] = []

handleRequest(SHELL_CHANNELS.arrived, () => undefined)
onSend(SHELL_CHANNELS.openLink, (_sender, url: string) => {
  openExternal(url).catch((error: unknown) => console.warn('Could not open a link', error))
})

/** Opens the main window, or brings it forward when it is open. */
export async function openWindow(options: WindowOptions): Promise<void> {
  // A browser without a window would open one with tabs.
  if (current?.isInDock()) await current.browser.close()
  // The user can close the window and ask for it again at once.
  if (current?.browser.isClosing()) await current.browser.end
  if (!current) await profileFree(options.profile)
  if (current) {
    await current.ready
    await current.page.raise()
    return
  }
  current = open(options)
  await current.ready
}

export async function closeWindow(): Promise<void> {
  await current?.browser.close()
}

/**
 * Resolves when the window has drawn all that it was told so far; without a window at once. Whoever has much to tell
 * waits for it, or everything else would queue behind.
 */
export async function windowCaughtUp(): Promise<void> {
  if (current) await within(HANG_LIMIT_MS, current.page.caughtUp())
}

function open(options: WindowOptions): OpenWindow {
  let alive = true
  let shown = false
  let closedByUser = false
  let pageLost = false
  let inDock = false
  const browser = startBrowser(options, (event) => {
    page.handle(event).catch(async (error: unknown) => {
      // What comes from a window that closes can't be answered.
      await within(HANG_LIMIT_MS, end)
      if (alive) console.warn(`The window failed at ${event.method}`, error)
    })
  })
  const page = new Page(browser.pipe, options.page, options.bridge, ++lastWindowId, {
    closed() {
      // A browser that we close tells of its page's end as well.
      if (!browser.isClosing()) closedByUser = true
      if (!options.onDockClick || !shown || browser.isClosing()) return browser.close()
      inDock = true
      leaveChannels()
      options.onClosed()
      return Promise.resolve()
    },
    asked(url) {
      if (!options.onDockClick || browser.isClosing()) return
      // A file that was dropped on the window comes without its address.
      if (isWebAddress(url) || url.startsWith('file:')) openInOwnBrowser(url)
      else if (inDock) options.onDockClick()
      else if (/^\w+:\/\/newtab\b/.test(url)) openInOwnBrowser()
    },
    crashed() {
      // Only a page that was there can be loaded again.
      if (shown && !crashedTooOften()) return page.reload()
      pageLost = true
      return browser.close()
    },
  })
  const leaveChannels = joinChannels({ deliver: (message) => page.deliver(message) })
  const end = browser.end.then((how) => {
    // It ends in good order, too, when its desktop tells it to or goes. On macOS that looks as if the user had quit it.
    const crashed = how.crashed || !(closedByUser || browser.isClosing() || options.onDockClick)
    alive = false
    current = undefined
    leaveChannels()
    if (!shown && !closedByUser) return
    if (pageLost) options.onGivenUp()
    else if (inDock && (crashed || browser.isClosing())) return
    else if (crashed) reopen(options)
    else {
      if (!inDock) options.onClosed()
      options.onQuit()
    }
  })
  const ready = show(browser, page, options.ready, end).then(
    () => {
      shown = true
    },
    (error: unknown) => {
      // Whoever closes a window that is still empty has no use for a message.
      if (!closedByUser) throw error
    },
  )
  return { browser, page, ready, isInDock: () => inDock }
}

async function show(browser: Browser, page: Page, ready: Promise<void>, end: Promise<void>): Promise<void> {
  const failure = await Promise.race([
    page.start(ready).catch((error: Error) => error.message),
    end.then(() => 'The browser has ended.'),
  ])
  if (failure === undefined) return
  await browser.close()
  const { output } = await browser.end
  throw new Error(`The browser could not open a window. ${output || failure}`)
}

/** What the window shows lives in the core, so a crash costs nothing but a moment. An attempt that fails is one more crash. */
function reopen(options: WindowOptions): void {
  // The end of a desktop session reaches the browser and us at once.
  if (isQuitting()) {
    options.onClosed()
    return
  }
  if (crashedTooOften()) {
    options.onGivenUp()
    return
  }
  console.warn('The browser that draws the window has ended and is started again')
  openWindow(options).catch((error: unknown) => {
    console.error('The window could not be opened again', error)
    reopen(options)
  })
}

/** Counts one more crash. After the last that is borne the count begins anew. */
function crashedTooOften(): boolean {
  crashes = [...crashes, Date.now()].filter((at) => at > Date.now() - CRASH_WINDOW_MS)
  if (crashes.length <= CRASH_LIMIT) return false
  crashes = []
  return true
}
