import { spawn, type ChildProcess } from 'node:child_process'
import { accessSync, constants, existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { browserProgram } from '../shared/browserTools.ts'
import { quietenBrowser } from './browserProfile.ts'
import browsers from './browsers.json'
import { BrowserPipe, type BrowserEvent } from './pipe.ts'

export interface BrowserOptions {
  /** The browser's own folder. It remembers where the window stood and how large it was. */
  readonly profile: string
  readonly size: { readonly width: number; readonly height: number }
  readonly background: string
  readonly headless: boolean
  /** Also listen for debuggers on this port; "0" lets the browser choose one. */
  readonly debugPort?: string
}

export interface Browser {
  readonly pipe: BrowserPipe
  /** How the browser ended, with the last lines it wrote. */
  readonly end: Promise<{ readonly crashed: boolean; readonly output: string }>
  /** Closes the window and waits; a browser that hangs is killed. Never rejects. */
  readonly close: () => Promise<void>
  readonly isClosing: () => boolean
}

const CLOSE_LIMIT_MS = 3000
const OUTPUT_KEPT = 500

export function startBrowser(options: BrowserOptions, onEvent: (event: BrowserEvent) => void): Browser {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  if (process.platform === 'linux' && !options.headless && !DISPLAY && !WAYLAND_DISPLAY) {
    throw new Error('kIVO needs a desktop to open its window on, and there is none here.')
  }
  // A group of its own: Ctrl+C in the terminal must reach only the core, which then closes the window in order.
  const args = browserArguments(options)
  // Without a folder there it would open the profile of the user's own browser.
  mkdirSync(options.profile, { recursive: true })
  quietenBrowser(options.profile)
  const child = spawn(findBrowser(), args, {
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  const [, , errors, output, input] = child.stdio as [null, null, Readable, Writable, Readable]
  let closing = false
  const end = ended(child, errors, () => closing)
  const pipe = new BrowserPipe(output, input, onEvent)
  return {
    pipe,
    end,
    async close() {
      closing = true
      pipe.send('Browser.close').catch(() => undefined)
      const timer = setTimeout(() => killGroup(child), CLOSE_LIMIT_MS)
      await end
      clearTimeout(timer)
    },
    isClosing: () => closing,
  }
}

/** The installed browser that draws the window. */
export function findBrowser(): string {
  const chosen = process.env['KIVO_BROWSER_EXECUTABLE_PATH']
  if (chosen) return browserProgram(chosen)
  const folders = (process.env['PATH'] ?? '').split(delimiter)
  const onPath = browsers.commands.flatMap((name) => folders.map((folder) => join(folder, name)))
  const applications = browsers.macApplications.flatMap((name) =>
    ['/Applications', join(homedir(), 'Applications')].map((folder) =>
      join(folder, `${name}.app`, 'Contents', 'MacOS', name),
    ),
  )
  const found = [...(process.platform === 'darwin' ? applications : []), ...onPath].find(isExecutable)
  if (found) return found
  throw new Error(
    'kIVO draws its window with an installed browser of the Chromium family, and none was found. Install one, or name it in KIVO_BROWSER_EXECUTABLE_PATH.',
  )
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

function browserArguments({ profile, size, background, headless, debugPort }: BrowserOptions): readonly string[] {
  const firstStart = !existsSync(profile)
  return [
    `--app=data:text/html,<title>kIVO</title><body bgcolor=${encodeURIComponent(background)}>`,
    '--remote-debugging-pipe',
    ...(debugPort === undefined ? [] : [`--remote-debugging-port=${debugPort}`]),
    `--user-data-dir=${profile}`,
    '--class=kIVO',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    // Else our page waits for a process of its own, and no other is ever let in. The flag for it puts a warning into the window.
    '--disable-features=SitePerProcess',
    // Two fingers on a trackpad would enlarge the window's content beyond its frame.
    '--disable-pinch',
    // The profile holds no secrets: no need to ask the user for the keychain, whose password a Mac wants for new browsers.
    '--use-mock-keychain',
    '--password-store=basic',
    // Else a minimised window draws terminals for some milliseconds in a second, and what they print piles up.
    '--disable-background-timer-throttling',
    ...(firstStart || headless ? [`--window-size=${size.width},${size.height}`] : []),
    ...(headless ? ['--headless=new'] : []),
    // The engine can't build its sandbox as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
}

function ended(child: ChildProcess, errors: Readable, wasAsked: () => boolean): Browser['end'] {
  let output = ''
  errors.setEncoding('utf8').on('data', (text: string) => {
    output = (output + text).slice(-OUTPUT_KEPT)
  })
  return new Promise((resolve) => {
    child.once('error', (error) => resolve({ crashed: true, output: error.message }))
    child.once('exit', (code) => resolve({ crashed: code !== 0 && !wasAsked(), output: output.trim() }))
  })
}

function killGroup({ pid }: ChildProcess): void {
  if (pid === undefined) return
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // It has ended meanwhile.
  }
}
