/*
 * Checks whose failure `judge` takes a failed or timed-out check to be. Nothing is run: the ends
 * are made by hand, one for the task in `/shop/task` and, where it matters, one without it in
 * `/shop/base`, and the outcome's status, summary and flags are compared.
 */
import { expect, test } from 'vitest'
import { type CheckEnd, judge } from './check.ts'

const end = (cwd: string, printed: string, status: CheckEnd['status']): CheckEnd => ({
  cwd,
  printed,
  status,
  exitCode: 1,
  signal: null,
  durationMs: 1,
})

test('a check that runs out of time is a failure only by what it has told before', () => {
  const judged = (printed: string, before: string): string =>
    judge(end('/shop/task', printed, 'timeout'), end('/shop/base', before, 'timeout')).status
  const [old, added] = ['test old ... FAILED', 'test total ... FAILED']
  expect(judged(`${old}\n${added}`, old)).toBe('failed')
  // The word "fails" stands in the name of a test that passed, so once the old failure is set
  // aside nothing is left to blame on the task.
  expect(judged(`${old}\ntest that fails ... ok\ntest next`, old)).toBe('timeout')
})

test('the reason names files as the project does', () => {
  expect(judge(end('/shop', 'Error: no /shop/a/b.js', 'failed')).summary).toBe('Error: no a/b.js')
})

test('what is missing in the same place without the task, too, is nobody’s failure', () => {
  const failing = (name: string, reason: string): string => `not ok 1 - ${name}\n  error: '${reason}'`
  const refused = 'connect ECONNREFUSED 127.0.0.1:5432'
  const judged = (reason: string, before?: string): ReturnType<typeof judge> => {
    // The old failure is printed in both runs, so only `loads` is new.
    const printed = `${before ? `${before}\n` : ''}${failing('loads', reason)}`
    return judge(end('/shop/task', printed, 'failed'), end('/shop/base', before ?? '', before ? 'failed' : 'passed'))
  }
  const old = failing('saves', refused)
  expect(judged(refused, old)).toMatchObject({ status: 'failed_before', unchecked: true })
  // One passed test shows that the check could tell something, so `unchecked` is left out.
  expect(judged(refused, `ok 1 - adds\n${old}`)).not.toHaveProperty('unchecked')
  expect(judged('connect ECONNREFUSED 127.0.0.1:3000', old).status).toBe('failed')
  expect(judged('1 == 2', old)).toMatchObject({ status: 'failed' })
  expect(judged(refused)).toMatchObject({ status: 'failed', missing: '127.0.0.1:5432' })
  const generated = failing('old', "Cannot find module './generated/orders.js'")
  // The same file is reached from two folders, so it has to match despite `./` and `../`.
  expect(judged("Cannot find module '../generated/orders.js'", generated).status).toBe('failed_before')
  const lacking = (place: string, names: readonly string[]): CheckEnd => {
    const reason = `Cannot find package '${place}/core/dist/index.js'`
    return end(place, names.map((name) => failing(name, reason)).join('\n'), 'failed')
  }
  // `judge` puts the task's folder in place of the other one before it compares, or these paths
  // would differ.
  expect(judge(lacking('/shop/task', ['old', 'new']), lacking('/shop/base', ['old'])).status).toBe('failed_before')
  expect(judged("Cannot find module './orders.js'")).not.toHaveProperty('missing')
})

test('a test that passes without the task is not excused by a server that is off', () => {
  const refused = 'ConnectionRefusedError: [Errno 111] Connection refused'
  const failing = (names: readonly string[], counts: string): string =>
    [...names.map((name) => `FAILED test_shop.py::${name} - ${refused}`), counts].join('\n')
  const before = end('/shop/base', failing(['test_old'], '1 failed, 2 passed'), 'failed')
  const judged = (name: string, counts: string): string =>
    judge(end('/shop/task', failing(['test_old', name], counts), 'failed'), before).status
  expect(judged('test_new', '2 failed, 2 passed')).toBe('failed_before')
  // Passes drop from 2 to 1, so `test_total` passed before and the refused connection excuses
  // nothing.
  expect(judged('test_total', '2 failed, 1 passed')).toBe('failed')
})
