import { cut } from '../../../shared/texts.ts'
import type { ShellCommand } from '../../commands/shell.ts'
import type { Env } from '../../base/env.ts'
import { startLimitedCommand, verdictOf } from '../../commands/limitedCommand.ts'
import { summarizeFailure } from '../../toolServers/tests/failureExcerpt.ts'
import type { VerifyResult } from '../types.ts'
import { ownFailures } from './ownFailures.ts'

const OUTPUT_LIMIT = 1_048_576
const TRAILING_OUTPUT_MS = 1000

/** How a check has ended, with all that it has printed. */
export interface CheckEnd {
  /** Where it ran. */
  readonly cwd: string
  readonly status: 'passed' | 'failed' | 'timeout' | 'not_found'
  readonly exitCode: number | null
  readonly signal: NodeJS.Signals | null
  readonly durationMs: number
  readonly printed: string
}

interface CheckLimits {
  readonly timeoutMs: number
  /** Ends the check at once. */
  readonly signal: AbortSignal | undefined
}

/** Runs one check to its end. Nothing that it has started outlives it, but for what left its process group. */
export async function runCheck(command: ShellCommand, env: Env, limits: CheckLimits): Promise<CheckEnd> {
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
  const ended = await end
  const { signal, durationMs, output, failure } = ended
  return { ...verdictOf(ended), cwd: command.cwd, signal, durationMs, printed: output || (failure?.message ?? '') }
}

type CheckOutcome = Omit<VerifyResult, 'command' | 'source'>

/** What the worker, the reviewer and the user are told. `without` is how the same check has ended without the task. */
export function judge(end: CheckEnd, without?: CheckEnd): CheckOutcome {
  const { status, exitCode, durationMs, printed } = end
  const about = { exitCode, durationMs }
  if (status === 'passed') return { ...about, status, summary: 'Passed', output: '' }
  const output = summarizeFailure(printed)
  if (status === 'timeout') return { ...about, status, summary: 'Timed out', output }
  if (status === 'not_found') return { ...about, status: 'skipped', summary: 'not found', output }
  if (without?.status !== 'failed') return { ...about, status, summary: failureLine(output, end), output }
  const own = summarizeFailure(ownFailures(end, without))
  return own === ''
    ? { ...about, status: 'failed_before', summary: failureLine(output, end), output }
    : {
        ...about,
        status,
        summary: failureLine(own, end),
        output: own,
        before: failureLine(summarizeFailure(without.printed), without),
      }
}

function failureLine(excerpt: string, { exitCode, signal }: CheckEnd): string {
  const lines = excerpt.split('\n')
  const errors = lines.filter((line) => /error|fail|panic|exception|ts\d{4}/i.test(line))
  // Headings and names of tests have no reason after a colon.
  const telling = errors.find((line) => /: [\p{L}\d]/u.test(line)) ?? errors[0] ?? lines.at(-1)
  return cut(telling?.trim() || `Exited ${exitCode}${signal ? ` (${signal})` : ''}`, 200)
}
