import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Writable } from 'node:stream'
import { targetAt } from './paths.ts'
import { within } from '../../shared/within.ts'
import type { Env } from './env.ts'
import { watchGroup } from './macProcesses.ts'
import { endMarkedProcesses, MARK_VARIABLE } from './markedProcesses.ts'
import { forgetProcess, noteProcess } from './processNotes.ts'
import { furtherFiles } from './withheldFiles.ts'

export interface ProcessOptions {
  readonly cwd?: string
  readonly env?: Env
  /** Written whole and closed. Absent: the process gets no input at all. */
  readonly stdin?: string | Uint8Array
  /** For a program that is talked with: its input stays open, see `RunningProcess.input`. */
  readonly openInput?: boolean
  readonly onStdout?: (chunk: Buffer) => void
  /** An open file that the process writes its output into by itself. */
  readonly stdoutFile?: number
  readonly onStderr?: (chunk: Buffer) => void
  /** How long output may trail after the process itself has ended. `Infinity`: until the process is stopped. */
  readonly trailingOutputMs?: number
  /** From SIGTERM to SIGKILL when the process is stopped. */
  readonly graceMs?: number
  /**
   * Also end what the process left running in its group, with its full grace period when the process was stopped.
   * Without it, only a survivor that holds the output is ended.
   */
  readonly endGroup?: boolean
  /** Also end whatever the process has started and left running, in its group or anywhere else. */
  readonly endDescendants?: boolean
  /** Called with the commands that would have gone on, before they are ended. A process that was stopped has left nothing. */
  readonly onLeft?: (commands: readonly string[]) => void
  /** Lets `endMarkedProcesses` end what several processes have left running. */
  readonly mark?: string | undefined
}

export interface ProcessEnd {
  /** Null when a signal ended the process or it never started. */
  readonly code: number | null
  readonly signal: NodeJS.Signals | null
  /** Why the process could not be started. */
  readonly failure?: Error
  /** `stop` reached the process while it lived. */
  readonly stopped: boolean
}

export interface RunningProcess {
  readonly pid: number | undefined
  /** Only with `openInput`. Its errors end nothing: a process that can't be written to will end, or has. */
  readonly input?: Writable
  /** Settles soon after the process itself has ended, even when a descendant still holds its output. Never rejects. */
  readonly end: Promise<ProcessEnd>
  /** SIGTERM to the whole group, SIGKILL after the grace period. Does nothing once the process has ended. */
  readonly stop: () => void
  readonly signal: (signal: NodeJS.Signals) => void
  /** Leaves the output unread for now, so that the process has to wait. What it printed before its end is always read. */
  readonly holdOutput: (held: boolean) => void
  /** Nobody reads this output any more: a process that goes on printing is told so by the system, and usually ends. */
  readonly closeOutput: (name: 'stdout' | 'stderr') => void
}

const UNREAD_LIMIT_MS = 1000

const live = new Set<RunningProcess>()

let ownGroups = true

/**
 * For a program that an agent has started: what it starts stays in the agent's group and ends with the agent. Nobody else
 * has to know of it.
 */
export function stayInGroup(): void {
  ownGroups = false
}

/**
 * Starts a program without a shell, as the leader of a process group of its own (but see `stayInGroup`).
 * Throws at once for what the system refuses outright, such as arguments that are too long.
 */
