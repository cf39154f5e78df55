import { groupBy } from '../../checkpoints/grouped.ts'
import { plainText } from '../../toolServers/tests/extractors.ts'
import type { CheckEnd } from './check.ts'

// Whose failure is it? A check that fails is run once more without the task. What it prints there as well isn't the task's,
// in whatever language a project is written, and whatever its tools say when something is missing.

const withoutPlaces = (line: string): string =>
  line.replaceAll(/\d{1,9}(?:\.\d{1,9})?\s?(?:ms|µs|s)\b|(?<=[:(,])\d+/g, '#')

/**
 * How a line is compared, one way after the other: as it is, then without its durations and places in files, then without any
 * word that holds a digit, such as counts, dates and random names, and with a list of them as one.
 */
const READINGS: readonly ((line: string) => string)[] = [
  (line) => line,
  withoutPlaces,
  (line) => line.replaceAll(/[\w.-]+/g, (word) => (/\d/.test(word) ? '#' : word)).replaceAll(/#(?:, #)+/g, '#'),
]

/** A dot or a letter for each test. */
const PROGRESS_RE = /^[ -`{-~]*$/

/** In front of each line where one command runs in many packages. */
const PACKAGE_RE = /^(?:\S+ \S+: |\S+:\S+: |\[\S+\] )\s*/

/** Says of a line that it tells of no failure: something has passed or goes on, or it is source or a call near a failure. */
const ASIDE: readonly RegExp[] = [
  /^(?:[✓✔√]|ok\b|PASS\b|=== |--- PASS\b|duration)/,
  /\.\.\. ok$|\bPASSED\b|\bpassed(?: \(.*\))?\.?$/,
  /^(?:>?\s*\d*\s*\||(?:at|async|❯|#)\s|from \S+:\d+:in )|\(\S+:\d+:\d+\)$/,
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
  const lines = (plainText(printed).trim() || `Exited ${exitCode}`).split('\n')
  return lines.map((line) => ({ line, text: line.replaceAll(cwd, '.').trim() })).filter(({ text }) => text !== '')
}
