/*
 * Pins the exact wording of the time, path and failure helpers, mostly at the edges where it
 * changes. The clock stands at NOW, so an age or a time ahead comes out the same on every run.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { duration, reasonFirst, resetIn, shortPath, timeAgo } from './format.ts'

const NOW = 1_700_000_000_000
const SECOND = 1000
const MINUTE = 60 * SECOND

beforeEach(() => void vi.useFakeTimers({ now: NOW }))
afterEach(() => void vi.useRealTimers())

// 89 s is 1.48 minutes and rounds to 1, 90 s is 1.5 and rounds to 2. 59.6 minutes round to 60,
// which already counts as an hour.
test.each([
  [44 * SECOND, 'just now'],
  [45 * SECOND, '1m ago'],
  [89 * SECOND, '1m ago'],
  [90 * SECOND, '2m ago'],
  [59.4 * MINUTE, '59m ago'],
  [59.6 * MINUTE, '1h ago'],
  [23.4 * 60 * MINUTE, '23h ago'],
  [36 * 60 * MINUTE, '2d ago'],
])('a time %d ms ago is "%s"', (age, text) => {
  expect(timeAgo(NOW - age)).toBe(text)
})

// Seconds are rounded before they are parted, so 59.6 s gives "1m 0s" and not "60s".
test.each([
  [-5 * SECOND, '0s'],
  [42.4 * SECOND, '42s'],
  [59.6 * SECOND, '1m 0s'],
  [125 * SECOND, '2m 5s'],
  [3725 * SECOND, '62m 5s'],
])('%d ms last "%s"', (length, text) => {
  expect(duration(NOW, NOW + length)).toBe(text)
})

// Time ahead is rounded down: 34.9 minutes are 34, and 59 s are 0, hence "now".
test.each([
  [-MINUTE, 'now'],
  [59 * SECOND, 'now'],
  [34.9 * MINUTE, 'in 34m'],
  [150 * MINUTE, 'in 2h 30m'],
  [50 * 60 * MINUTE, 'in 2d 2h'],
])('a time %d ms ahead is "%s"', (ahead, text) => {
  expect(resetIn(NOW + ahead)).toBe(text)
})

test.each([
  ['/Users/ann/code/app', '~/code/app'],
  ['/Users/ann', '~'],
  ['/home/ann/code/app', '~/code/app'],
  ['/Volumes/work/app', '/Volumes/work/app'],
])('%s shows as %s', (path, short) => {
  expect(shortPath(path)).toBe(short)
})

// "Check failed" is none of the steps in FAILED_STEP, so that text stays whole.
test.each([
  ['Prepare worktree failed in /app: repository has no commits yet.', 'Repository has no commits yet.'],
  ['Restore worktree /app/w failed in /app: saved branch a is missing.', 'Saved branch a is missing.'],
  ['Git operation refused in /my app: not a git repository root.', 'Not a git repository root.'],
  ['Commit refused: \x1b[31merror\x1b[0m src/a.ts', 'Commit refused: error src/a.ts'],
  ['Check failed in /app: 3 errors', 'Check failed in /app: 3 errors'],
])('of "%s" the reason comes first', (text, reason) => {
  expect(reasonFirst(text)).toBe(reason)
})
