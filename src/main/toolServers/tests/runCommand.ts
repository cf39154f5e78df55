import { closeSync, openSync, writeSync } from 'node:fs'
import type { Env } from '../../base/env.ts'
import { type CommandEnd, startLimitedCommand, verdictOf } from '../../commands/limitedCommand.ts'
import { userShell } from '../../commands/shell.ts'
import { extractFailureDetails, extractPassSummary } from '../../commands/outputs/extractors.ts'
import type { TestCommandResult } from './response.ts'

/** What is kept in memory of one command's output; its log has all of it. */
const MAX_RETAINED_BYTES = 2_097_152

/** After a kill, what has left the command's process group may still hold its output. */
const PIPE_CLOSE_GRACE_MS = 1000

interface CommandRun {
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
  const log = openSync(logFile, 'w', 0o600)
  const end = await startLimitedCommand({
    executable: userShell(),
    args: ['-c', command],
    cwd,
    env,
    timeoutMs: Math.max(1, deadline - Date.now()),
    signal,
    outputLimit: MAX_RETAINED_BYTES,
    onBytes: (chunk) => note(log, chunk),
    trailingOutputMs: Infinity,
    killed: true,
    graceMs: PIPE_CLOSE_GRACE_MS,
  }).end
  if (end.failure) note(log, Buffer.from(`${end.failure.message}\n`))
  closeSync(log)
  return { command, durationMs: end.durationMs, logFile, ...judge(end) }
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
  end: CommandEnd,
): Pick<TestCommandResult, 'status' | 'exitCode' | 'signal' | 'passSummary' | 'failureDetails'> {
  const { output, failure, signal } = end
  const verdict = { ...verdictOf(end), signal }
  if (verdict.status === 'passed') {
    const passSummary = extractPassSummary(output)
    return { ...verdict, ...(passSummary ? { passSummary } : {}) }
  }
  if (verdict.status !== 'failed') return verdict
  const failureDetails = extractFailureDetails(output || (failure?.message ?? ''))
  return { ...verdict, ...(failureDetails ? { failureDetails } : {}) }
}
