/*
 * Turns the results of a run into one status and one text of limited length. The results to show
 * are chosen first, then the room that their fixed lines leave is divided among the failures, and
 * last the blocks are joined and clipped as a whole.
 */
import { RESPONSE_CHAR_LIMIT } from '../../commands/outputs/extractors.ts'
import { clipExcerpt } from '../../commands/outputs/failureExcerpt.ts'

export interface TestCommandResult {
  readonly command: string
  readonly status: 'passed' | 'failed' | 'timeout' | 'not_found' | 'skipped'
  readonly exitCode: number | null
  /** The signal that ended the command. */
  readonly signal?: NodeJS.Signals | null
  readonly durationMs: number
  /** Null for a command that never started. */
  readonly logFile: string | null
  /** Why it was skipped. */
  readonly reason?: string
  /** How a passing tool sums itself up. */
  readonly passSummary?: string
  readonly failureDetails?: string
}

const MIN_DETAILS = 200

/** What the agent reads: a line for each command when all went well, else only what did not. */
export function formatTestRunResponse(
  results: readonly TestCommandResult[],
  budgetMs: number,
): { readonly status: 'passed' | 'failed'; readonly text: string } {
  // `every` is true of an empty list, so the length check is what makes a run without results
  // count as failed.
  const passed = results.length > 0 && results.every(({ status }) => status === 'passed')
  const visible = results.filter(({ status }) => passed || status !== 'passed')
  const limit = detailLimit(visible, budgetMs)
  const blocks = visible.map((result) => {
    // Details go between the first line and the log's path, so the path follows the excerpt.
    const [first, ...rest] = fixedLines(result, budgetMs)
    const details = result.status === 'failed' ? [clipExcerpt(result.failureDetails ?? '(no output)', limit)] : []
    return [first, ...details, ...rest].join('\n')
  })
  // The minimum for each failure can take the sum over the limit, hence the second clipping.
  return {
    status: passed ? 'passed' : 'failed',
    text: clipExcerpt(blocks.join('\n\n'), RESPONSE_CHAR_LIMIT),
  }
}

/** Failures share the room that the other lines leave. */
function detailLimit(results: readonly TestCommandResult[], budgetMs: number): number {
  const failures = results.filter(({ status }) => status === 'failed').length
  const lines = results.flatMap((result) => fixedLines(result, budgetMs))
  const overhead = lines.reduce((sum, line) => sum + line.length + 1, 4 * failures)
  // With 3000 characters left, 4 failures get 750 each; 30 would get 100 and are raised to 200.
  // Without failures the division gives no useful number, but then no details are clipped with it.
  return Math.max(MIN_DETAILS, Math.floor((RESPONSE_CHAR_LIMIT - overhead) / failures))
}

/**
 * Called both to measure and to print, so the room reckoned with is that of the lines really
 * shown.
 */
function fixedLines(result: TestCommandResult, budgetMs: number): readonly string[] {
  const { command, status, exitCode, signal, durationMs, logFile, reason, passSummary } = result
  const duration = formatDurationSec(durationMs)
  const log = logFile === null ? '' : ` - Full log: ${logFile}`
  switch (status) {
    case 'passed':
      return [`PASSED: ${command} (${duration})${passSummary ? ` - ${passSummary}` : ''}`]
    case 'timeout':
      // Shows the budget of the whole call, not how long this command ran.
      return [`TIMEOUT: ${command} (after ${Math.round(budgetMs / 1000)}s)${log}`]
    case 'not_found':
      return [`NOT FOUND: ${command} (command not found${exitCode === null ? '' : `, exit ${exitCode}`})${log}`]
    case 'skipped':
      return [`SKIPPED: ${command} (${reason || 'skipped'})`]
    case 'failed': {
      // Without an exit code the signal is named, if there is one.
      const end = exitCode === null ? (signal ? `signal ${signal}` : 'failed') : `exit ${exitCode}`
      return [`FAILED: ${command} (${end}, ${duration})`, ...(logFile === null ? [] : [`Full log: ${logFile}`])]
    }
  }
}

function formatDurationSec(durationMs: number): string {
  const seconds = durationMs / 1000
  // 9440 ms gives "9.4s", 12400 ms gives "12s".
  return seconds < 10 ? `${seconds.toFixed(1)}s` : `${Math.round(seconds)}s`
}