export function startProcess(command: string, args: readonly string[], options: ProcessOptions = {}): RunningProcess {
  const { cwd, env, stdin, openInput, stdoutFile = 'pipe', trailingOutputMs = 2000, graceMs = 3000 } = options
  // A missing working folder is reported as ENOENT of the command, as if the program were missing.
  if (cwd !== undefined && !targetAt(cwd)?.isDirectory()) {
    return neverStarted(new Error(`The working folder ${cwd} does not exist.`))
  }
  const mark = options.endDescendants ? randomUUID() : options.mark
  let child: ChildProcess
  try {
    child = spawn(command, args, {
      ...(cwd === undefined ? {} : { cwd }),
      env: { ...(env ?? process.env), ...(mark === undefined ? {} : { [MARK_VARIABLE]: mark }) },
      detached: ownGroups,
      stdio: [stdin === undefined && !openInput ? 'ignore' : 'pipe', stdoutFile, 'pipe', ...furtherFiles()],
    })
  } catch (error) {
    // The program is missing, and a file stands in PATH.
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return neverStarted(error as Error)
    throw error
  }
  const { pid } = child
  if (pid !== undefined && ownGroups) {
    noteProcess(pid, mark)
    if (mark !== undefined) watchGroup(mark, pid)
  }

  let over = false
  let stopped = false
  let settled = false
  let stopping = false
  let killTimer: NodeJS.Timeout | undefined
  let endGrace = (): void => undefined
  /** When the process is stopped: resolves once what is left of its group has been killed. */
  const grace = new Promise<void>((resolve) => (endGrace = resolve))

  const signal = (name: NodeJS.Signals): void => {
    if (pid === undefined || settled) return
    if (ownGroups) signalGroup(pid, name)
    else child.kill(name)
  }
  const stop = (): void => {
    if (stopping || settled || pid === undefined) return
    stopping = true
    // A process that has ended by itself was not stopped, but what still holds its output is ended.
    stopped = !over
    signal('SIGTERM')
    killTimer = setTimeout(() => {
      signal('SIGKILL')
      endGrace()
    }, graceMs)
  }
  const holdOutput = (held: boolean): void => {
    for (const stream of [child.stdout, child.stderr]) {
      if (held && !over) stream?.pause()
      else stream?.resume()
    }
  }

  const outcome = new Promise<Omit<ProcessEnd, 'stopped'>>((resolve) => {
    child.on('error', (failure) => {
      if (pid === undefined) resolve({ code: null, signal: null, failure })
    })
    child.once('exit', (code, signalName) => {
      over = true
      holdOutput(false)
      const leaveOutput = (): void => {
        signal('SIGKILL')
        afterUnread(child, () => resolve({ code, signal: signalName }))
      }
      const isLimited = Number.isFinite(trailingOutputMs)
      const trailing = isLimited ? setTimeout(leaveOutput, trailingOutputMs) : undefined
      if (!isLimited) grace.then(leaveOutput).catch(() => undefined)
      child.once('close', () => {
        clearTimeout(trailing)
        resolve({ code, signal: signalName })
      })
    })
  })
  const end = outcome.then(async (result): Promise<ProcessEnd> => {
    if (options.endGroup && stopping) await grace
    if (options.endGroup || stopping) signal('SIGKILL')
    settled = true
    clearTimeout(killTimer)
    if (options.endDescendants && mark !== undefined && pid !== undefined) {
      await endMarkedProcesses(mark, undefined, stopping ? undefined : options.onLeft)
    }
    child.stdout?.destroy()
    child.stderr?.destroy()
    if (pid !== undefined && ownGroups) forgetProcess(pid)
    live.delete(running)
    return { ...result, stopped }
  })

  const input = openInput && child.stdin ? { input: child.stdin } : {}
  const closeOutput = (name: 'stdout' | 'stderr'): void => void child[name]?.destroy()
  const running: RunningProcess = { pid, ...input, end, stop, signal, holdOutput, closeOutput }
  if (pid !== undefined) live.add(running)
  if (options.onStdout) child.stdout?.on('data', guarded(options.onStdout))
  else child.stdout?.resume()
  if (options.onStderr) child.stderr?.on('data', guarded(options.onStderr))
  else child.stderr?.resume()
  // A program that ends without reading its input is no failure.
  child.stdin?.on('error', () => undefined)
  if (!openInput) child.stdin?.end(stdin)
  return running
}

/**
 * Stops every process that is running and waits for them, at most `limitMs`; what is left of them then is killed.
 * What starts meanwhile is left alone: it may be writing down how the others have ended.
 */
export async function stopAllProcesses(limitMs: number): Promise<void> {
  const running = [...live]
  for (const entry of running) entry.stop()
  await within(limitMs, Promise.all(running.map((entry) => entry.end)))
  for (const entry of running) entry.signal('SIGKILL')
}

interface ProbeOptions {
  readonly cwd?: string
  readonly env?: Env
  readonly stdin?: string
  readonly timeoutMs: number
}

export interface ProbeResult {
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
  readonly timedOut: boolean
  readonly failure?: Error
}

/** Runs a short question to a tool. A tool that hangs is killed at the time limit. Never rejects. */
export async function probe(command: string, args: readonly string[], options: ProbeOptions): Promise<ProbeResult> {
  const stdout: Buffer[] = []
  const stderr: Buffer[] = []
  const { timeoutMs, ...rest } = options
  const running = startProcess(command, args, {
    ...rest,
    onStdout: (chunk) => void stdout.push(chunk),
    onStderr: (chunk) => void stderr.push(chunk),
    trailingOutputMs: 200,
    endGroup: true,
  })
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    running.signal('SIGKILL')
  }, timeoutMs)
  const { code, failure } = await running.end
  clearTimeout(timer)
  return {
    code,
    stdout: Buffer.concat(stdout).toString('utf8'),
    stderr: Buffer.concat(stderr).toString('utf8'),
    timedOut,
    ...(failure ? { failure } : {}),
  }
}

/** A busy core may find the time up before it has read what came in time: goes on reading while there is something. */
function afterUnread({ stdout, stderr }: ChildProcess, done: () => void): void {
  const readUntil = Date.now() + UNREAD_LIMIT_MS
  let unread = true
  const note = (): void => void (unread = true)
  stdout?.on('data', note)
  stderr?.on('data', note)
  const look = (): void => {
    if (!unread || Date.now() > readUntil) return done()
    unread = false
    // Output is read between two of these.
    setImmediate(look)
  }
  setImmediate(look)
}

function neverStarted(failure: Error): RunningProcess {
  const end = Promise.resolve({ code: null, signal: null, failure, stopped: false })
  const nothing = (): void => undefined
  return { pid: undefined, end, stop: nothing, signal: nothing, holdOutput: nothing, closeOutput: nothing }
}

export function signalGroup(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(-pid, signal)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return
    try {
      process.kill(pid, signal)
    } catch {
      // It has ended meanwhile.
    }
  }
}

/** An exception in a stream's callback would end the whole application. */
function guarded(listener: (chunk: Buffer) => void): (chunk: Buffer) => void {
  return (chunk) => {
    try {
      listener(chunk)
    } catch (error) {
      console.error('Output listener failed', error)
    }
  }
}
