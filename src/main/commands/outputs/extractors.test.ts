import { describe, expect, it } from 'vitest'
import { extractFailureDetails, extractPassSummary } from './extractors.ts'
import { clipExcerpt, stripAnsi, summarizeFailure } from './failureExcerpt.ts'

// Shortened outputs of the real tools. In a failing one, the lines that must stay begin with "+"; the rest must go.

const FAILURES: Readonly<Record<string, string>> = {
  vitest: `
  RUN  v4.1.12 /app
  ❯ sum.test.js (3 tests | 2 failed) 12ms
    × adds 8ms
 ⎯⎯⎯⎯⎯⎯⎯ Failed Tests 2 ⎯⎯⎯⎯⎯⎯⎯
+ FAIL  sum.test.js > adds
+AssertionError: expected 3 to be 4
+ ❯ sum.test.js:4:47
 ⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯[1/2]⎯
+ FAIL  sum.test.js > throws
+Error: boom
+ ❯ deep sum.js:2:1
  ❯ run node_modules/lib/index.js:1:1
+ ❯ deep sum.js:2:2
+ ❯ deep sum.js:2:3
+ ❯ deep sum.js:2:4
+ ❯ deep sum.js:2:5
  ❯ deep sum.js:2:6
 ⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯⎯[2/2]⎯
+      Tests  2 failed | 1 passed (3)
    Duration  318ms`,
  jest: `
   console.log
     hello
+FAIL ./sum.test.js
   ✓ ok (14 ms)
+  ● bad
+    Received: 1
+      at Object.toEqual (sum.test.js:3:36)
       at new Promise (<anonymous>) (node:internal/process:1:1)
+Tests:       1 failed, 1 passed, 2 total
 Time:        0.474 s
 Ran all test suites.`,
  pytest: `
 .F                                   [100%]
+================ FAILURES ================
+________________ test_load _______________
+    def test_load():
+>       json.loads("{")
+test_a.py:7:
 _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _ _
 /usr/lib/python3.11/json/__init__.py:346: in loads
     return _default_decoder.decode(s)
+E   json.decoder.JSONDecodeError: Expecting property name
 ============= warnings summary =============
 test_a.py::test_warn
+========= short test summary info ==========
+FAILED test_a.py::test_load - json.decoder.JSONDecodeError
 1 failed, 1 passed in 1.40s`,
  'go test -v': `
 === RUN   TestFine
     sum_test.go:3: a log that nobody needs
 --- PASS: TestFine (0.00s)
 === RUN   TestAdd
 === RUN   TestAdd/sub
+--- FAIL: TestAdd (0.00s)
+    --- FAIL: TestAdd/sub (0.00s)
 FAIL
+FAIL	example.com/demo/bad	0.022s`,
  'go panic': `
+panic: assignment to entry in nil map [recovered]
 
+goroutine 6 [running]:
+testing.tRunner.func1()
 	/usr/lib/go/src/testing/testing.go:1399 +0x39f
+example.com/demo.deep(0x0)
+	/app/sum_test.go:3 +0x38
+FAIL	example.com/demo	0.046s
 ok  	example.com/other	(cached)`,
  'cargo test': `
    Compiling demo v0.1.0 (/app)
 running 2 tests
 test tests::zero ... ok
+failures:
+---- tests::adds stdout ----
+thread 'tests::adds' (28563) panicked at src/lib.rs:5:25:
+  left: -1
+test result: FAILED. 1 passed; 1 failed; 0 ignored; 0 measured; 0 filtered out
 error: test failed, to rerun pass \`--lib\``,
  'cargo check': `
 warning: unused variable
+error[E0277]: cannot add \`&str\` to \`i32\`
+ --> src/lib.rs:1:39
+1 | a + "x"
+  |   ^ no implementation
 For more information about this error, try \`rustc --explain E0277\`.`,
  rspec: `
 .F
+Failures:
+  1) adding fails
+     Failure/Error: it("fails") { expect(2).to eq 3 }
+     # ./sum_spec.rb:3:in \`block'
      # /usr/lib/ruby/gems/3.1.0/gems/rspec-core/example.rb:1:in \`run'
 Finished in 0.02552 seconds
+3 examples, 1 failure`,
  minitest: `
 Run options: --seed 28325
 E.
+  1) Error:
+SumTest#test_err:
+RuntimeError: boom
+    sum.rb:3:in \`deep'
     /home/me/.rbenv/versions/3.1.0/lib/x.rb:3:in \`run'
+3 runs, 2 assertions, 0 failures, 1 errors, 0 skips`,
  tsc: `
 > tsc --noEmit
+a.ts(2,14): error TS2322: Type 'A' is not assignable to type 'B'.
+  Types of parameters 'o' and 'o' are incompatible.
 Found 1 error.`,
  eslint: `
+/app/src/a.js
+  1:1   error  'foo' is not defined  no-undef
   1:9   warning  'x' is never used  no-unused-vars
+  1:14  error  Expected '==='        eqeqeq
 
 /app/src/warn.js
   1:7  warning  'x' is never used  no-unused-vars
 
+✖ 4 problems (2 errors, 2 warnings)`,
}

