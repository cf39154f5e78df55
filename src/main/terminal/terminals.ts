import { spawn, type IPty } from '@lydell/node-pty'
import { targetAt } from '../base/paths.ts'
import { userShell } from '../commands/shell.ts'
import { terminalEnv } from '../base/env.ts'
import { emit } from '../events.ts'
import { findProgram } from '../base/findProgram.ts'
import { signalGroup } from '../base/processes.ts'
import { forgetProcess, noteProcess } from '../base/processNotes.ts'
import { withholdFile } from '../base/withheldFiles.ts'
import { withOwnCargo } from '../toolchain/cargo.ts'
import { withOwnDuneRoot } from '../toolchain/duneRoot.ts'
import { withOwnGoWorkspace } from '../toolchain/goWorkspace.ts'
import { pacedOutput } from './pacedOutput.ts'
import { Scrollback } from './scrollback.ts'
import { typedInput } from './typedInput.ts'

const SCROLLBACK_LIMIT = 262_144

/** From the hang-up that an interactive shell may ignore to the signal that it can't. */
const KILL_GRACE_MS = 1000

interface TerminalLaunch {
  readonly command: string
  readonly args?: readonly string[]
  readonly cols?: number
  readonly rows?: number
  readonly env?: Readonly<Record<string, string>>
  readonly onExit?: (code: number) => void
}

interface Terminal {
  readonly pty: IPty
  readonly write: (text: string) => void
  readonly scrollback: Scrollback
}

const terminals = new Map<string, Terminal>()

/** Terminals that were told to end and have not ended yet. */
const ending = new Set<Promise<void>>()

/**
 * Gives what the running terminal of this name has printed, or starts one: the user's login shell unless told otherwise.
 * Terminals live in the core, so that a window can close, reload and find them again.
 */
export function ensureTerminal(id: string, cwd: string, launch?: TerminalLaunch): string {
  const running = terminals.get(id)
  if (running) return running.scrollback.text()
  const command = launch?.command ?? userShell()
  // The pseudo-terminal would start all the same, and end with hardly a word.
  if (!targetAt(cwd)?.isDirectory()) throw new Error(`The folder ${cwd} does not exist.`)
  if (findProgram(command) === null) throw new Error(`The program ${command} was not found.`)

  const pty = spawn(command, [...(launch ? (launch.args ?? []) : ['-l'])], {
    name: 'xterm-256color',
    cols: launch?.cols ?? 100,
    rows: launch?.rows ?? 24,
    cwd,
    env: { ...withOwnCargo(cwd, withOwnGoWorkspace(cwd, withOwnDuneRoot(cwd, terminalEnv()))), ...launch?.env },
  })
  noteProcess(pty.pid)
  // Whoever has this end can type into the terminal and read it, and keeps the shell alive when we are killed.
  const release = withholdFile((pty as IPty & { readonly fd: number }).fd)
  const terminal: Terminal = { pty, write: typedInput(pty), scrollback: new Scrollback(SCROLLBACK_LIMIT) }
  terminals.set(id, terminal)

  // A terminal that was replaced under the same name must not reach into its successor.
  const handOnRest = pacedOutput(pty, (text) => {
    if (terminals.get(id) !== terminal) return
    terminal.scrollback.append(text)
    emit.terminalData(id, text)
  })
  pty.onExit(({ exitCode }) => {
    release()
    forgetProcess(pty.pid)
    handOnRest()
    try {
      launch?.onExit?.(exitCode)
    } catch (error) {
      console.error('Terminal exit listener failed', error)
    }
    const current = terminals.get(id)
    if (current !== undefined && current !== terminal) return
    terminals.delete(id)
    emit.terminalExit(id, exitCode)
  })
  return ''
}

export function hasTerminal(id: string): boolean {
  return terminals.has(id)
}

export function writeTerminal(id: string, data: string): void {
  terminals.get(id)?.write(data)
}

export function resizeTerminal(id: string, cols: number, rows: number): void {
  if (!(cols > 0 && rows > 0)) return
  try {
    terminals.get(id)?.pty.resize(cols, rows)
  } catch {
    // The process has ended and its exit is on the way.
  }
}

/** Forgets the terminal at once; its exit is still announced when the process has ended. */
export function killTerminal(id: string): void {
  const terminal = terminals.get(id)
  if (!terminal) return
  terminals.delete(id)
  const end = endPty(terminal.pty).then(() => void ending.delete(end))
  ending.add(end)
}

export function killAllTerminals(): void {
  for (const id of terminals.keys()) killTerminal(id)
}

/** Resolves when every killed terminal has ended. */
export async function terminalsEnded(): Promise<void> {
  await Promise.all(ending)
}

/** The shell leads a session, so its process number is also that of its group. */
function endPty(pty: IPty): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => signalGroup(pty.pid, 'SIGKILL'), KILL_GRACE_MS)
    pty.onExit(() => {
      clearTimeout(timer)
      resolve()
    })
    signalGroup(pty.pid, 'SIGHUP')
  })
}
