import { StringDecoder } from 'node:string_decoder'
import type { Env } from '../base/env.ts'
import { OutputTail } from '../base/outputTail.ts'
import { startProcess, type ProcessEnd, type ProcessOptions } from '../base/processes.ts'

export interface ShellResult {
  /** The command ended by itself, with code 0. */
  readonly ok: boolean
  readonly exitCode: number | null
  readonly timedOut: boolean
  /** Whoever asked for the command ended it, or quit did. */
  readonly cancelled?: boolean
  /** The end of what it printed, and a sentence about how it ended unless it succeeded. */
  readonly output: string
}

export interface BoundedCommand extends Pick<ProcessOptions, 'trailingOutputMs'> {
  readonly cwd: string
  readonly executable: string
  readonly args: readonly string[]
  readonly env: Env
  /** 0 for none. */
  readonly timeoutSec: number
  /** How many bytes of the output are kept: the last ones. */
  readonly outputLimit: number
  readonly onOutput?: (text: string) => void
  /** Says in the output that the command was cancelled. */
  readonly cancelledNote: string
  /** Stands before the reason why the command could not be started. */
  readonly failurePrefix?: string
}

export interface RunningCommand {
  /** Never rejects. */
  readonly result: Promise<ShellResult>
  readonly cancel: () => void
}

const GRACE_MS = 250

/** Runs a command in a group of its own, within a time and an amount of output. Its group ends with it. */
export function startBoundedCommand(command: BoundedCommand): RunningCommand {
  const { cwd, executable, args, env, timeoutSec, outputLimit, onOutput } = command
  const tail = new OutputTail(outputLimit)
  const collect = (): { readonly write: (chunk: Buffer) => void; readonly end: () => void } => {
    const decoder = new StringDecoder('utf8')
    const pass = (text: string): void => {
      if (text === '') return
      tail.append(text)
      onOutput?.(text)
    }
    return { write: (chunk) => pass(decoder.write(chunk)), end: () => pass(decoder.end()) }
  }
  const [stdout, stderr] = [collect(), collect()]

  let ended: 'timedOut' | 'cancelled' | undefined
  const finish = ({ code, signal, failure }: Omit<ProcessEnd, 'stopped'>): ShellResult => {
    stdout.end()
    stderr.end()
    const ok = code === 0 && ended === undefined
    const closing = ((): string => {
      if (failure) return `${command.failurePrefix ?? ''}${failure.message}`
      if (ended === 'cancelled') return command.cancelledNote
      if (ended === 'timedOut') return `Command timed out after ${timeoutSec} seconds.`
      if (signal !== null) return `Command terminated by signal ${signal}.`
      return ok ? '' : `Command exited with code ${code}.`
    })()
    const output = [tail.truncated ? 'Earlier output truncated.' : '', tail.text().trim(), closing]
    return {
      ok,
      exitCode: code,
      timedOut: ended === 'timedOut',
      ...(ended === 'cancelled' ? { cancelled: true } : {}),
      output: output.filter((part) => part !== '').join('\n'),
    }
  }

  try {
    const running = startProcess(executable, args, {
      cwd,
      env,
      onStdout: stdout.write,
      onStderr: stderr.write,
      graceMs: GRACE_MS,
      trailingOutputMs: command.trailingOutputMs ?? GRACE_MS,
      endGroup: true,
    })
    const end = (reason: 'timedOut' | 'cancelled'): void => {
      ended ??= reason
      running.stop()
    }
    const timer = timeoutSec > 0 ? setTimeout(() => end('timedOut'), timeoutSec * 1000) : undefined
    const result = running.end.then((processEnd) => {
      clearTimeout(timer)
      return finish(processEnd)
    })
    return { result, cancel: () => end('cancelled') }
  } catch (error) {
    // The system refuses some at once, such as a command that is too long.
    const result = finish({ code: null, signal: null, failure: error as Error })
    return { result: Promise.resolve(result), cancel: () => undefined }
  }
}
