/*
 * Compares what a check prints in a task's worktree with what it prints in the base one, and
 * expects only the failures that the base run lacks, or an empty string when there are none. The
 * first tables edit or extend one base output, TOOLS then prints modelled runs in the formats of
 * many tools, and the last tests cover shared headings, very long lines, crashes and silent
 * checks. The cases pull in opposite directions: changed timings, counts and places must not
 * matter, while a changed number in a test's name must.
 */
import { describe, expect, test } from 'vitest'
import { type FailedRun, ownFailures } from './ownFailures.ts'

const run = (cwd: string, printed: string): FailedRun => ({ cwd, printed, exitCode: 1, status: 'failed' })
/**
 * The two directories have different names, so a path that a tool prints differs between the runs
 * without being a failure. The Vitest rows rely on this.
 */
const withTask = (printed: string): FailedRun => run('/shop/.kivo/worktrees/1a2b3c-d', printed)
const without = (printed: string): FailedRun => run('/shop/.kivo/worktrees/1a2b-base', printed)

/**
 * Used by two tables. Its failing test_case_1 matters in the second one, where test_case_2 must
 * still count as new although only a digit in the name differs.
 */
const PYTEST = `.FF.                                                                     [100%]
=================================== FAILURES ===================================
___________________________________ test_old ___________________________________

    def test_old():
>       assert old() == 2
E       assert 1 == 2

test_shop.py:4: AssertionError
=========================== short test summary info ============================
FAILED test_shop.py::test_old - assert 1 == 2
FAILED test_shop.py::test_case_1 - assert 1 == 3
2 failed, 2 passed in 0.08s`

/**
 * Full of things that change from run to run: the worktree's path, a clock time, durations, and
 * numbered source lines around the failure. The path is the one that `without` uses, and an edit
 * below swaps it for the task's.
 */
const VITEST = ` RUN  v3.2.4 /shop/.kivo/worktrees/1a2b-base
 ✓ fine.test.js (1 test) 2ms
 ❯ shop.test.js (2 tests | 1 failed) 9ms
   × shop > old 6ms
     → expected 1 to be 2 // Object.is equality
 FAIL  shop.test.js > shop > old
AssertionError: expected 1 to be 2 // Object.is equality
 ❯ shop.test.js:5:34
      4| describe('shop', () => {
      5|   test('old', () => { expect(old()).toBe(2) })
       |                                     ^
 Tests  1 failed | 2 passed (3)
   Start at  20:46:51
   Duration  412ms (transform 38ms)`

/**
 * The list is printed as a diff with shortened counts, so two more entries on both sides change
 * …(3) to …(5) and …(4) to …(6) and add lines, while the one missing entry stays the same.
 */
const GROWING = ` FAIL  texts.test.js > ja has all texts
AssertionError: expected [ 'close', …(3) ] to deeply equal [ 'close', …(4) ]
  [
    "close",
-   "name",
    "save",
    "search",
  ]
 Tests  1 failed | 5 passed (6)`

