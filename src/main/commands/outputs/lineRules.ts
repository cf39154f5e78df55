/** How the failures of one tool are found in its output. `Section` names the parts of the output that rules tell apart. */
export interface ToolOutput<Section extends string> {
  readonly isOf: (lines: readonly string[]) => boolean
  /** Everything before the first such line is only progress. */
  readonly begin?: RegExp
  /** Where the output starts. */
  readonly start: Section
  /** The first rule that fits a line decides. A line without one is left out. */
  readonly rules: readonly LineRule<Section>[]
  /** How many stack frames of the project stay, for each failure. */
  readonly maxFrames?: number
  readonly maxHeld?: number
}

interface LineRule<Section extends string> {
  /** The sections in which the rule holds. Absent: everywhere. */
  readonly in?: readonly Section[]
  /** What the line must match. Absent: any line. */
  readonly line?: RegExp
  /** What it must match besides. */
  readonly also?: RegExp
  /** Absent: the line is left out. */
  readonly keep?: 'whole' | 'trimmed' | 'frame'
  /** The section that starts here. */
  readonly enter?: Section
  /** A new failure starts: frames are counted anew. */
  readonly newFailure?: true
  /** Lines are held back until a later one tells whether they matter: held lines then go before or after that one. */
  readonly held?: 'add' | 'forget' | 'before' | 'after'
}

/** The lines of a tool's output that tell what failed. */
export function failureLines(tool: ToolOutput<string>, lines: readonly string[]): readonly string[] {
  const kept: string[] = []
  let held: string[] = []
  let section = tool.start
  let frames = 0
  const { begin, maxFrames = Infinity, maxHeld = 0 } = tool
  const first = begin ? lines.findIndex((line) => begin.test(line)) : 0
  for (const line of lines.slice(Math.max(0, first))) {
    const rule = tool.rules.find((candidate) => fits(candidate, line, section))
    if (!rule) continue
    section = rule.enter ?? section
    if (rule.newFailure) frames = 0
    if (rule.held === 'before') kept.push(...held)
    if (rule.keep === 'frame') {
      frames += 1
      if (frames <= maxFrames) kept.push(line)
    } else if (rule.keep) kept.push(rule.keep === 'trimmed' ? line.trim() : line)
    if (rule.held === 'after') kept.push(...held)
    if (rule.held === 'add') held = [...held, line].slice(-maxHeld)
    else if (rule.held) held = []
  }
  return kept
}

function fits(rule: LineRule<string>, line: string, section: string): boolean {
  return (rule.in?.includes(section) ?? true) && (rule.line?.test(line) ?? true) && (rule.also?.test(line) ?? true)
}

/** Lines that mean something each time: indented and short ones, pieces of diffs and sources, and what an assertion says. */
const REPEATABLE_RE = /^(?:\s|.{1,4}$|[-+|>]\s|\d+\s*\||(?:Expected|Received|AssertionError|Error|Failure|Failed):)/i

/** Leaves out repeated lines and all but one of several blank ones. */
export function dedupeLines(lines: readonly string[]): readonly string[] {
  const seen = new Set<string>()
  const kept: string[] = []
  let afterText = false
  for (const line of lines.map((text) => text.trimEnd())) {
    if (line === '' ? afterText : REPEATABLE_RE.test(line) || !seen.has(line)) kept.push(line)
    seen.add(line)
    afterText = line !== ''
  }
  return kept.slice(0, kept.findLastIndex((line) => line !== '') + 1)
}
