/*
 * Tables that pick the telling lines out of what test runners, type checkers and linters print.
 * `isOf` tells whether an output belongs to a table, and the table's rules then go by the line and
 * by a state that earlier lines have set: `in` ties a rule to states, `enter` changes the state.
 * Noise is named by rules without `keep`, which have to stand before the broader rules that would
 * keep it. `TOOL_OUTPUTS` puts the tables in order, so a loose `isOf` can take output from the
 * tables after it.
 */
import type { ToolOutput } from './lineRules.ts'

// The outputs of the common test tools, type checkers and linters. The order of the rules matters: the first one that
// fits a line decides.

const STACK_FRAME_RE = /^\s*(?:at\s|❯\s.*:\d+:\d+\s*$)/
/**
 * Takes both kinds of slashes, and wants a separator, a space or a bracket before `node_modules`,
 * so "my_node_modules/" doesn't count. A frame such as "at run (/app/node_modules/x/index.js:3:1)"
 * does.
 */
const NODE_LIBRARY_RE =
  /(?:^|[\s/\\(])node_modules[/\\]|\bnode:internal\b|\(internal\/[^)]+\)|\bprocessTicksAndRejections\b/
/**
 * Frames outside the project: "/usr/lib/ruby/3.2.0/set.rb" fits by its version folder,
 * "./spec/cart_spec.rb" doesn't. RSpec and Minitest share it.
 */
const RUBY_LIBRARY_RE = /\/\.(?:rvm|rbenv|asdf|mise)\/|\/gems\/|\/ruby\/\d+\.\d/

function someLine(pattern: RegExp): (lines: readonly string[]) => boolean {
  // The patterns are used again and again, so they must not have the flag `g` or `y`: `test` would
  // then go on from where the last match ended and miss lines.
  return (lines) => lines.some((line) => pattern.test(line))
}

/**
 * A log line such as "    a_test.go:12: want 1" comes before its result, so it is held: "---
 * FAIL:" takes it along, "--- PASS:" or the next top-level "=== RUN" forgets it. The rule for
 * names with a slash must stay first, or a subtest would make its parent's log forgotten. In a
 * panic, frames in `runtime/` and `testing/` are matched before the rule that keeps other Go
 * frames.
 */
