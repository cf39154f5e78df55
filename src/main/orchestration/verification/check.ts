import { cut } from '../../../shared/texts.ts'
import type { ShellCommand } from '../../commands/shell.ts'
import type { Env } from '../../base/env.ts'
import { startLimitedCommand, verdictOf } from '../../commands/limitedCommand.ts'
import { summarizeFailure } from '../../commands/outputs/failureExcerpt.ts'
import type { VerifyResult } from '../types.ts'
import { failureReason } from '../../commands/outputs/reason.ts'
import { countsFewer, hasPassed, namesFailures, ownFailures } from '../../commands/outputs/ownFailures.ts'
import { missingIn } from '../../commands/outputs/missing.ts'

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
  const printed = output || (failure?.message ?? '')
  const run: CheckEnd = { ...verdictOf(ended), cwd: command.cwd, signal, durationMs, printed }
  // Node's test runner is content where it finds none, such as before they are built, and Godot with a script that it can't read.
  const isEmpty = /^\S+ tests 0$/m.test(printed) && !hasPassed(run)
  if (run.status !== 'passed' || !(isEmpty || /^SCRIPT ERROR: .*Parse Error: /m.test(printed))) return run
  return { ...run, status: 'failed', printed: isEmpty ? `${printed}\nError: no test has run` : printed }
}

/** Whether a run without the task is to tell whose failure it is. A check that runs out of time can have told some before. */
export function isInQuestion({ status, printed }: CheckEnd): boolean {
  return status === 'failed' || (status === 'timeout' && namesFailures(printed))
}

export type CheckOutcome = Omit<VerifyResult, 'command' | 'source'>

/** What the worker, the reviewer and the user are told. `without` is how the same check has ended without the task. */
export function judge(end: CheckEnd, without?: CheckEnd): CheckOutcome {
  const { status, exitCode, durationMs, printed } = end
  const tell = (told: CheckOutcome['status'], summary: string, output = printed): CheckOutcome => {
    return { status: told, exitCode, durationMs, summary, output: summarizeFailure(output) }
  }
  if (status === 'passed') return tell(status, 'Passed', '')
  if (status === 'not_found') return tell('skipped', 'not found')
  const known = without?.status === 'passed' ? undefined : without
  const own = known ? ownFailures(end, known) : printed
  if (status === 'timeout' && !(without && namesFailures(own))) return tell(status, 'Timed out')
  const tellFailure = (told: CheckOutcome['status'], failures: string): CheckOutcome => {
    const outcome = tell(told, reasonOf({ ...end, printed: failures }), failures)
    return endsEarly(printed) ? { ...outcome, summary: `${outcome.summary}; ${NOT_ALL}`, isPartial: true } : outcome
  }
  const missing = missingIn(own)
  const before = known?.printed.replaceAll(known.cwd, end.cwd)
  const isMissingAnyway =
    known && missing.length > 0 && missing.every(({ what }) => before?.includes(what)) && !countsFewer(end, known)
  if (known && (own === '' || isMissingAnyway)) {
    return { ...tellFailure('failed_before', printed), ...(hasPassed(end) ? {} : { unchecked: true }) }
  }
  const service = missing.every(({ isService }) => isService) ? missing[0] : undefined
  const failed = { ...tellFailure('failed', own), ...(service ? { missing: service.what } : {}) }
  if (!known) return failed
  return { ...failed, before: known.status === 'timeout' ? 'it runs out of time' : reasonOf(known) }
}

const NOT_ALL = 'Cargo ended there, and other tests may not have run: it runs all with --no-fail-fast'

/** Cargo runs no test program after one that fails, unless it is told to. Then it lists them at the end. */
function endsEarly(printed: string): boolean {
  return /test failed, to rerun pass/.test(printed) && !/\d+ targets? failed:/.test(printed)
}

function reasonOf({ cwd, printed, exitCode, signal }: CheckEnd): string {
  const reason = failureReason(printed.replaceAll(`${cwd}/`, ''))
  return cut(reason || `Exited ${exitCode}${signal ? ` (${signal})` : ''}`, 200)
}
