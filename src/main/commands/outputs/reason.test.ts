/*
 * Pins down which line `failureReason` picks from the output of several tools, and that a heading
 * is joined to what it announces.
 */
import { expect, test } from 'vitest'
import { failureReason } from './reason.ts'

// In the first case "Failure:" ends with a colon, and so does the test's name below it, so lines
// are joined up to "Expected: 1". In the pandas case the last line wins over the earlier "E" line
// because it holds both a name and " - ".
test.each([
  [
    'F\n\nFailure:\nShopTest#test_old [test/shop_test.rb:5]:\nExpected: 1\n\n1 runs, 1 failures',
    'Failure: ShopTest#test_old [test/shop_test.rb:5]: Expected: 1',
  ],
  [
    "boot.rb:3:in `setup': No gems (GemNotFound)\n\tfrom boot.rb:9:in `require'",
    "boot.rb:3:in `setup': No gems (GemNotFound)",
  ],
  [
    'pandas/io.py:9: in read\n    errors: str | None = None,\nE   FileNotFoundError: sales.csv\nFAILED a.py::test_b - FileNotFoundError',
    'FAILED a.py::test_b - FileNotFoundError',
  ],
  [
    "thread 'main' panicked at src/lib.rs:9:5:\nno orders\nstack backtrace:\n   1: core::panicking::panic_fmt",
    "thread 'main' panicked at src/lib.rs:9:5: no orders",
  ],
  [
    'fifo.v:3: warning: no timescale\n** Fatal: no licence available\nmake: *** [rules.mk:14: run-fifo] Error 1',
    '** Fatal: no licence available',
  ],
  ["api test: if (!add) throw new Error('wrong')\napi test: Error: add is wrong", 'api test: Error: add is wrong'],
])('the reason says what has failed: %j', (printed, reason) => {
  expect(failureReason(printed)).toBe(reason)
})