// Each row holds a name, the base output and pairs of texts to replace. The task's output is made
// from the base by these pairs, so a row describes just what differs between the runs.
test.each([
  [
    'more entries in a list in which one was missing before',
    GROWING,
    [
      ['…(3)', '…(5)'],
      ['…(4)', '…(6)'],
      ['"save",\n    "search"', '"open",\n    "print"'],
    ],
  ],
  [
    'a comment and a test that passes, with pytest',
    PYTEST,
    [
      ['.FF.', '..FF.'],
      ['py:4', 'py:7'],
      ['0.08', '0.11'],
      ['2 passed', '3 passed'],
    ],
  ],
  [
    'the same with vitest',
    VITEST,
    [
      ['1a2b-base', '1a2b3c-d'],
      ['   × shop', '   ✓ shop > returns an error 1ms\n   × shop'],
      ['      4| describe', "      4|   test('returns an error', () => {})"],
      ['2 passed (3)', '3 passed (4)'],
      ['20:46:51', '20:47:09'],
      ['412ms', '1.07s'],
    ],
  ],
  [
    'a Go test that passes, beside packages of a workspace',
    '--- FAIL: TestOld (0.00s)\napi test: FAIL old.test.js',
    [['--- FAIL', '=== RUN   TestNew\n--- PASS: TestNew (0.00s)\napi test:   ✓ fails at night 2ms\n--- FAIL']],
  ],
  [
    'a test that passes in a file of others, with pytest',
    'test_shop.py .F.F.    [100%]\n=== 2 failed, 9 passed in 0.69s ===',
    [
      ['.F.F.', '.F..F.'],
      ['=== 2', '== 2'],
      ['9 passed', '10 passed'],
    ],
  ],
  [
    'a test that passes in RSpec’s list',
    'Shop\n  old (FAILED - 1)\n\nFailures:\n\n  1) Shop old',
    [['Shop\n', 'Shop\n  returns an error\n']],
  ],
  ['another value where a test fails anyway', 'FAILED shop.py::test_old - assert 1 == 3', [['1 ==', '2 ==']]],
  [
    'the first test that passes, and the lines that it covers',
    'FAILED test_shop.py::test_old - assert 1 == 2\nshop.py  4  1  75%  3\n=== 1 failed in 0.03s ===',
    [
      ['1  75%  3', '0  100%'],
      ['1 failed', '1 failed, 1 passed'],
    ],
  ],
  [
    'more coverage, where too little was covered before',
    'ERROR: Coverage for functions (90%) does not meet global threshold (100%)',
    [['90%', '90.9%']],
  ],
  [
    'what a test logs, with Jest',
    'FAIL shop.test.js\n  ● shop › old\nTests: 1 failed, 1 total',
    [['  ● shop', '  ● Console\n\n    console.log\n      charging the card\n\n  ● shop']],
  ],
  ['a test that takes longer, with Jest', '  ✕ old (1 ms)', [[' (1 ms)', '']]],
  [
    'another measurement',
    'FAIL scaling: speedup 1.83 on 8 cores, wanted 3.50\nFAIL means: difference 3.21E+02',
    [
      ['1.83', '0.97'],
      ['3.21E+02', '1.4E-3'],
    ],
  ],
  [
    'another place in the order, with Node',
    'not ok 1 - old\n  stack: |-\n    Test.run (node:internal/test_runner/test:1047:25)\n# fail 1',
    [['Test.run', 'startSubtestAfterBootstrap']],
  ],
  ['a random name', 'ENOENT: /tmp/build-x81kd/lock', [['x81kd', '0ffq2']]],
  [
    'one more package where none is installed',
    "bundler.rb:48:in `specs': Could not find rails-7.1.3, puma-6.4.2 in locally installed gems (Bundler::GemNotFound)",
    [['rails', 'money-1.0, rails']],
  ],
] as const)('no failure comes with %s', (_, printed, edits) => {
  // The pairs apply one after another and to every occurrence, so a later pair also sees what an
  // earlier one has put in. Choose texts that are specific enough: `=== 2` in the second pytest
  // row touches just the summary line.
  const changed = edits.reduce((text, [from, to]) => text.replaceAll(from, to), printed as string)
  // Without this, a row whose texts are not found would compare an output with itself and pass
  // while testing nothing.
  expect(changed).not.toBe(printed)
  expect(ownFailures(withTask(changed), without(printed))).toBe('')
})

// Here each row holds a name, the base output and one line that the task adds at the end. Many of
// these lines closely resemble an old one, such as the same compiler message for b.ts instead of
// a.ts.
test.each([
  ['a numbered sibling of a test that fails anyway', PYTEST, 'FAILED test_shop.py::test_case_2 - assert 9 == 8'],
  ['one in capitals', 'FAIL: ORDERS', 'FAIL: TOTAL'],
  ['one in a table', ' 15 | ERROR | [x] Line indented incorrectly', ' 20 | ERROR | [x] Line indented incorrectly'],
  ['one that only has a file’s name', 'b.go', 'a.go'],
  ['one in another alphabet', 'Ошибка: нет модуля', '计算总价 不对'],
  [
    'one in a program that has failed before',
    '1/1 Test #1: unit ....***Failed    0.01 sec\nold total: 3 wanted\n1 tests failed out of 1',
    'orders: 2 wanted',
  ],
  [
    'a warning where none may be',
    '  2:32  warning  Expected === instead of ==  eqeqeq\n✖ 1 problem (0 errors, 1 warning)',
    '  2:34  warning  Unexpected var  no-var',
  ],
  [
    'tests that cover too little',
    'FAIL shop.test.js\n  ✕ old (2 ms)\nTests: 1 failed, 3 total',
    'Jest: Coverage for lines (33.33%) does not meet "global" threshold (60%)',
  ],
  [
    'what a compiler says beside a test',
    '--- FAIL: TestOld (0.00s)\n./a.go:5:9: undefined: total',
    './b.go:5:9: undefined: orders',
  ],
  [
    'the same failure in another place',
    "a.ts(1,1): error TS2304: Cannot find name 'x'.",
    "b.ts(1,1): error TS2304: Cannot find name 'x'.",
  ],
])('a new failure is found: %s', (_, printed, added) => {
  // The result must be exactly the added line, so a repeated old failure would fail the test just
  // as a missed new one would.
  expect(ownFailures(withTask(`${printed}\n${added}`), without(printed))).toBe(added)
})

