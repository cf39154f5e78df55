/*
 * Checks which time dueByClock gives for a stored run after the clock or the time zone has
 * changed: daily runs by a table of zones and moments, hourly ones by plain numbers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { dueByClock } from './clockChanges.ts'

afterEach(() => void vi.unstubAllEnvs())

const daily = { kind: 'daily', time: '09:00' } as const
const hourly = { kind: 'interval', everyMinutes: 60 } as const

// A daily run, planned in Berlin for 08:00Z.
test.each([
  ['nothing has happened', 'Europe/Berlin', '2026-01-14T20:00Z', '2026-01-15T08:00Z'],
  ['the run is late', 'Europe/Berlin', '2026-01-15T10:00Z', '2026-01-15T08:00Z'],
  ['the time comes earlier now', 'Asia/Tokyo', '2026-01-14T20:00Z', '2026-01-15T00:00Z'],
  ['the time comes earlier now, and has just gone by', 'Asia/Tokyo', '2026-01-15T01:00Z', '2026-01-15T00:00Z'],
  ['the time comes later now', 'America/New_York', '2026-01-15T02:00Z', '2026-01-15T14:00Z'],
  ['the computer wakes up in another zone', 'America/New_York', '2026-01-15T10:00Z', '2026-01-15T14:00Z'],
  ['the clock is corrected to before the last run', 'Europe/Berlin', '2026-01-14T07:59:58Z', '2026-01-15T08:00Z'],
  ['the clock was wrong by months', 'Europe/Berlin', '2025-06-10T10:00Z', '2025-06-11T07:00Z'],
])('a daily run, when %s', (_what, zone, now, expected) => {
  // Must come before the call, because 09:00 is reckoned in the zone of the process. In Tokyo that
  // is 00:00Z, so the run planned for 08:00Z moves eight hours ahead.
  vi.stubEnv('TZ', zone)
  const due = dueByClock({ spec: daily, nextRunAt: Date.parse('2026-01-15T08:00Z') }, Date.parse(now))
  expect(new Date(due!)).toEqual(new Date(expected))
})

test('an hourly run is never further away than an hour', () => {
  const plan = { spec: hourly, nextRunAt: 10_000_000 }
  // An hour from now would be 12,600,000, later than the plan, so the plan stays.
  expect(dueByClock(plan, 9_000_000)).toBe(10_000_000)
  expect(dueByClock(plan, 1_000_000)).toBe(4_600_000)
})
