import { StringDecoder } from 'node:string_decoder'
import { OutputTail } from '../../base/outputTail.ts'
import { cut } from '../../../shared/texts.ts'
import type { ShellCommand } from '../../commands/shell.ts'
import type { Env } from '../../base/env.ts'
import { type ProcessEnd, type RunningProcess, startProcess } from '../../base/processes.ts'
import { summarizeFailure } from '../../toolServers/tests/failureExcerpt.ts'
import type { VerifyResult } from '../types.ts'

const OUTPUT_LIMIT = 1_048_576
const TRAILING_OUTPUT_MS = 1000
const NOT_FOUND = 127

/** All that Python says when it hasn't got a tool. It ends as if that tool had found something. */
const MISSING_PYTHON_TOOL = /^.*python[\d.]*: No module named (?:pytest|mypy|ruff|flake8|pylint|black)$/i

export type CheckOutcome = Omit<VerifyResult, 'command' | 'source'>

export interface CheckLimits {
  readonly timeoutMs: number
  /** Ends the check at once. */
  readonly signal: AbortSignal | undefined
}

/** Runs one check to its end. Nothing that it has started outlives it, but for what left its process group. */
export async function runCheck(
  { executable, args, cwd }: ShellCommand,
  env: Env,
  { timeoutMs, signal }: CheckLimits,
): Promise<CheckOutcome> {
  const startedAt = Date.now()
  const tail = new OutputTail(OUTPUT_LIMIT)
  const [stdout, stderr] = [new StringDecoder('utf8'), new StringDecoder('utf8')]
  let running: RunningProcess
  try {
    running = startProcess(executable, args, {
      cwd,
      env,
      onStdout: (chunk) => tail.append(stdout.write(chunk)),
      onStderr: (chunk) => tail.append(stderr.write(chunk)),
      trailingOutputMs: TRAILING_OUTPUT_MS,
      endGroup: true,
    })
  } catch (failure) {
    // The system refuses a command that is too long.
    const end = { code: null, signal: null, failure: failure as Error, stopped: false }
    return { durationMs: 0, ...judge(end, '', false) }
  }
  const kill = (): void => running.signal('SIGKILL')
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    kill()
  }, timeoutMs)
  signal?.addEventListener('abort', kill)
  if (signal?.aborted) kill()
  const end = await running.end
  clearTimeout(timer)
  signal?.removeEventListener('abort', kill)
  return { durationMs: Date.now() - startedAt, ...judge(end, tail.text(), timedOut) }
}

function judge(end: ProcessEnd, output: string, timedOut: boolean): Omit<CheckOutcome, 'durationMs'> {
  const failure: NodeJS.ErrnoException | undefined = end.failure
  const exitCode = failure?.errno ?? end.code
  const excerpt = summarizeFailure(output || (failure?.message ?? ''))
  if (timedOut) return { status: 'timeout', exitCode, summary: 'Timed out', output: excerpt }
  const lacksTool = exitCode === 1 && MISSING_PYTHON_TOOL.test(output.trim())
  if (exitCode === NOT_FOUND || failure?.code === 'ENOENT' || lacksTool) {
    return { status: 'skipped', exitCode, summary: 'not found', output: excerpt }
  }
  if (exitCode === 0) return { status: 'passed', exitCode, summary: 'Passed', output: '' }
  return { status: 'failed', exitCode, summary: failureLine(excerpt, exitCode, end.signal), output: excerpt }
}

function failureLine(excerpt: string, exitCode: number | null, signal: NodeJS.Signals | null): string {
  const lines = excerpt.split('\n')
  const telling = lines.find((line) => /error|fail|panic|exception|ts\d{4}/i.test(line)) ?? lines.at(-1)
  return cut(telling || `Exited ${exitCode}${signal ? ` (${signal})` : ''}`, 200)
}
