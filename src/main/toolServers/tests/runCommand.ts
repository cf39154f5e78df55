import { closeSync, openSync, writeSync } from 'node:fs'
import { StringDecoder } from 'node:string_decoder'
import type { Env } from '../../base/env.ts'
import { OutputTail } from '../../base/outputTail.ts'
import { type ProcessEnd, type RunningProcess, startProcess } from '../../base/processes.ts'
import { userShell } from '../../commands/shell.ts'
import { extractFailureDetails, extractPassSummary } from './extractors.ts'
import type { TestCommandResult } from './response.ts'

/** What is kept in memory of one command's output; its log has all of it. */
const MAX_RETAINED_BYTES = 2_097_152

/** After a kill, what has left the command's process group may still hold its output. */
const PIPE_CLOSE_GRACE_MS = 1000

const NOT_FOUND = 127

export interface CommandRun {
  readonly command: string
  readonly cwd: string
  readonly env: Env
  readonly logFile: string
  /** When the command is killed, in milliseconds since the epoch. */
  readonly deadline: number
  readonly signal: AbortSignal | undefined
}

/** Runs one command to its end, with what it leaves in the background as long as that holds the output. */
export async function runCommand(run: CommandRun): Promise<TestCommandResult> {
  const { command, cwd, env, logFile, deadline, signal } = run
  const startedAt = Date.now()
  const log = openSync(logFile, 'w', 0o600)
  const tail = new OutputTail(MAX_RETAINED_BYTES)
  const listen = (): ((chunk: Buffer) => void) => {
    const decoder = new StringDecoder('utf8')
    return (chunk) => {
      tail.append(decoder.write(chunk))
      note(log, chunk)
    }
  }
  let running: RunningProcess
  try {
    running = startProcess(userShell(), ['-c', command], {
      cwd,
      env,
      onStdout: listen(),
      onStderr: listen(),
      trailingOutputMs: Infinity,
      graceMs: PIPE_CLOSE_GRACE_MS,
    })
  } catch (failure) {
    // The system refuses a command that is too long.
    closeSync(log)
    const end = { code: null, signal: null, failure: failure as Error, stopped: false }
    return { command, durationMs: 0, logFile, ...judge(end, '', false) }
  }
  const kill = (): void => {
    running.signal('SIGKILL')
    running.stop()
  }
  let timedOut = false
  const timer = setTimeout(
    () => {
      timedOut = true
      kill()
    },
    Math.max(1, deadline - startedAt),
  )
  signal?.addEventListener('abort', kill)
  if (signal?.aborted) kill()
  const end = await running.end
  clearTimeout(timer)
  signal?.removeEventListener('abort', kill)
  if (end.failure) note(log, Buffer.from(`${end.failure.message}\n`))
  closeSync(log)
  return { command, durationMs: Date.now() - startedAt, logFile, ...judge(end, tail.text(), timedOut) }
}

/** A full disk costs the log its end, not the run its result. */
function note(log: number, chunk: Buffer): void {
  try {
    for (let written = 0; written < chunk.length;) written += writeSync(log, chunk, written)
  } catch {
    // The result comes from memory.
  }
}

function judge(
  end: ProcessEnd,
  output: string,
  timedOut: boolean,
): Pick<TestCommandResult, 'status' | 'exitCode' | 'signal' | 'passSummary' | 'failureDetails'> {
  const failure: NodeJS.ErrnoException | undefined = end.failure
  const ended = { exitCode: failure?.errno ?? end.code, signal: end.signal }
  if (timedOut) return { status: 'timeout', ...ended }
  if (ended.exitCode === NOT_FOUND || failure?.code === 'ENOENT') return { status: 'not_found', ...ended }
  if (ended.exitCode === 0) {
    const passSummary = extractPassSummary(output)
    return { status: 'passed', ...ended, ...(passSummary ? { passSummary } : {}) }
  }
  const failureDetails = extractFailureDetails(output || (failure?.message ?? ''))
  return { status: 'failed', ...ended, ...(failureDetails ? { failureDetails } : {}) }
}