// Both runs have one failure, so counting failures can't tell them apart. Only the number within
// the name or path does.
test.each([
  ['FAILED test_shop.py::test_total[10] - assert 9 == 10', '[10]', '[25]'],
  ['--- FAIL: TestCase1 (0.00s)', 'Case1', 'Case2'],
  ['test tests::case_1 ... FAILED', 'case_1', 'case_2'],
  ['✕ returns 404 (2 ms)', '404', '400'],
  ['1) Shop returns 404', '404', '400'],
  ['not ok 3 - returns 404', '404', '400'],
  ['src/v1.ts(1,1): error TS2304: No x', 'v1', 'v2'],
])('a task that mends one test and breaks its numbered sibling has broken it: %s', (line, from, to) => {
  // A string pattern replaces the first occurrence only. `test_total[10] - assert 9 == 10` becomes
  // `test_total[25] - assert 9 == 10`, with the message untouched.
  const broken = line.replace(from, to)
  expect(ownFailures(withTask(broken), without(line))).toBe(broken)
})

/**
 * Only names are given. The printers derive totals, timings and line numbers from how many there
 * are, so one more passing test also changes lines that have nothing to do with it.
 */
interface Run {
  readonly passed: readonly string[]
  readonly failed: readonly string[]
}

/** What tools print of a run that fails, shortened: each says in its own way which tests have failed, and which have passed. */
const TOOLS: Readonly<Record<string, (run: Run) => string>> = {
  // The last line changes its shape and not just its figures: two passing tests give 728ms and
  // 62%, three give 738ms, 63% and an additional import share.
  Vitest: ({ passed, failed }) => `
 ❯ shop.test.js (${passed.length + failed.length} tests | ${failed.length} failed) 34ms
${passed.map((name) => `   ✓ ${name} 9ms`).join('\n')}
${failed.map((name) => `   × ${name} 14ms\n FAIL  shop.test.js > ${name}\nAssertionError: expected 2 to be 3`).join('\n')}
   Duration  7${passed.length}8ms (transform ${60 + passed.length}%, tests 26%, ${passed.length > 2 ? 'import 9%, ' : ''}worker 5%)`,
  'Mocha’s dots': ({ passed, failed }) => `
  ${'.'.repeat(passed.length)}${'!'.repeat(failed.length)}

  ${passed.length} passing (13ms)
  ${failed.length} failing

${failed.map((name, index) => `  ${index + 1}) shop\n       ${name}:\n\n      AssertionError [ERR_ASSERTION]: 2 == 3`).join('\n')}`,
  // Passing tests leave only a dot here, so their names can't be found in either run.
  uvu: ({ passed, failed }) => `
 shop  ${'• '.repeat(passed.length)}${'✘ '.repeat(failed.length)}  (${passed.length} / ${passed.length + failed.length})
${failed.map((name) => `   FAIL  shop  "${name}"\n    Expected values to be strictly equal:  (is)`).join('\n')}`,
  // The result lines read the same for every test apart from their number. The name stands in the
  // `#` line above, so a result means little without it.
  tape: ({ passed, failed }) => `
${passed.map((name, index) => `# ${name}\nok ${index + 1} should be strictly equal`).join('\n')}
${failed.map((name, index) => `# ${name}\nnot ok ${index + 9} should be strictly equal`).join('\n')}
# pass  ${passed.length}
# fail  ${failed.length}`,
  // Names are printed with underscores, as in test_opens_at_24h, and stand below a numbered
  // heading that says only "Failure:".
  Minitest: ({ passed, failed }) => `
${'.'.repeat(passed.length)}${'F'.repeat(failed.length)}

${failed.map((name, index) => `  ${index + 1}) Failure:\nShopTest#test_${name.replaceAll(' ', '_')} [shop_test.rb:9]:\nExpected: 3`).join('\n')}

