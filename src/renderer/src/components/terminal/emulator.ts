import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebglAddon } from '@xterm/addon-webgl'
import { Terminal, type ITheme } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { errorToast } from '../../kit/toast.tsx'
import { readKeyboardLayout, writesSign } from './optionKey.ts'

const TERMINAL_BG = '#18181f'

/** An emulator measures its font once, when it is opened. */
const fontLoaded = document.fonts.load('12.5px "JetBrains Mono Variable"').catch(() => undefined)

export function afterFont(action: () => void): void {
  fontLoaded.then(action).catch((error: unknown) => console.error('A terminal could not be shown', error))
}

const ANSI = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const

/** Keys that `isForWindow` claims reach the window, as if the terminal did not have the focus. */
export function createTerminalEmulator(isForWindow: (event: KeyboardEvent) => boolean = () => false): Terminal {
  const terminal = new Terminal({
    fontFamily: '"JetBrains Mono Variable", ui-monospace, monospace',
    fontSize: 12.5,
    lineHeight: 1.25,
    cursorBlink: true,
    cursorStyle: 'bar',
    scrollback: 10_000,
    macOptionIsMeta: true,
    allowProposedApi: true,
    theme: theme(),
  })
  // Shells and programs count two columns for an emoji. With fewer here, they would write beside what they mean.
  terminal.loadAddon(new Unicode11Addon())
  terminal.unicode.activeVersion = '11'
  terminal.attachCustomKeyEventHandler((event) => {
    if (event.altKey) terminal.options.macOptionIsMeta = !writesSign(event)
    if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return !isForWindow(event)
    event.preventDefault()
    if (event.type === 'keydown') copySelection(terminal)
    return false
  })
  return terminal
}

/** Ctrl+C alone stops a program. */
function copySelection(terminal: Terminal): void {
  if (!terminal.hasSelection()) return
  navigator.clipboard.writeText(terminal.getSelection()).catch(errorToast('Could not copy'))
}

/** Lets it fill its element, from then on with `fit`. */
export function addFit(terminal: Terminal): FitAddon {
  const fit = new FitAddon()
  terminal.loadAddon(fit)
  return fit
}

/** Draws with the graphics card where it can. The browser takes the card away from the oldest of many terminals. */
export function openTerminalEmulator(terminal: Terminal, element: HTMLElement): void {
  terminal.open(element)
  terminal.textarea?.addEventListener('focus', readKeyboardLayout)
  const webgl = new WebglAddon()
  const drawPlainly = (): void => {
    webgl.dispose()
    // For a cursor that blinks the plain renderer has the browser draw 60 pictures a second, for as long as it is seen.
    terminal.options.cursorBlink = false
  }
  try {
    webgl.onContextLoss(drawPlainly)
    terminal.loadAddon(webgl)
  } catch {
    drawPlainly()
  }
}

function theme(): ITheme {
  const style = getComputedStyle(document.documentElement)
  const colour = (name: string): string => style.getPropertyValue(`--${name}`).trim()
  const palette = ANSI.flatMap((name) => [
    [name, colour(`ansi-${name}`)],
    [`bright${name[0]?.toUpperCase()}${name.slice(1)}`, colour(`ansi-bright-${name}`)],
  ])
  return {
    ...Object.fromEntries(palette),
    background: TERMINAL_BG,
    cursorAccent: TERMINAL_BG,
    foreground: colour('term-fg'),
    cursor: colour('term-cursor'),
    selectionBackground: colour('term-selection'),
  }
}
