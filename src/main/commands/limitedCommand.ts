import { StringDecoder } from 'node:string_decoder'
import type { Env } from '../base/env.ts'
import { OutputTail } from '../base/outputTail.ts'
import { type ProcessEnd, type ProcessOptions, startProcess } from '../base/processes.ts'

export interface LimitedCommand extends Pick<ProcessOptions, 'trailingOutputMs' | 'graceMs' | 'endGroup' | 'mark'> {
  readonly cwd: string
  readonly executable: string
  readonly args: readonly string[]
  readonly env: Env
  /** 0 for none. */
  readonly timeoutMs: number
  /** How many bytes of the output are kept: the last ones. */
  readonly outputLimit: number
  readonly onOutput?: ((text: string) => void) | undefined
  /** Gets the output as the command has written it. */
  readonly onBytes?: (chunk: Buffer) => void
  /** Ends the command. */
  readonly signal?: AbortSignal | undefined
  /** It is killed when its time is up, instead of being asked to end. */
  readonly killed?: true
}

export interface CommandEnd extends Omit<ProcessEnd, 'stopped'> {
  /** Absent when it has ended by itself. */
  readonly endedBy?: 'time' | 'caller' | undefined
  readonly durationMs: number
  /** The end of what it has printed. */
  readonly output: string
  readonly truncated: boolean
}

interface StartedCommand {
  /** Never rejects. */
  readonly end: Promise<CommandEnd>
  readonly cancel: () => void
}

const NOT_FOUND = 127
/** On macOS a timer goes on while the computer sleeps, and the command doesn't. Of many short ones only one is lost to that. */
const LIMIT_STEPS = 20

/** Runs a command in a group of its own, within a time and an amount of output. */
export function startLimitedCommand(command: LimitedCommand): StartedCommand {
  const { executable, args, timeoutMs, signal: aborted } = command
  const startedAt = Date.now()
  const tail = new OutputTail(command.outputLimit)
  const [stdout, stderr] = [new StringDecoder('utf8'), new StringDecoder('utf8')]
  const pass = (text: string): void => {
    if (text === '') return
    tail.append(text)
    command.onOutput?.(text)
  }
  const listener = (decoder: StringDecoder) => (chunk: Buffer) => {
    command.onBytes?.(chunk)
    pass(decoder.write(chunk))
  }
  let endedBy: CommandEnd['endedBy']
  const finish = (end: Omit<ProcessEnd, 'stopped'>): CommandEnd => {
    pass(stdout.end())
    pass(stderr.end())
    return { ...end, endedBy, durationMs: Date.now() - startedAt, output: tail.text(), truncated: tail.truncated }
  }

  try {
    const running = startProcess(executable, args, {
      ...command,
      onStdout: listener(stdout),
      onStderr: listener(stderr),
    })
    const end = (by: 'time' | 'caller'): void => {
      endedBy ??= by
      if (command.killed) running.signal('SIGKILL')
      running.stop()
    }
    const cancel = (): void => end('caller')
    let timer: NodeJS.Timeout | undefined
    const wait = (steps: number): void => {
      timer = setTimeout(() => (steps === 1 ? end('time') : wait(steps - 1)), timeoutMs / LIMIT_STEPS)
    }
    if (timeoutMs > 0) wait(LIMIT_STEPS)
    aborted?.addEventListener('abort', cancel)
    if (aborted?.aborted) cancel()
    const ended = running.end.then((processEnd) => {
      clearTimeout(timer)
      aborted?.removeEventListener('abort', cancel)
      return finish(processEnd)
    })
    return { end: ended, cancel }
  } catch (error) {
    // The system refuses some at once, such as a command that is too long.
    const end = finish({ code: null, signal: null, failure: error as Error })
    return { end: Promise.resolve(end), cancel: () => undefined }
  }
}

interface Verdict {
  readonly status: 'passed' | 'failed' | 'timeout' | 'not_found'
  readonly exitCode: number | null
}

/** What the end of a check or a test says of it. */
export function verdictOf({ code, failure, endedBy }: CommandEnd): Verdict {
  const { errno, code: reason }: Partial<NodeJS.ErrnoException> = failure ?? {}
  const exitCode = errno ?? code
  if (endedBy === 'time') return { status: 'timeout', exitCode }
  if (exitCode === NOT_FOUND || reason === 'ENOENT') return { status: 'not_found', exitCode }
  return { status: exitCode === 0 ? 'passed' : 'failed', exitCode }
}
