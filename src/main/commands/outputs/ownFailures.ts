import { plainText } from './extractors.ts'
import { TOOL_OUTPUTS } from './toolOutputs.ts'
import { failedName, failuresIn, testsIn, type Verdict, verdictOf } from './lineVerdict.ts'

// Whose failure is it? A check that fails is run once more without the task. What it prints there as well isn't the task's,
// in whatever language a project is written, and whatever its tools say when something is missing.

export interface FailedRun {
  readonly cwd: string
  readonly status: string
  readonly exitCode: number | null
  readonly printed: string
}

/** What was measured, places in files, and cells of mere figures. Whole numbers can belong to a name: "waits 5s". */
const PLACE_RE =
  /\d{1,9}(?:\.\d{1,9})?%|\d{1,9}(?:\.\d{1,9})?\s?(?:ms|µs|us)\b|(?<![\w.-])-?\d{0,9}\.\d{1,9}(?:e[-+]?\d+)?(?:\s?(?:s|sec|seconds?))?\b(?!\.)|(?<=\b(?:in|took|time|elapsed):? +)\d{1,9}\s?(?:s|sec|seconds?)\b|(?<=\w\(|[:,]|\bline:? |@ )\d+|(?<=\|[\d ]{0,20})\d+(?=[\d ]{0,20}\|)/gi

const withoutPlaces = (line: string): string => line.replaceAll(PLACE_RE, '#')

/** Such as "test_case_2", "TestV2Total", "v2.ts" and "24h". In a random name letters and digits alternate. */
const NAME_RE = /^(?=.*[A-Za-z])(?!.*(?:\d{4}|\d[a-z]{3}|\d[A-Za-z]{1,2}\d))[\w.]+$/

/** Without places, counts, dates and random names, and with a list of them as one. What has failed keeps its numbers. */
function withoutCounts(text: string): string {
  // Some tools fill the line.
  const line = withoutPlaces(text).replaceAll(/([-=_. ─])\1+/g, '$1')
  const words = line
    .replaceAll(/[\w.-]+/g, (word) => (!/\d/.test(word) || NAME_RE.test(word) ? word : '#'))
    .replaceAll(/#(?:, ?#)+/g, '#')
    .replaceAll(/s\b| [([]#[)\]]$/g, '')
  return `${words} ${failedName(line).replace(/ [([]?#[)\]]?$/, '')}`
}

/** What a failed check has printed and doesn't print without the task. Empty when it fails in the same way. */
export function ownFailures(end: FailedRun, without: FailedRun): string {
  const [lines, before] = [linesOf(end), linesOf(without)]
  const { own, gone } = difference(lines, before)
  const counts = lines.filter((line) => line.verdict === 'failed' && isCount(line))
  const more = total(lines, failuresIn) - total(before, failuresIn)
  const isFewer = more < 0 && counts.length > 0
  const isSame =
    more === 0 &&
    end.exitCode === without.exitCode &&
    (gone.every((line) => isBeside(line) || isCount(line)) ||
      (namesAll(before) && gone.every((line) => line.verdict !== 'failed' || isCount(line)))) &&
    tellsOfTests(own, lines, before)
  // When no other test has failed, whatever else is new is about those that pass.
  const isOld =
    (isFewer || isSame) &&
    before.some(({ verdict }) => verdict === 'failed') &&
    own.every((line) => line.verdict !== 'failed' || isCount(line))
  const isNothing = isOld || (more <= 0 && own.every(isBeside))
  const told = new Set([...(isNothing ? [] : own), ...(more > 0 ? counts : []), ...brokenInstead(lines, before)])
  return lines
    .filter((line) => told.has(line))
    .map(({ line }) => line)
    .join('\n')
}

/** The lines that only one of two outputs has. */
function difference(lines: Lines, before: Lines): { readonly own: Lines; readonly gone: Lines } {
  // Many failures can have the same heading: the task's are those above a line that is new.
  const old = new Set(before.map(({ text }) => withoutPlaces(text)))
  const isAboveNew = (index: number): boolean => !old.has(withoutPlaces(lines[index + 1]?.text ?? ''))
  let own: Lines = [false, true].flatMap((above) => lines.filter((_, index) => isAboveNew(index) === above))
  let gone = before
  for (const read of [(text: string) => text, withoutCounts]) {
    ;[own, gone] = [unmatched(own, gone, read), unmatched(gone, own, read)]
  }
  return { own, gone }
}

function unmatched(lines: Lines, others: Lines, read: (line: string) => string): Lines {
  const counts = new Map<string, number>()
  for (const key of others.map(({ text }) => read(text))) counts.set(key, (counts.get(key) ?? 0) + 1)
  return lines.filter(({ text }) => {
    const key = read(text)
    const count = counts.get(key) ?? 0
    counts.set(key, count - 1)
    return count <= 0
  })
}

const isCount = ({ text }: Line): boolean => failuresIn(text) > 0
const isBeside = ({ verdict }: Line): boolean => verdict === 'passed' || verdict === 'aside'

function total(lines: Lines, countIn: (line: string) => number): number {
  return lines.reduce((sum, line) => sum + (isBeside(line) ? 0 : countIn(line.text)), 0)
}

/** Whether each failure has a line with its name. Whatever else is said of it, such as what a list holds, can change with the task. */
function namesAll(lines: Lines): boolean {
  const named = lines.filter(({ text, verdict }) => verdict === 'failed' && /\p{L}.*[^:]$/u.test(failedName(text)))
  return named.length >= Math.max(1, ...lines.map(({ text }) => failuresIn(text)))
}

/** Whether more tests have run, or a tool did that names each test that fails. Others may count whole programs. */
function tellsOfTests(own: Lines, lines: Lines, before: Lines): boolean {
  const hasMore = own.some(({ verdict }) => verdict === 'passed') || total(lines, testsIn) > total(before, testsIn)
  return hasMore || TOOL_OUTPUTS.some((tool) => tool.isOf(before.map(({ line }) => line)))
}

/** Where a tool lists all tests, each above what it says of them: those broken, when another one was mended. */
function brokenInstead(lines: Lines, before: Lines): Lines {
  const [failed, passed] = [titlesOf(lines, 'failed'), titlesOf(lines, 'passed')]
  const [failedBefore, passedBefore] = [titlesOf(before, 'failed'), titlesOf(before, 'passed')]
  if (![...failedBefore].some((title) => passed.has(title) && !failed.has(title))) return []
  return lines.filter(({ text }) => failed.has(text) && passedBefore.has(text) && !failedBefore.has(text))
}

function titlesOf(lines: Lines, verdict: Verdict): ReadonlySet<string> {
  const titles = lines.flatMap((line, index) => {
    if (line.verdict !== verdict) return []
    const above = lines.slice(Math.max(0, index - 6), index).findLast((other) => other.verdict !== 'aside')
    return above && above.verdict === undefined ? [above.text] : []
  })
  return new Set(titles)
}

/** Whether the check fails without the task in the same way. */
export function failsLike(end: FailedRun, without: FailedRun): boolean {
  return without.status === end.status && ownFailures(end, without) === ''
}

/** Whether the output of a check that goes on tells of failures already. */
export function namesFailures(printed: string): boolean {
  const lines = plainText(printed).split('\n')
  return lines.some((line) => verdictOf(line.trim()) === 'failed')
}

/** Whether tests that pass without the task don't with it, as far as they are counted. */
export function countsFewer(end: FailedRun, without: FailedRun): boolean {
  return total(linesOf(end), testsIn) < total(linesOf(without), testsIn)
}

/** Whether any test has passed that tells something of the task. */
export function hasPassed(end: FailedRun): boolean {
  return linesOf(end).some(({ text, verdict }) => {
    const failures = failuresIn(text)
    // Some tools announce each test.
    const isNamed = verdict === 'passed' && !/\bRUN\b/.test(text)
    return isNamed || PASSES_RE.test(text) || (failures > 0 && testsIn(text) > failures)
  })
}

/** "5 passed", "pass 5", and how long one took. */
const PASSES_RE = /\b[1-9]\d* (?:\w+ )?(?:pass|success)|\bpass\w*[:= ]+(?:[1-9]|\d+\.\d)/i

interface Line {
  readonly line: string
  readonly text: string
  readonly verdict: Verdict
}
type Lines = readonly Line[]

/** Both folders have the same name here. A check that prints nothing still tells how it has ended. */
function linesOf({ cwd, printed, exitCode }: FailedRun): Lines {
  const lines = (plainText(printed).trim() || `Exited ${exitCode}`).split('\n')
  return lines.flatMap((line) => {
    const text = line.replaceAll(cwd, '.').trim()
    return text === '' ? [] : [{ line, text, verdict: verdictOf(text) }]
  })
}
