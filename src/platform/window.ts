import { SHELL_CHANNELS } from '../shared/wire.ts'
import { startBrowser, type Browser, type BrowserOptions } from './browser.ts'
import { joinChannels, onSend } from './channels.ts'
import { openExternal } from './open.ts'
import { Page } from './page.ts'
import type { PageSource } from './pageFiles.ts'

export interface WindowOptions extends BrowserOptions {
  readonly page: PageSource
  /** The script that runs before the page and gives it its way to the core. */
  readonly bridge: string
  /** The window has closed, by the user's hand or ours. Not called when it comes back after a crash. */
  readonly onClosed: () => void
}

interface OpenWindow {
  readonly browser: Browser
  readonly page: Page
}

/** A browser that crashes again and again is not started for ever. */
const CRASH_LIMIT = 3
const CRASH_WINDOW_MS = 60_000

let current: Promise<OpenWindow> | undefined
let lastWindowId = 0
let crashes: readonly number[] = []

onSend(SHELL_CHANNELS.openLink, (_sender, url: string) => openExternal(url))

/** Opens the main window, or brings it forward when it is open. */
export async function openWindow(options: WindowOptions): Promise<void> {
  if (current) {
    const { page } = await current
    await page.raise()
    return
  }
  current = open(options)
  await current
}

export async function closeWindow(): Promise<void> {
  const window = await current?.catch(() => undefined)
  await window?.browser.close()
}

async function open(options: WindowOptions): Promise<OpenWindow> {
  const browser = startBrowser(options, (event) => {
    page.handle(event).catch((error: unknown) => {
      if (open) console.warn(`The window failed at ${event.method}`, error)
    })
  })
  const page = new Page(browser.pipe, options.page, options.bridge, ++lastWindowId, () => browser.close())
  const leaveChannels = joinChannels({ deliver: (message) => page.deliver(message) })

  let open = true
  let started = false
  const end = browser.end.then(({ crashed, output }) => {
    open = false
    current = undefined
    leaveChannels()
    if (started) afterEnd(options, crashed)
    return output
  })
  const failure = end.then((output) => Promise.reject(new Error(`The browser ended at once. ${output}`.trim())))
  await Promise.race([page.start(), failure])
  started = true
  return { browser, page }
}

function afterEnd(options: WindowOptions, crashed: boolean): void {
  crashes = [...crashes, Date.now()].filter((at) => at > Date.now() - CRASH_WINDOW_MS)
  if (!crashed || crashes.length > CRASH_LIMIT) {
    options.onClosed()
    return
  }
  console.warn('The window has crashed and is opened again')
  openWindow(options).catch((error: unknown) => {
    console.error('The window could not be opened again', error)
    options.onClosed()
  })
}
