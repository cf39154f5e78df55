import { clipExcerpt, stripAnsi, summarizeFailure } from './failureExcerpt.ts'
import { dedupeLines, failureLines } from './lineRules.ts'
import { TOOL_OUTPUTS } from './toolOutputs.ts'

export const RESPONSE_CHAR_LIMIT = 6000

/** The failing tests and error messages in a failed command's output. */
export function extractFailureDetails(output: string): string {
  const text = plainText(output)
  const lines = text.split('\n')
  for (const tool of TOOL_OUTPUTS) {
    const details = tool.isOf(lines) ? dedupeLines(failureLines(tool, lines)).join('\n') : ''
    if (details !== '') return clipExcerpt(details, RESPONSE_CHAR_LIMIT)
  }
  return summarizeFailure(text, RESPONSE_CHAR_LIMIT)
}

/** How a passing command sums itself up, in one line. Empty when it is no tool that we know. */
export function extractPassSummary(output: string): string {
  const text = plainText(output)
  const lines = text.split('\n')
  for (const summary of PASS_SUMMARIES) {
    const found = summary(lines)
    if (found !== undefined) return found.replaceAll(/\s+/g, ' ').trim()
  }
  return ''
}

/** Without escapes. Progress bars return to the start of their line, where only what they have written last counts. */
export function plainText(output: string): string {
  // oxlint-disable-next-line no-control-regex
  const lines = stripAnsi(output.replaceAll(/\u001b\[\d*G/g, '\r')).split('\n')
  return lines.map((line) => line.split('\r').findLast((state) => state.trim() !== '') ?? '').join('\n')
}

type PassSummary = (lines: readonly string[]) => string | undefined

const PASS_SUMMARIES: readonly PassSummary[] = [
  // Vitest
  last(/^\s*(Tests\s+\d+\s+passed(?:\s*\|\s*\d+\s+(?:skipped|todo))*(?:\s*\(\d+\))?)\s*$/),
  // Jest
  last(/^\s*(Tests:\s+.+passed.+)$/),
  // Pytest
  last(
    /^=*\s*(\d+\s+passed(?:,\s*\d+\s+(?:skipped|xfailed|xpassed|deselected|warnings?))*\s+in\s+[\d.]+s(?:\s*\([^)]*\))?)\s*=*\s*$/,
  ),
  tapTotals,
  goPackages,
  cargoTests,
  // RSpec
  first(/(?<!\d)\d+\s+examples?,\s+0\s+failures?(?:,\s+\d+\s+pending)?/),
  // Minitest
  first(/(?<!\d)\d+\s+runs?,\s+\d+\s+assertions?,\s+0\s+failures?,\s+0\s+errors?(?:,\s+\d+\s+skips?)?/),
]

function last(pattern: RegExp): PassSummary {
  return (lines) => pattern.exec(lines.findLast((line) => pattern.test(line)) ?? '')?.[1]
}

function first(pattern: RegExp): PassSummary {
  return (lines) => pattern.exec(lines.find((line) => pattern.test(line)) ?? '')?.[0]
}

/** The Test Anything Protocol. Comes before Go, whose packages are "ok" lines too. */
function tapTotals(lines: readonly string[]): string | undefined {
  const count = (name: string): string | undefined =>
    lines.find((line) => new RegExp(`^# ${name} \\d+$`).test(line))?.slice(name.length + 3)
  const [tests, passed] = [count('tests'), count('pass')]
  return tests !== undefined && passed !== undefined && count('fail') === '0' ? `${passed}/${tests} passed` : undefined
}

function goPackages(lines: readonly string[]): string | undefined {
  const count = lines.filter((line) => /^ok\s+\S/.test(line)).length
  return count > 0 ? `${count} package${count === 1 ? '' : 's'} ok` : undefined
}

/** Cargo sums up each test target by itself. */
function cargoTests(lines: readonly string[]): string | undefined {
  const counts = lines.flatMap((line) => {
    const found = /^test result:\s+ok\.\s+(\d+)\s+passed;\s+0\s+failed;\s+(\d+)\s+ignored/.exec(line)
    return found ? [{ passed: Number(found[1]), ignored: Number(found[2]) }] : []
  })
  if (counts.length === 0) return undefined
  const passed = counts.reduce((sum, target) => sum + target.passed, 0)
  const ignored = counts.reduce((sum, target) => sum + target.ignored, 0)
  return `${passed} passed${ignored > 0 ? `, ${ignored} ignored` : ''}`
}
