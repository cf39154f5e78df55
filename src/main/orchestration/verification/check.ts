import { cut } from '../../../shared/texts.ts'
import type { ShellCommand } from '../../commands/shell.ts'
import type { Env } from '../../base/env.ts'
import { type CommandEnd, startLimitedCommand, verdictOf } from '../../commands/limitedCommand.ts'
import { summarizeFailure } from '../../toolServers/tests/failureExcerpt.ts'
import type { VerifyResult } from '../types.ts'

const OUTPUT_LIMIT = 1_048_576
const TRAILING_OUTPUT_MS = 1000

/** All that Python says when it hasn't got a tool. It ends as if that tool had found something. */
const MISSING_PYTHON_TOOL = /^.*python[\d.]*: No module named (?:pytest|mypy|ruff|flake8|pylint|black)$/i

type CheckOutcome = Omit<VerifyResult, 'command' | 'source'>

interface CheckLimits {
  readonly timeoutMs: number
  /** Ends the check at once. */
  readonly signal: AbortSignal | undefined
}

/** Runs one check to its end. Nothing that it has started outlives it, but for what left its process group. */
export async function runCheck(command: ShellCommand, env: Env, limits: CheckLimits): Promise<CheckOutcome> {
  const { end } = startLimitedCommand({
    ...command,
    ...limits,
    env,
    outputLimit: OUTPUT_LIMIT,
    trailingOutputMs: TRAILING_OUTPUT_MS,
    killed: true,
    graceMs: 0,
    endGroup: true,
  })
  return judge(await end)
}

function judge(end: CommandEnd): CheckOutcome {
  const { output, failure, durationMs } = end
  const { status, exitCode } = verdictOf(end)
  const excerpt = summarizeFailure(output || (failure?.message ?? ''))
  if (status === 'timeout') return { status, exitCode, durationMs, summary: 'Timed out', output: excerpt }
  const lacksTool = exitCode === 1 && MISSING_PYTHON_TOOL.test(output.trim())
  if (status === 'not_found' || lacksTool) {
    return { status: 'skipped', exitCode, durationMs, summary: 'not found', output: excerpt }
  }
  if (status === 'passed') return { status, exitCode, durationMs, summary: 'Passed', output: '' }
  return { status, exitCode, durationMs, summary: failureLine(excerpt, exitCode, end.signal), output: excerpt }
}

function failureLine(excerpt: string, exitCode: number | null, signal: NodeJS.Signals | null): string {
  const lines = excerpt.split('\n')
  const telling = lines.find((line) => /error|fail|panic|exception|ts\d{4}/i.test(line)) ?? lines.at(-1)
  return cut(telling || `Exited ${exitCode}${signal ? ` (${signal})` : ''}`, 200)
}
