/*
 * Feeds sample error texts to the parser with a fixed present moment and zone, and compares
 * instants, so the outcome depends neither on the clock nor on the machine's zone.
 */
import { expect, it } from 'vitest'
import { parseResetTime } from './resetTime.ts'

const at = (text: string): number => Date.parse(text)

// All times as the texts' reader in Berlin sees them.
const now = at('2026-06-10T10:00:00+02:00')

// At 10:00, 3pm is still ahead and stays on the same day, while 9am has passed and moves to the
// next. The impossible "13pm" gives way to the later match, and the invalid timestamp to the
// duration after it. "500ms" must not count as 500 minutes.
it.each<[string, string | null]>([
  ['Limit resets 3pm', '2026-06-10T15:00:00+02:00'],
  ['Limit resets at 9am', '2026-06-11T09:00:00+02:00'],
  ['Limit resets at 12 a.m.', '2026-06-11T00:00:00+02:00'],
  ['resets 5', null],
  ['resets 13pm, really resets 2pm', '2026-06-10T14:00:00+02:00'],
  ['resets 17:30 (America/New_York)', '2026-06-10T17:30:00-04:00'],
  ['resets 17:30 (Nowhere/Land)', '2026-06-10T17:30:00+02:00'],
  ['resets on January 2 at 1:00 am', '2027-01-02T01:00:00+01:00'],
  ['resets Jun 12th, 8:15 pm', '2026-06-12T20:15:00+02:00'],
  ['or try again at 3:05 PM.', '2026-06-10T15:05:00+02:00'],
  ['or try again at Dec 26th, 2027 3:05 PM.', '2027-12-26T15:05:00+01:00'],
  ['or try again later.', null],
  ['Try again in 2 hours 5 minutes.', '2026-06-10T12:05:00+02:00'],
  ['retry in 1h 5m', '2026-06-10T11:05:00+02:00'],
  ['retry after 2.5 hours', '2026-06-10T12:30:00+02:00'],
  ['in 1 day, 2 hours and 3 seconds', '2026-06-11T12:00:03+02:00'],
  ['in 0s', null],
  ['in 500ms', null],
  ['resets 3pm, that is 2026-06-10T14:30:00.1234567Z', '2026-06-10T14:30:00.123Z'],
  ['until 2026-06-10T14:30+0530', '2026-06-10T14:30:00+05:30'],
  ['2026-13-45T99:99 or in 1m', '2026-06-10T10:01:00+02:00'],
  ['', null],
])('reads "%s"', (text, expected) => {
  expect(parseResetTime(text, now, 'Europe/Berlin')).toBe(expected === null ? null : at(expected))
})