${passed.length + failed.length} runs, ${failed.length} failures, 0 errors, 0 skips`,
  // The place is the length of the name. "opens at 12h" and "opens at 24h" both give 12, so only
  // the name tells these two apart.
  busted: ({ passed, failed }) => `
${passed.length} successes / ${failed.length} failure / 0 errors / 0 pending : 0.001042 seconds

${failed.map((name) => `Failure -> shop_spec.lua @ ${name.length}\nshop ${name}\nshop_spec.lua:6: Expected objects to be equal.`).join('\n')}`,
  'Catch2 with -s': ({ passed, failed }) => `
${passed.map((name) => `----\n${name}\n----\nshop_test.cpp:${name.length}\n....\n\nshop_test.cpp:6: PASSED:\n  REQUIRE( total("${name}") == 2 )\n`).join('\n')}
${failed.map((name) => `----\n${name}\n----\nshop_test.cpp:${name.length}\n....\n\nshop_test.cpp:9: FAILED:\n  REQUIRE( total() == 3 )\n`).join('\n')}
test cases: ${passed.length + failed.length} | ${passed.length} passed | ${failed.length} failed`,
  'ExUnit with --trace': ({ passed, failed }) => `
${[...passed, ...failed].map((name) => `  * test ${name} [L#8]\r  * test ${name} (0.00ms) [L#8]`).join('\n')}
${failed.map((name, index) => `\n  ${index + 1}) test ${name} (ShopTest)\n     test/shop_test.exs:8\n     Assertion with == failed`).join('\n')}
${passed.length + failed.length} tests, ${failed.length} failure`,
  'bats, pretty': ({ passed, failed }) => `
${passed.map((name) => `\u001B[0m\u001B[1G   ${name}\u001B[K\u001B[77G1/${passed.length}\u001B[2G\u001B[1G ✓ ${name}\u001B[K`).join('\n')}
${failed.map((name) => `\u001B[0m\u001B[1G   ${name}\u001B[K\u001B[77G1/${passed.length}\u001B[2G\u001B[1G ✗ ${name}\u001B[K`).join('\n')}`,
  // Passing tests are not named at all, and the line number given for a failure moves with their
  // count, from 2 to 3, though the failing test is the same.
  prove: ({ passed, failed }) => `
${failed.map((name) => `#   Failed test '${name}'\n#   at t/shop.t line ${passed.length}.\n#          got: '2'`).join('\n')}
t/shop.t .. Failed ${failed.length}/${passed.length + failed.length} subtests
t/shop.t (Wstat: 256 (exited 1) Tests: ${passed.length + failed.length} Failed: ${failed.length})
Result: FAIL`,
  // The RUN line is the same whether a test passes or fails. What became of it is told only by a
  // later line.
  googletest: ({ passed, failed }) => `
${passed.map((name) => `[ RUN      ] Shop.${name}\n[       OK ] Shop.${name} (0 ms)`).join('\n')}
${failed.map((name) => `[ RUN      ] Shop.${name}\nshop_test.cpp:19: Failure\n[  FAILED  ] Shop.${name} (1 ms)`).join('\n')}
[  PASSED  ] ${passed.length} tests.
[  FAILED  ] ${failed.length} test, listed below:`,
  // The wheel's sign is picked by the number of passing tests, so there may be at most three of
  // them: a fourth would print "undefined". The third also adds a duration to the shop line.
  testthat: ({ passed, failed }) => `
${'⠋⠙⠹⠸'[passed.length]} | ${failed.length}       ${passed.length} | shop
✖ | ${failed.length}       ${passed.length} | shop${passed.length > 2 ? ' [0.2s]' : ''}
${failed.map((name) => `Failure (test-shop.R:${passed.length}:3): ${name}\ntotal(1) not equal to 3.\n1/1 mismatches`).join('\n')}
Duration: 0.${passed.length} s

[ FAIL ${failed.length} | WARN 0 | SKIP 0 | PASS ${passed.length} ]
Error: Test failures`,
  // The failing test's own line changes too: its time is 0.039 with two passing tests and 0 with
  // three.
  Maven: ({ passed, failed }) => `
