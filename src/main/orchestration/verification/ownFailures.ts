import { groupBy } from '../../checkpoints/grouped.ts'
import { plainText } from '../../toolServers/tests/extractors.ts'
import type { CheckEnd } from './check.ts'

// Whose failure is it? A check that fails is run once more without the task. What it prints there as well isn't the task's,
// in whatever language a project is written, and whatever its tools say when something is missing.

const withoutPlaces = (line: string): string =>
  line.replaceAll(/\[ *\d+%\]|\d{1,9}(?:\.\d{1,9})?\s?(?:ms|µs|s)\b|(?<=[:(,])\d+/g, '#')

/** Such as "test_case_2", "TestV2Total" and "v2.ts". In a random name letters follow digits at once. */
const NUMBERED_NAME_RE = /^[A-Za-z_][A-Za-z_.]*(?:\d{1,3}(?=[A-Z_.]|$)[A-Za-z_.]*)+$/

/** Begins with a failure's mark and then names the test, whose numbers tell it from others: "✗ returns 404". */
const TITLE_RE = /^(?:\[\S+\] )*(?:[✗×✘✖✕●]|\d+\)|not ok \d+ -|(?:--- )?FAIL(?:ED)?\b:?) +[^\d\s(].*?(?= - |: |$)/
const TITLE_NUMBER_RE = /(?<=\D)\d{1,4}(?:[.-]\d{1,4})*(?![\w.-]| \w*(?:error|fail|problem|test))/g

/** Without any word that holds a digit, but for names of tests and files. */
function withoutCounts(line: string): string {
  const title = TITLE_RE.exec(line)?.[0] ?? ''
  const numbers = title.replace(/^\W*\d+\)|^not ok \d+/, '').match(TITLE_NUMBER_RE) ?? []
  const worker = /^\[\w+\]/
  const words = line.replace(worker, '').replaceAll(/[\w.-]+/g, (word) => {
    return /\d/.test(word) && !NUMBERED_NAME_RE.test(word) ? '#' : word
  })
  const counts = words
    .replaceAll(/#(?:, #)+/g, '#')
    // Some tools fill the line, and leave out what they count none of.
    .replaceAll(/([-=_. ])\1+/g, '$1')
    .replaceAll(/(?:, | \| )?# passed\b|s\b(?<=# [a-z]+s)| \(#\)$/g, '')
  return [counts, ...numbers].join(' ')
}

/**
 * How a line is compared, one way after the other: as it is, then without its durations and places in files, then without
 * counts, dates and random names, and with a list of them as one.
 */
const READINGS: readonly ((line: string) => string)[] = [
  (line) => line,
  withoutPlaces,
  (line) => withoutCounts(withoutPlaces(line)),
]

/** A dot or a letter for each test, often after the name of their file. */
const PROGRESS_RE = /^(?!.*(?:FAIL|ERROR))[ -`{-~]*$|^\S+\.\w+ [.FEsxXp]+(?: +\[ *\d+%\])?$/

/** In front of each line where one command runs in many packages. */
const PACKAGE_RE = /^(?:\S+ \S+: |\S+:\S+: |\[\S+\] )\s*/

/** Says of a line that it tells of no failure: something has passed or goes on, or it is source or a call near a failure. */
const ASIDE: readonly RegExp[] = [
  /^(?:[✓✔√]|ok\b|PASS\b|Start +\d+: |=== |--- PASS\b|duration)/,
  /\.\.\. ok$|\bPASSED\b|\bpassed(?: \(.*\))?\.?$| Passed +[\d.]+ sec$|= \.$/,
  /^(?:>?\s*\d*\s*\|(?! (?:ERROR|WARNING)\b)|(?:at|async|❯|#)\s|from \S+:\d+:in )|\(\S+:\d+:\d+\)$/,
]

/** Longer lines are whole reports or programs. */
const LONGEST_ASIDE = 500

/** What a failed check has printed and doesn't print without the task. Empty when it fails in the same way. */
export function ownFailures(end: CheckEnd, without: CheckEnd): string {
  const lines = linesOf(end)
  let known = linesOf(without)
  // Many failures can have the same heading: the task's are those above a line that is new.
  const old = new Set(known.map(({ text }) => withoutPlaces(text)))
  const isAboveNew = (index: number): boolean => !old.has(withoutPlaces(lines[index + 1]?.text ?? ''))
  let own = [false, true].flatMap((above) => lines.filter((_, index) => isAboveNew(index) === above))
  for (const read of READINGS) {
    const alike = groupBy(known, ({ text }) => read(text))
    const matched = new Map<string, number>()
    own = own.filter(({ text }) => {
      const key = read(text)
      const count = matched.get(key) ?? 0
      if (count === (alike.get(key)?.length ?? 0)) return true
      matched.set(key, count + 1)
      return false
    })
    known = [...alike].flatMap(([key, same]) => same.slice(matched.get(key) ?? 0))
  }
  if (own.every(({ text }) => isAside(text))) return ''
  const left = new Set(own)
  return lines
    .filter((line) => left.has(line))
    .map(({ line }) => line)
    .join('\n')
}

export function isAside(line: string): boolean {
  if (line.length > LONGEST_ASIDE) return PROGRESS_RE.test(line)
  return [line, line.replace(PACKAGE_RE, '')].some((text) => [PROGRESS_RE, ...ASIDE].some((aside) => aside.test(text)))
}

/** Whether the check fails without the task in the same way. */
export function failsLike(end: CheckEnd, without: CheckEnd): boolean {
  return without.status === end.status && ownFailures(end, without) === ''
}

export const FAILURE_RE = /error|fail|panic|exception|ts\d{4}/i

/** Whether the output of a check that goes on tells of failures already. */
export function namesFailures(printed: string): boolean {
  const lines = plainText(printed).split('\n')
  return lines.some((line) => FAILURE_RE.test(line) && !isAside(line.trim()))
}

interface Line {
  readonly line: string
  readonly text: string
}

/** Both folders have the same name here. A check that prints nothing still tells how it has ended. */
function linesOf({ cwd, printed, exitCode }: CheckEnd): readonly Line[] {
  const lines = withoutList(plainText(printed).trim() || `Exited ${exitCode}`).split('\n')
  return lines.map((line) => ({ line, text: line.replaceAll(cwd, '.').trim() })).filter(({ text }) => text !== '')
}

/** RSpec can list all tests by their names alone, but for those that fail. */
function withoutList(text: string): string {
  const list = text.slice(0, Math.max(0, text.indexOf('\nFailures:\n')))
  const failed = list.split('\n').filter((line) => line.includes('(FAILED - '))
  return failed.length > 0 ? failed.join('\n') + text.slice(list.length) : text
}
