/*
 * Gives missingIn the output of several test tools, once where a database refuses connections and
 * once where a test is plainly wrong. Each row of OUTPUTS pairs the two for one tool, and the test
 * checks the outage by itself, the broken test by itself and both joined in either order. Only the
 * outage by itself may count as something missing, since one real failure is enough to make the
 * result empty.
 */
import { expect, test } from 'vitest'
import { missingIn } from './missing.ts'

/**
 * Holds both the refusal and the address, so missingBy can return the address as `what`. The
 * pytest, Go and Mix rows word the refusal in their own way.
 */
const REFUSED = 'connect ECONNREFUSED 127.0.0.1:5432'

/** What tests print that need a database, and one that is broken. */
const OUTPUTS: readonly (readonly [tool: string, outage: string, broken: string])[] = [
  [
    'node --test',
    `not ok 2 - saves an order
  ---
  failureType: 'testCodeFailure'
  error: '${REFUSED}'
  code: 'ECONNREFUSED'
  stack: |-
    TCPConnectWrap.afterConnect [as oncomplete] (node:net:1611:16)
  ...
not ok 1 - orders
  ---
  type: 'suite'
  failureType: 'subtestsFailed'
  error: '1 subtest failed'
  ...
# fail 1`,
    `not ok 3 - adds
  ---
  error: '1 == 2'
  code: 'ERR_ASSERTION'
  ...`,
  ],
  [
    'Vitest',
    ` ❯ orders.test.ts (3 tests | 1 failed) 10ms
   ✓ adds 3ms
   × saves an order 4ms
 FAIL  orders.test.ts > saves an order
Error: ${REFUSED}
 Tests  1 failed | 2 passed (3)`,
    ' FAIL  orders.test.ts > adds\nAssertionError: expected 1 to be 2 // Object.is equality',
  ],
  [
    'Jest',
    `FAIL ./orders.test.js
  orders
    ✓ adds (2 ms)
    ✕ saves an order (5 ms)

  ● orders › saves an order

    ${REFUSED}

      at TCPConnectWrap.afterConnect [as oncomplete] (node:net:1611:16)

Tests:       1 failed, 1 passed, 2 total`,
    '  ● orders › adds\n\n    expect(received).toBe(expected) // Object.is equality\n\n    Expected: 2\n    Received: 1',
  ],
  [
    'pytest',
    `test_orders.py:3: in test_saves
    connect()
E   ConnectionRefusedError: [Errno 111] Connection refused: 127.0.0.1:5432
=========================== short test summary info ============================
FAILED test_orders.py::test_saves - ConnectionRefusedError: [Errno 111] Connection refused: 127.0.0.1:5432
1 failed, 1 passed in 0.05s`,
    'FAILED test_orders.py::test_adds - assert 1 == 2',
  ],
  [
    'go test',
    '--- FAIL: TestSaves (0.00s)\n    a_test.go:4: dial tcp 127.0.0.1:5432: connect: connection refused\nFAIL\nFAIL\tshop\t0.018s\nFAIL',
    '--- FAIL: TestAdds (0.00s)\n    a_test.go:6: got 1, want 2',
  ],
  [
    'mix test',
    `  1) test saves (OrdersTest)
     test/orders_test.exs:4
     ** (DBConnection.ConnectionError) tcp connect (127.0.0.1:5432): connection refused - :econnrefused
     stacktrace:
       test/orders_test.exs:5: (test)

2 tests, 1 failure`,
    '  2) test adds (OrdersTest)\n     test/orders_test.exs:9\n     Assertion with == failed\n     code:  assert 1 == 2',
  ],
]

test.each(OUTPUTS)('%s: a server that is off is told from a broken test', (_, outage, broken) => {
  // Only the first entry is compared, as one outage can fill several lines. With Node, the `code:`
  // line adds a second entry, which has no address and is named ECONNREFUSED.
  expect(missingIn(outage)[0]).toEqual({ what: '127.0.0.1:5432', isService: true })
  // Both orders count, because failuresOf gives a line to the last name above it. The broken
  // pytest line is told by ` - assert 1 == 2` behind its name.
  for (const both of [`${outage}\n${broken}`, `${broken}\n${outage}`, broken]) expect(missingIn(both)).toEqual([])
})