const GO_TEST: ToolOutput<'outside' | 'block' | 'panic' | 'goroutine'> = {
  isOf: someLine(/^(?:--- FAIL:\s|FAIL\t\S|panic:)/),
  start: 'outside',
  maxFrames: 6,
  maxHeld: 50,
  rules: [
    // What a test has logged before its subtests still counts.
    { line: /^===\s*(?:RUN|PAUSE|CONT)\s+\S+\//, enter: 'outside' },
    { line: /^===\s*(?:RUN|PAUSE|CONT)\s/, held: 'forget', enter: 'outside' },
    { line: /^--- (?:PASS|SKIP):\s/, in: ['block'], held: 'forget', enter: 'outside' },
    { line: /^--- (?:PASS|SKIP):\s/, held: 'forget' },
    { line: /^(?:ok|\?)\s+\S|^\s*PASS\s*$/, held: 'forget', enter: 'outside' },
    // With -v a test's log precedes its result.
    { line: /^--- FAIL:\s/, keep: 'whole', held: 'after', enter: 'block' },
    { line: /^panic:/, keep: 'whole', enter: 'panic', newFailure: true },
    // The heading of a package that doesn't build.
    { line: /^#\s+\S/, keep: 'whole', enter: 'block' },
    { line: /^FAIL\t\S/, keep: 'whole', enter: 'outside' },
    { in: ['goroutine'], line: /^\s*$/, enter: 'outside' },
    { in: ['panic'], line: /^\s*$/ },
    { in: ['panic', 'goroutine'], line: /^goroutine \d+ /, keep: 'whole', enter: 'goroutine' },
    { in: ['panic', 'goroutine'], line: /(?:^|[\s/\\])(?:runtime|testing)\/[^/\s]+\.go:\d/ },
    { in: ['panic', 'goroutine'], line: /\.go:\d/, keep: 'frame' },
    { in: ['panic', 'goroutine'], keep: 'whole' },
    { in: ['block'], line: /^(?:\s|\S+\.go:\d+:)/, keep: 'whole' },
    { in: ['block'], enter: 'outside' },
    { line: /^(?:\s+\S+\.go:\d+:|\s{4,}\S)/, held: 'add' },
  ],
}

/**
 * An absolute path into installed packages switches to `library`, where the source lines that
 * follow fit no rule that keeps them. An "E" or ">" line, or a place such as "app/cart.py:12:",
 * leads back to `report`. The `also` pattern is for relative paths like
 * "venv/lib/python3.11/site-packages/x.py:3:", which the rule for absolute ones doesn't catch.
 */
const PYTEST: ToolOutput<'outside' | 'report' | 'library' | 'summary'> = {
  isOf: someLine(/^\s*=+\s*(?:FAILURES|ERRORS|short test summary info)\s*=+\s*$|^FAILED\s+\S+::\S/i),
  start: 'outside',
  rules: [
    { line: /^\s*=+\s*(?:FAILURES|ERRORS)\s*=+\s*$/i, keep: 'trimmed', enter: 'report' },
    { line: /^\s*=+\s*short test summary info\s*=+\s*$/i, keep: 'trimmed', enter: 'summary' },
    { line: /^\s*(?:=+\s*warnings summary\s*=+\s*$|-- Docs:)/i, enter: 'outside' },
    { line: /^\s*=+\s*\d+\s+(?:failed|error).*=\s*$/i, keep: 'trimmed', enter: 'outside' },
    { in: ['report', 'library'], line: /^\s*_{3,}\s.*\s_{3,}\s*$/, keep: 'trimmed', enter: 'report' },
    { in: ['report', 'library'], line: /^\s*_ _ _ /, enter: 'report' },
    {
      in: ['report', 'library'],
      line: /^\s*(?:\/|[A-Za-z]:\\).*(?:site-packages|dist-packages|lib\/python\d)/,
      enter: 'library',
    },
    {
      in: ['library'],
      line: /^\s*(?:[E>]\s+\S|\S+\.py:\d+:)/,
      also: /^(?!.*(?:site|dist)-packages)/,
      keep: 'whole',
      enter: 'report',
    },
    { in: ['report'], keep: 'whole' },
    { in: ['summary'], line: /^\s*(?:FAILED|ERROR)\s+\S/, keep: 'trimmed' },
    { in: ['outside'], line: /^\s*(?:FAILED|ERROR)\s+\S|^E\s/, keep: 'whole' },
  ],
}

/**
 * A number in brackets may stand between the thread's name and "panicked", as in "thread 'main'
 * (4711) panicked at src/lib.rs:9:5:".
 */
const CARGO_PANIC_RE = /^thread '.*' (?:\(\d+\) )?panicked at /

/**
 * Outside `failures`, "test a::b ... FAILED" fits no rule; the name is kept from the list below
 * "failures:". The rules for progress and passed tests come first, since in `failures` the last
 * rule keeps whatever is left.
 */
const CARGO_TEST: ToolOutput<'outside' | 'failures'> = {
  // A program that panics outside a test prints neither a list of failures nor a result, so the
  // panic alone is enough.
  isOf: (lines) => someLine(/^\s*failures:\s*$|^test result:\s+FAILED\./)(lines) || someLine(CARGO_PANIC_RE)(lines),
  start: 'outside',
  rules: [
    { line: /^\s*(?:Compiling|Checking|Finished|Running|Doc-tests)\s+\S/ },
    { line: /^\s*test\s+\S+\s+\.\.\.\s+(?:ok|ignored)\s*$/ },
    { line: /^\s*running\s+\d+\s+tests?\s*$/ },
    { line: /^\s*failures:\s*$/, keep: 'whole', enter: 'failures' },
    { line: /^\s*test result:\s+FAILED\./, keep: 'whole', enter: 'outside' },
    { line: CARGO_PANIC_RE, keep: 'whole', enter: 'failures' },
    { in: ['failures'], keep: 'whole' },
  ],
}

/**
 * An error keeps its arrow, its numbered source lines, its notes and blank lines. Any other line,
 * such as "warning: unused", ends it; otherwise the warning's own "-->" and "|" lines would be
 * kept as well.
 */
const CARGO_BUILD: ToolOutput<'outside' | 'error'> = {
  isOf: someLine(/^error(?:\[E\d+\])?:/),
  start: 'outside',
  rules: [
    { line: /^error(?:\[E\d+\])?:/, keep: 'whole', enter: 'error' },
    { in: ['error'], line: /^\s*(?:$|-->|\d*\s*\||= note:|= help:|help:)/, keep: 'whole' },
    { in: ['error'], enter: 'outside' },
  ],
}

/**
 * The line "3 examples, 1 failure" closes the list, and "Failed examples:" opens it again for the
 * commands below. Frames in libraries must be matched before the rule that keeps frames.
 */
const RSPEC: ToolOutput<'outside' | 'failures'> = {
  isOf: someLine(/^\s*(?:Failures|Failed examples):\s*$/),
  start: 'outside',
  maxFrames: 5,
  rules: [
    { line: /^\s*(?:Failures|Failed examples):\s*$/, keep: 'trimmed', enter: 'failures', newFailure: true },
    { line: /^\s*\d+\s+examples?,\s+\d+\s+failures?/, keep: 'trimmed', enter: 'outside' },
    { line: /^\s*Finished in / },
    { in: ['failures'], line: /^\s*#\s+\S+:\d+:in\s/, also: RUBY_LIBRARY_RE },
    { in: ['failures'], line: /^\s*#\s+\S+:\d+:in\s/, keep: 'frame' },
    { in: ['failures'], line: /^\s*\d+\)\s/, keep: 'whole', newFailure: true },
    { in: ['failures'], keep: 'whole' },
  ],
}

/**
 * Either numbered, as in "1) Failure:", or the word alone on its line. "Error: add is wrong"
 * doesn't fit, nor does RSpec's "Failure/Error:".
 */
const MINITEST_FAILURE_RE = /^\s*(?:\d+\)\s+(?:Failure|Error):|(?:Failure|Error):\s*$)/

const MINITEST: ToolOutput<'outside' | 'failures'> = {
  isOf: someLine(MINITEST_FAILURE_RE),
  start: 'outside',
  maxFrames: 5,
  rules: [
    { line: MINITEST_FAILURE_RE, keep: 'whole', enter: 'failures', newFailure: true },
    { line: /^\s*\d+\s+runs?,\s+\d+\s+assertions?/, keep: 'trimmed', enter: 'outside' },
    { in: ['failures'], line: /^\s+\S+\.rb:\d+:in\s/, also: RUBY_LIBRARY_RE },
    { in: ['failures'], line: /^\s+\S+\.rb:\d+:in\s/, keep: 'frame' },
    { in: ['failures'], keep: 'whole' },
  ],
}

/**
 * The bar before the words is required, so a log that merely mentions "Failed Tests" isn't taken
 * for the heading.
 */
const VITEST_HEADING_RE = /⎯\s*(?:Failed Tests|Failed Suites|Unhandled Errors)\b/

/** Vitest and Jest. */
const VITEST_JEST: ToolOutput<'outside' | 'failure'> = {
  // A cross alone isn't enough: the summary "× 2 problems (" that the ESLint rules look for starts
  // with one too, and this table is asked before that one. It needs a second line with a word
  // typical of assertions or totals.
  isOf: (lines) =>
    someLine(/^\s*(?:FAIL +\S|●\s)/)(lines) ||
    someLine(VITEST_HEADING_RE)(lines) ||
    (someLine(/^\s*[×✗]\s+\S/)(lines) && someLine(/AssertionError|Expected|Received|Test Files|Test Suites/i)(lines)),
  begin: VITEST_HEADING_RE,
  start: 'outside',
  maxFrames: 5,
  rules: [
    { line: /^\s*PASS\s+\S/, enter: 'outside' },
    { line: /^\s*(?:[✓√↓]\s|RUN\s+v|RERUN\b|stdout\s+\|)/ },
    { line: VITEST_HEADING_RE, enter: 'failure', newFailure: true },
    { line: /^\s*⎯+\[\d+\/\d+\]⎯+\s*$/, newFailure: true },
    { line: /^\s*⎯{6,}\s*$/ },
    { line: /^\s*(?:FAIL\s+\S|●\s|[×✗]\s+\S)/, keep: 'whole', enter: 'failure', newFailure: true },
    { line: /^\s*(?:Test Files|Test Suites|Tests|Errors|Snapshots):?\s.*\bfailed\b/i, keep: 'whole' },
    {
      line: /^\s*(?:Start at|Duration|Time|Ran all test suites|Snapshots:|Test Files\s+\d+\s+passed)/,
      enter: 'outside',
    },
    { in: ['failure'], line: STACK_FRAME_RE, also: NODE_LIBRARY_RE },
    { in: ['failure'], line: STACK_FRAME_RE, keep: 'frame' },
    { in: ['failure'], line: /^\s*(?:console\.(?:log|info|debug)|Watch Usage)/ },
    { in: ['failure'], keep: 'whole' },
  ],
}

/**
 * Not tied to the start of the line, because a place usually comes first: "src/a.ts(3,5): error
 * TS2322:".
 */
const TSC_ERROR_RE = /\berror TS\d+:/

/**
 * Details are indented by two spaces or more. The first line that isn't, even a blank one, ends
 * the error, and indented lines after it are no longer kept.
 */
const TSC: ToolOutput<'outside' | 'error'> = {
  isOf: someLine(TSC_ERROR_RE),
  start: 'outside',
  rules: [
    { line: TSC_ERROR_RE, keep: 'whole', enter: 'error' },
    { in: ['error'], line: /^\s{2,}\S/, keep: 'whole' },
    { in: ['error'], enter: 'outside' },
  ],
}

const ESLINT_ERROR_RE = /^\s*\d+:\d+\s+error\s/
/**
 * Here the file stands in the same line, so unlike the other format it needs no held path.
 */
const ESLINT_COMPACT_RE = /:\s+line\s+\d+,\s+col\s+\d+,\s+Error\s+-/

/**
 * A path is held until an error below it needs it. The blank line after a file forgets the path,
 * so a file with warnings alone doesn't lend its name to the next. Compact errors may contain a
 * slash, so their rule must come before the one for paths.
 */
const ESLINT: ToolOutput<'all'> = {
  // Only errors count: a run with nothing but warnings isn't recognised, even with its line of
  // totals.
  isOf: (lines) => someLine(ESLINT_ERROR_RE)(lines) || someLine(ESLINT_COMPACT_RE)(lines),
  start: 'all',
  maxHeld: 1,
  rules: [
    { line: /^\s*$/, held: 'forget' },
    { line: ESLINT_COMPACT_RE, keep: 'whole' },
    { line: ESLINT_ERROR_RE, keep: 'whole', held: 'before' },
    { line: /^\s*[✖×]\s+\d+\s+problems?\s+\(/, keep: 'trimmed' },
    // The file that the next errors are in.
    { line: /^(?!\s)(?:.*[/\\]|.*\.[cm]?[jt]sx?\s*$)/, held: 'add' },
  ],
}

/** Output that several of them would take goes to the first. */
export const TOOL_OUTPUTS: readonly ToolOutput<string>[] = [
  GO_TEST,
  PYTEST,
  CARGO_TEST,
  CARGO_BUILD,
  RSPEC,
  MINITEST,
  VITEST_JEST,
  TSC,
  ESLINT,
]
