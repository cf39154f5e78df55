import { plainText } from './extractors.ts'
import { failedName, failuresIn, isAside, tellsReason, verdictOf } from './lineVerdict.ts'

// Some tests fail only for want of something that a machine or a worktree doesn't have: a database that is off, generated code.

/** What clients say when no server answers. */
const UNREACHED_RE =
  /ECONNREFUSED|connection ?refused|(?:could ?n[o']t|can ?n?[o']t|unable to|failed to) (?:connect|reach)/i
const ADDRESS_RE = /(?<![\w./-])(?:\d+\.\d+\.\d+\.\d+|\[?::1\]?|[a-z][\w-]*):\d{2,5}\b/i
const NOT_FOUND_RE =
  /(?:Cannot find (?:module|package)|Failed to resolve import|No module named|no required module provides package) ['"]?(?:\.*\/)*([^\s'";]+)/i

/** Says that something has failed, and not why. */
const EMPTY_RE = /:$|'test failed'/
const FILE_RE = /^\S+\.\w+(?: \(.*)?$/

export interface Missing {
  /** A server's address, or whatever else is said of it, or the name of a module. */
  readonly what: string
  readonly isService: boolean
}

/** What is missing, where all tests that fail do so for want of it. Else nothing. */
export function missingIn(printed: string): readonly Missing[] {
  const lines = plainText(printed)
    .split('\n')
    .flatMap((line) => line.trim() || [])
  const missing = lines.flatMap((line) => missingBy(line) ?? [])
  const telling = lines.filter((line) => !isAside(line) && failuresIn(line) === 0)
  const hasOther = telling.some((line) => tellsReason(line) && !EMPTY_RE.test(line) && !missingBy(line))
  return hasOther || !failuresOf(lines).every(isForWant) ? [] : missing
}

function missingBy(line: string): Missing | undefined {
  const [, module] = NOT_FOUND_RE.exec(line) ?? []
  if (module !== undefined) return { what: module, isService: false }
  const [refusal] = UNREACHED_RE.exec(line) ?? []
  return refusal === undefined ? undefined : { what: ADDRESS_RE.exec(line)?.[0] ?? refusal, isService: true }
}

/** What is said of each test that fails: behind its name, or else below it. */
function failuresOf(lines: readonly string[]): readonly (readonly string[])[] {
  const failures: string[][] = []
  let below: string[] = []
  for (const line of lines) {
    const name = failedName(line).trim()
    if (name === '' || missingBy(line)) {
      if (verdictOf(line) !== 'failed' || tellsReason(line)) below.push(line)
      continue
    }
    const behind = line.slice(line.indexOf(name) + name.length)
    below = []
    // Some tools list the files, too.
    if (!FILE_RE.test(name) && !name.endsWith(':')) failures.push(behind === '' ? below : [behind])
  }
  return failures
}

/** Others have what is said of them elsewhere, or are groups of tests. */
function isForWant(said: readonly string[]): boolean {
  const telling = said.filter((line) => !isAside(line))
  return telling.length === 0 || telling.some((line) => missingBy(line) !== undefined || failuresIn(line) > 0)
}
