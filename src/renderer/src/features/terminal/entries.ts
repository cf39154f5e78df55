import type { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'
import { errorText } from '../../../../shared/texts.ts'
import { hasOpenOverlay } from '../../kit/overlays.ts'
import type { TerminalTab } from '../../store/state.ts'
import { addFit, afterFont, createTerminalEmulator, openTerminalEmulator } from '../../components/terminal/emulator.ts'

/** A terminal as the window keeps it, shown or not, for as long as it is open. */
interface TerminalEntry {
  readonly id: string
  readonly term: Terminal
  readonly fit: FitAddon
  readonly element: HTMLElement
  readonly cwd: string
  /**
   * `attaching`: the text so far is on its way and holds all that arrives meanwhile.
   * `replaying`: it is being drawn, and what it seems to answer goes nowhere.
   * `ended`: the next key starts a new shell.
   */
  state: 'attaching' | 'replaying' | 'live' | 'ended'
  /** What the user has typed before the shell was there. */
  early: string
}

const entries = new Map<string, TerminalEntry>()

kivo.on.terminalData(({ id, data }) => {
  const entry = entries.get(id)
  if (entry && entry.state !== 'attaching') entry.term.write(data)
})

kivo.on.terminalExit(({ id, code }) => {
  const entry = entries.get(id)
  // Until the answer is there, news can only be of the shell before.
  if (!entry || entry.state === 'attaching') return
  entry.state = 'ended'
  note(entry, `process exited with code ${code} — press any key to restart`)
})

/** The terminal of a tab. The first call starts its shell, or joins the one that runs. */
export function getEntry({ id, cwd }: Pick<TerminalTab, 'id' | 'cwd'>): TerminalEntry {
  const known = entries.get(id)
  if (known) return known
  let isUsed = false
  // Nothing is there to complete yet, and the focus may have come by itself: the key leads on through the window.
  const term = createTerminalEmulator(({ key }) => key === 'Tab' && !isUsed)
  const element = document.createElement('div')
  element.className = 'size-full'
  const entry: TerminalEntry = { id, term, fit: addFit(term), element, cwd, state: 'attaching', early: '' }
  entries.set(id, entry)
  term.onData((data) => {
    if (entry.state === 'live') kivo.terminal.write(entry.id, data)
    else if (entry.state === 'attaching') entry.early += data
  })
  const takeKeys = (): void => {
    isUsed = true
    element.removeAttribute('data-untouched')
  }
  element.addEventListener('pointerdown', takeKeys)
  element.addEventListener('paste', takeKeys, true)
  // Data can also come from the emulator itself: a program that has ended may have asked to hear of the focus.
  term.onKey(({ key }) => {
    takeKeys()
    if (entry.state === 'replaying') entry.early += key
    // Only once the key itself has gone nowhere.
    if (entry.state === 'ended') queueMicrotask(() => restart(entry))
  })
  term.onResize(({ cols, rows }) => kivo.terminal.resize(entry.id, cols, rows))
  afterFont(() => attach(entry))
  return entry
}

/**
 * Shows the terminal in the host, in place of any other, and gives it the focus. The user may not have meant to write
 * there: until they do, an untouched prompt leaves the window its shortcuts.
 */
export function mount(entry: TerminalEntry, host: HTMLElement): void {
  if (entry.element.parentElement !== host) host.replaceChildren(entry.element)
  afterFont(() => {
    if (!host.contains(entry.element)) return
    if (!entry.term.element) {
      openTerminalEmulator(entry.term, entry.element)
      // Before the old text arrives: a full-screen program has drawn for this size.
      fitToHost(entry)
    }
    requestAnimationFrame(() => {
      fitToHost(entry)
      if (hasOpenOverlay() || isSizedByKeys()) return
      entry.element.toggleAttribute('data-untouched', entry.term.buffer.active.type === 'normal')
      entry.term.focus()
    })
  })
}

/** Whoever makes the panel taller with the arrow keys may not be done. */
function isSizedByKeys(): boolean {
  return document.activeElement?.matches('[role=separator]:focus-visible') ?? false
}

export function fitToHost(entry: TerminalEntry): void {
  // An element out of sight has no size to fit to.
  if (entry.element.offsetHeight > 0) entry.fit.fit()
}

export function disposeEntry(id: string): void {
  entries.get(id)?.term.dispose()
  entries.delete(id)
}

function restart(entry: TerminalEntry): void {
  if (entry.state !== 'ended') return
  entry.state = 'attaching'
  entry.early = ''
  entry.term.reset()
  attach(entry)
}

function attach(entry: TerminalEntry): void {
  const { id, cwd, term } = entry
  kivo.terminal.ensure(id, cwd).then(
    (text) => {
      // Programs in the old text asked the terminal things; answered again, that would be typed into the shell.
      // What comes from now on waits behind the old text, and its questions are answered.
      entry.state = 'replaying'
      term.write(text, () => {
        if (entry.state !== 'replaying') return
        entry.state = 'live'
        if (entry.early) kivo.terminal.write(id, entry.early)
        entry.early = ''
      })
      kivo.terminal.resize(id, term.cols, term.rows)
    },
    (error: unknown) => {
      entry.state = 'ended'
      note(entry, `${errorText(error)} — press any key to try again`)
    },
  )
}

function note(entry: TerminalEntry, text: string): void {
  entry.term.write(`\r\n\x1b[2m[${text}]\x1b[0m\r\n`)
}