[ERROR] Tests run: ${passed.length + failed.length}, Failures: ${failed.length}, Errors: 0, Time elapsed: 0.${passed.length}64 s <<< FAILURE!
${failed.map((name) => `[ERROR] ${name}(ShopTest)  Time elapsed: ${passed.length > 2 ? '0' : '0.039'} s  <<< FAILURE!\njava.lang.AssertionError: expected:<2> but was:<3>`).join('\n')}`,
}

describe.each(Object.entries(TOOLS))('beside an old failure, %s', (_, print) => {
  // Prints both runs with the same tool, the task's first and the base one second, as ownFailures
  // takes them.
  const own = (run: Run, before: Run): string => ownFailures(withTask(print(run)), without(print(before)))
  // "opens at 12h" differs from the old failure "opens at 24h" by its number alone, which the
  // tests below use to swap the two.
  const passed = ['adds items', 'opens at 12h']
  const old: Run = { passed, failed: ['opens at 24h'] }

  test('blames no task for a new test that passes', () => {
    // The name contains "failed" although the test passes, so a word within a name must not be
    // taken for a result.
    const more = [...passed, 'shows failed payments']
    expect(own({ ...old, passed: more }, old)).toBe('')
    // The base run has a second failure, "closes", that the task's run lacks. Having fewer
    // failures than before must not be reported either.
    expect(own({ ...old, passed: more }, { passed, failed: ['opens at 24h', 'closes'] })).toBe('')
  })

  test('tells of a broken one', () => {
    // The name contains "passed" although the test fails. The dot in the pattern lets it match
    // both the space and Minitest's underscore.
    expect(own({ passed, failed: ['opens at 24h', 'payment passed'] }, old)).toMatch(/payment.passed/)
    // The two tests trade places, so both runs have two passes and one failure and their totals
    // agree. Only a part of the name is looked for, as each tool puts different lines around it.
    expect(own({ passed: ['adds items', 'opens at 24h'], failed: ['opens at 12h'] }, old)).toContain('12h')
  })
})

const OLD = 'Failure:\nShopTest#test_old [test/shop_test.rb:5]:\nExpected: 1\n  Actual: 2'
const NEW = 'Failure:\nShopTest#test_total [test/shop_test.rb:9]:\nExpected: 5\n  Actual: 6'

// "Failure:" also stands in the base output, so leaving out each line that was there before would
// cut the heading off the new failure. Both orders are tried, and the blank line between the
// failures is not part of the result.
test('a new failure keeps the heading that all have, wherever it stands', () => {
  expect(ownFailures(withTask(`${NEW}\n\n${OLD}`), without(OLD))).toBe(NEW)
  expect(ownFailures(withTask(`${OLD}\n\n${NEW}`), without(OLD))).toBe(NEW)
})

test('a whole report in one line is compared to its end', () => {
  // Builds a single line of about a million characters in which `last` stands almost at the very
  // end, so a comparison that stops early would miss it.
  const report = (last: string): string => `{"ms":12,"ok":[${'"test.js",'.repeat(100_000)}"x"],"failed":["old"${last}]}`
  // Replaces only the first 12, the value of "ms", so the reports differ in a timing and nothing
  // else.
  expect(ownFailures(withTask(report('').replace('12', '15')), without(report('')))).toBe('')
  expect(ownFailures(withTask(report(',"total"')), without(report('')))).toContain('"total"')
})

test('a crash after the old failure is the task’s', () => {
  const old = 'FAIL shop.test.js\n  ✕ old (2 ms)\nTests: 1 failed, 3 total'
  const crashed = `${old}\nSegmentation fault`
  // The exit code 139 takes the place of the 1 that `run` sets. The expected text is the crash
  // line alone, without the old failure above it.
  expect(ownFailures({ ...withTask(crashed), exitCode: 139 }, without(old))).toBe('Segmentation fault')
})

test('a check that prints nothing is judged by its end', () => {
  // Both runs are silent and exit with 1, so nothing sets the task's apart.
  expect(ownFailures(withTask(''), without(''))).toBe('')
  // The base run failed with a message that the task's lacks. With no output to quote, the result
  // names the exit code instead.
  expect(ownFailures(withTask(''), without('No such file: check.sh'))).toBe('Exited 1')
})