describe('extractFailureDetails', () => {
  it.each(Object.entries(FAILURES))('keeps what failed of %s', (_, marked) => {
    const lines = marked.split('\n').slice(1)
    const output = lines.map((line) => line.slice(1)).join('\r\n')
    const kept = lines.filter((line) => line.startsWith('+')).map((line) => line.slice(1))
    expect(extractFailureDetails(output).split('\n')).toEqual(kept)
  })

  it('keeps a Go test’s own log when subtests follow it', () => {
    const output = '=== RUN   TestAdd\n    a_test.go:4: got -1\n=== RUN   TestAdd/sub\n--- FAIL: TestAdd (0.00s)\n'
    expect(extractFailureDetails(output)).toBe('--- FAIL: TestAdd (0.00s)\n    a_test.go:4: got -1')
  })

  it('sums up the output of tools that it does not know', () => {
    const output = Array.from({ length: 100 }, (_, index) => `line ${index + 1}${index === 19 ? ' error' : ''}`)
    const expected = [...output.slice(18, 21), ...output.slice(60)].join('\n')
    expect(extractFailureDetails(output.join('\n'))).toBe(expected)
  })
})

it.each([
  ['Vitest', ' Test Files  1 passed (1)\n      Tests  1 passed | 4 skipped (5)\n', 'Tests 1 passed | 4 skipped (5)'],
  ['Jest', 'Tests:       3 skipped, 1 passed, 4 total\nTime: 1 s', 'Tests: 3 skipped, 1 passed, 4 total'],
  ['pytest', '=== 1 passed, 3 deselected in 1.46s ===\n', '1 passed, 3 deselected in 1.46s'],
  ['Go', 'ok  \texample.com/a\t0.06s\nok  \texample.com/b\t(cached)\n', '2 packages ok'],
  [
    'Cargo',
    'test result: ok. 2 passed; 0 failed; 1 ignored; 0 measured\ntest result: ok. 3 passed; 0 failed; 0 ignored; 0',
    '5 passed, 1 ignored',
  ],
  ['RSpec', 'Finished in 1 s\n1 example, 0 failures\n', '1 example, 0 failures'],
  [
    'Minitest',
    '1 runs, 1 assertions, 0 failures, 0 errors, 0 skips',
    '1 runs, 1 assertions, 0 failures, 0 errors, 0 skips',
  ],
  ['TAP', 'ok 1 - a\nok 2 - b\n1..2\n# tests 2\n# pass 2\n# fail 0\n', '2/2 passed'],
  ['another tool', 'Done in 3 s', ''],
])('sums up a passing run of %s', (_, output, summary) => {
  expect(extractPassSummary(output)).toBe(summary)
})

describe('excerpts', () => {
  it('keep the beginning and the end, and no half characters', () => {
    expect(clipExcerpt('abcdefghijklmnopqrs', 18)).toBe('a\n…[truncated]…\nrs')
    expect(clipExcerpt('abcdefghijklmnopqrs', 17)).toBe('abcdefghijklmnopq')
    expect(clipExcerpt('😀'.repeat(20), 21)).toBe('😀\n…[truncated]…\n😀')
  })

  it('hold neither terminal escapes nor repeated lines', () => {
    expect(stripAnsi('\u001b]0;title\u0007\u001b[1;31mred\u001b[0m \u001b(B')).toBe('red \u001b(B')
    expect(summarizeFailure('same\nsame\r\n\u001b[31mError\u001b[0m: x\nsame\n')).toBe('same\nError: x')
  })
})
