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
  expect(judged(`${old}\ntest that fails ... ok\ntest next`, old)).toBe('timeout')
})

test('the reason names files as the project does', () => {
  expect(judge(end('/shop', 'Error: no /shop/a/b.js', 'failed')).summary).toBe('Error: no a/b.js')
})
