// What a line of a check's output says, whatever tool has printed it.

const SIGNS = '✓✔√✗×✘✖✕●'

/** In front of a line: the package, where one command runs in many, or the place in a file. */
const HEAD = String.raw`(?:\S+ \S+: |\S+:\S+: |\[\S+\] |\S+\(\S+\): )?[^\p{L}${SIGNS}]*?`
const FAILED = String.raw`[✗×✘✖✕●](?! \d+ problem| Console$)|\d+\)(?= )|not ok\b(?: \d+)?(?: -)?|(?:FAIL(?:ED|URES?)?|ERRORS?)\b(?!: +0)|(?:Failure|Error)(?= ?\(|:| ->)`
const PASSED = String.raw`[✓✔√]|ok\b|(?:OK|PASS(?:ED)?|SUCCESS|RUN)\b|\(pass\)`
const FIRST_RE = new RegExp(`^${HEAD}(?:(?<failed>${FAILED})|${PASSED})`, 'u')
const LAST_RE = /(?:(?<failed>\b(?:FAIL(?:ED)?|ERROR))|\b(?:OK|PASS(?:ED)?)|\.\.\. ok)[^\p{L}]*$/u

/** "2 failed", "Failures: 1". */
const FAILURES_RE =
  /(?<!\bof )\b\d+ (?:(?!has )\w+ )?(?:fail\w*|errors?)\b(?![:=])|\b(?:fail(?:ed|ures?)?[:= \]]+|errors[:=] *)\d+\b/gi
/** "5 tests", "Passed: 4". */
const TESTS_RE =
  /\b\d+ (?:\w+ )?(?:tests?|examples?|scenarios?|pass\w*|success\w*)\b(?!\/)|\b(?:tests?|checks?|run|pass\w*)[:= ]+\d+/gi

/** What has gone wrong, or the place where a compiler has found something. */
const MESSAGE_RE =
  /(?:error|exception|panic|failed)(?=:| ?\[| \w+:)|panicked at|\bthreshold\b|^\S+?[:(]\d+[:,]\d+\)?:? +(?!\w*(?:warning|info|note))\S/i

/** No words, a mere place, a wheel that turns, or a letter for each test, often after the name of their file. */
const PROGRESS_RE =
  /^[^\p{L}]*$|^[\u2800-\u28ff] |^\S+[:(]\d+[\d:]*\)?:?$|^(?=.*[.·•])(?:\S+ )?[.·•✘CEFIRSWsxXp ]+[\d /%()[\]]*$/u

/** How long something took, a row of figures, or source or a call near a failure. */
const NEAR_RE =
  /^(?:(?:Total )?(?:[Tt]ime|[Dd]uration|Finished|Done)\b|(?:=?>)?\s*\d*\s*\|(?! (?:ERROR|WARNING)\b)|(?:=> *)?\d+: |(?:at:?|async|❯)\s|[\w.]+ \(node:|(?:from|#) \S+:\d+:in )|\| *[\d.]+ *\| *[\d.]+ *\||\d +\d+ +\d+%/

/** Longer lines are whole reports or programs. */
const LONGEST_READ = 500

/** "aside": goes on, or stands near a failure. Nothing: can be anything, such as a test's name. */
export type Verdict = 'failed' | 'passed' | 'aside' | undefined

/** The first word or mark decides, then a count, then the last word, and never what stands between them. */
export function verdictOf(line: string): Verdict {
  if (PROGRESS_RE.test(line)) return 'aside'
  if (line.length > LONGEST_READ) return undefined
  if (NEAR_RE.test(line)) return 'aside'
  const mark = FIRST_RE.exec(line) ?? (failuresIn(line) > 0 ? undefined : LAST_RE.exec(line))
  if (mark) return mark.groups!['failed'] ? 'failed' : 'passed'
  return failuresIn(line) > 0 || tellsReason(line) ? 'failed' : undefined
}

export function isAside(line: string): boolean {
  return ['passed', 'aside'].includes(verdictOf(line) ?? '')
}

const countIn = (line: string, counts: RegExp): number =>
  line.length > LONGEST_READ ? 0 : (line.match(counts) ?? []).reduce((sum, one) => sum + Number(/\d+/.exec(one)), 0)

/** How many failures a line counts. */
export const failuresIn = (line: string): number => countIn(line, FAILURES_RE)
export const testsIn = (line: string): number => countIn(line, TESTS_RE)

/** What a line says has failed. */
export function failedName(line: string): string {
  const mark = line.length > LONGEST_READ || line.match(FAILURES_RE) ? undefined : FIRST_RE.exec(line)
  return mark?.groups!['failed'] ? line.slice(mark[0].length).split(' - ')[0]! : ''
}

export function tellsReason(line: string): boolean {
  return MESSAGE_RE.test(line)
}
