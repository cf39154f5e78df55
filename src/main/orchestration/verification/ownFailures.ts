import { plainText } from '../../toolServers/tests/extractors.ts'
import type { CheckEnd } from './check.ts'
import { failedName, failuresIn, type Verdict, verdictOf } from './lineVerdict.ts'

// Whose failure is it? A check that fails is run once more without the task. What it prints there as well isn't the task's,
// in whatever language a project is written, and whatever its tools say when something is missing.

/** Durations, and places in files. Whole seconds can belong to a name: "waits 5s". */
const PLACE_RE =
  /\d{1,9}(?:\.\d{1,9})?\s?(?:ms|µs|us)\b|(?:\d{0,9}\.|(?<=\b(?:in|took|time|elapsed):? +))\d{1,9}\s?(?:s|sec|seconds?)\b|(?<=\w\(|[:,]|\bline:? |@ )\d+/gi

const withoutPlaces = (line: string): string => line.replaceAll(PLACE_RE, '#')

/** Such as "test_case_2", "TestV2Total", "v2.ts" and "24h". In a random name letters and digits alternate. */
const NAME_RE = /^(?=.*[A-Za-z])(?!.*(?:\d{4}|\d[a-z]{3}|\d[A-Za-z]{1,2}\d))[\w.]+$/

/** Without places, counts, dates and random names, and with a list of them as one. What has failed keeps its numbers. */
function withoutCounts(text: string): string {
  // Some tools fill the line.
  const line = withoutPlaces(text).replaceAll(/([-=_. ─])\1+/g, '$1')
  const words = line
    .replaceAll(/[\w.-]+/g, (word) => (!/\d/.test(word) || NAME_RE.test(word) ? word : '#'))
    .replaceAll(/#(?:, #)+/g, '#')
    .replaceAll(/s\b| \(#\)$/g, '')
  return `${words} ${failedName(line).replace(/ \(?#\)?$/, '')}`
}

/** What a failed check has printed and doesn't print without the task. Empty when it fails in the same way. */
export function ownFailures(end: CheckEnd, without: CheckEnd): string {
  const [lines, before] = [linesOf(end), linesOf(without)]
  // Many failures can have the same heading: the task's are those above a line that is new.
  const old = new Set(before.map(({ text }) => withoutPlaces(text)))
  const isAboveNew = (index: number): boolean => !old.has(withoutPlaces(lines[index + 1]?.text ?? ''))
  let own: readonly Line[] = [false, true].flatMap((above) => lines.filter((_, index) => isAboveNew(index) === above))
  let gone = before
  for (const read of [(text: string) => text, withoutCounts])
    [own, gone] = [unmatched(own, gone, read), unmatched(gone, own, read)]

  const counts = lines.filter((line) => hasFailed(line) && failuresIn(line.text) > 0)
  const [count, countBefore] = [total(counts), total(before.filter(hasFailed))]
  // When the same have failed as before, or fewer, the rest is about tests that pass.
  const isSame =
    before.some(hasFailed) &&
    !own.some((line) => hasFailed(line) && failuresIn(line.text) === 0) &&
    ((count > 0 && count < countBefore) || (end.exitCode === without.exitCode && gone.every(isBeside)))
  const isTold = count > countBefore || !(isSame || own.every(isBeside))
  const told = new Set([
    ...(isTold ? own : []),
    ...(count > countBefore ? counts : []),
    ...brokenInstead(lines, before),
  ])
  return lines
    .filter((line) => told.has(line))
    .map(({ line }) => line)
    .join('\n')
}

const hasFailed = ({ verdict }: Line): boolean => verdict === 'failed'
const isBeside = ({ verdict }: Line): boolean => verdict === 'passed' || verdict === 'aside'
const total = (lines: readonly Line[]): number => lines.reduce((sum, { text }) => sum + failuresIn(text), 0)

function unmatched(lines: readonly Line[], others: readonly Line[], read: (line: string) => string): readonly Line[] {
  const counts = new Map<string, number>()
  for (const key of others.map(({ text }) => read(text))) counts.set(key, (counts.get(key) ?? 0) + 1)
  return lines.filter(({ text }) => {
    const key = read(text)
    const count = counts.get(key) ?? 0
    counts.set(key, count - 1)
    return count <= 0
  })
}

/** Where a tool lists all tests, each above what it says of them: those broken, when another one was mended. */
function brokenInstead(lines: readonly Line[], before: readonly Line[]): readonly Line[] {
  const [failed, passed] = [titlesOf(lines, 'failed'), titlesOf(lines, 'passed')]
  const [failedBefore, passedBefore] = [titlesOf(before, 'failed'), titlesOf(before, 'passed')]
  if (![...failedBefore].some((title) => passed.has(title) && !failed.has(title))) return []
  return lines.filter(({ text }) => failed.has(text) && passedBefore.has(text) && !failedBefore.has(text))
}

function titlesOf(lines: readonly Line[], verdict: Verdict): ReadonlySet<string> {
  const titles = lines.flatMap((line, index) => {
    if (line.verdict !== verdict) return []
    const above = lines.slice(Math.max(0, index - 6), index).findLast((other) => other.verdict !== 'aside')
    return above && above.verdict === undefined ? [above.text] : []
  })
  return new Set(titles)
}

/** Whether the check fails without the task in the same way. */
export function failsLike(end: CheckEnd, without: CheckEnd): boolean {
  return without.status === end.status && ownFailures(end, without) === ''
}

/** Whether the output of a check that goes on tells of failures already. */
export function namesFailures(printed: string): boolean {
  const lines = plainText(printed).split('\n')
  return lines.some((line) => verdictOf(line.trim()) === 'failed')
}

interface Line {
  readonly line: string
  readonly text: string
  readonly verdict: Verdict
}

/** Both folders have the same name here. A check that prints nothing still tells how it has ended. */
function linesOf({ cwd, printed, exitCode }: CheckEnd): readonly Line[] {
  const lines = (plainText(printed).trim() || `Exited ${exitCode}`).split('\n')
  return lines.flatMap((line) => {
    const text = line.replaceAll(cwd, '.').trim()
    return text === '' ? [] : [{ line, text, verdict: verdictOf(text) }]
  })
}
