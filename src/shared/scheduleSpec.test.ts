/*
 * Checks when schedules come due, which specifications are refused and how one reads to the user.
 * The daily cases run in real time zones around clock changes: each sets the process's zone before
 * it makes a date, and a hook puts the old zone back afterwards.
 */
import { afterEach, expect, test } from 'vitest'
import { computeNextRun, describeSchedule, validateScheduleSpec } from './scheduleSpec.ts'

const zone = process.env['TZ']
afterEach(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so a zone
  // that was unset has to be deleted.
  if (zone === undefined) delete process.env['TZ']
  else process.env['TZ'] = zone
})

/**
 * An empty list is truthy and is passed on, so `daily('12:00', [])` does reach the weekday check.
 */
const daily = (time: string, weekdays?: readonly number[]) =>
  ({ kind: 'daily', time, ...(weekdays ? { weekdays } : {}) }) as const

// Clocks go forward at 02:00 in New York and Berlin and at midnight in Havana, and back at 02:00, 03:00 and 01:00.
test.each([
  ['America/New_York', '2026-03-07T23:00', '02:30', '2026-03-08T07:00Z'],
  ['America/New_York', '2026-03-08T03:00', '02:30', '2026-03-09T06:30Z'],
  ['America/New_York', '2026-10-31T23:00', '01:30', '2026-11-01T05:30Z'],
  ['America/New_York', '2026-11-01T05:30Z', '01:30', '2026-11-02T06:30Z'],
  ['Europe/Berlin', '2026-03-28T23:00', '02:30', '2026-03-29T01:00Z'],
  ['Europe/Berlin', '2026-03-28T23:00', '03:10', '2026-03-29T01:10Z'],
  ['Europe/Berlin', '2026-10-24T23:00', '02:30', '2026-10-25T00:30Z'],
  ['Europe/Berlin', '2026-10-25T00:30Z', '02:30', '2026-10-26T01:30Z'],
  ['America/Havana', '2026-03-07T12:00', '00:00', '2026-03-08T05:00Z'],
  ['America/Havana', '2026-03-07T12:00', '00:30', '2026-03-08T05:00Z'],
  ['America/Havana', '2026-10-31T12:00', '00:30', '2026-11-01T04:30Z'],
  ['America/Havana', '2026-11-01T04:30Z', '00:30', '2026-11-02T05:30Z'],
])('in %s, after %s, a daily run at %s comes at %s', (timeZone, after, time, expected) => {
  // This has to come first: a row's `after` without a Z is read as local time.
  process.env['TZ'] = timeZone
  // In New York 02:30 is missing on 8 March: the date lands on 03:30 and is moved back to 03:00,
  // which is 07:00Z.
  const next = computeNextRun(daily(time), new Date(after).getTime())
  expect(new Date(next!)).toEqual(new Date(expected))
})

test('a run is always later than the one before', () => {
  process.env['TZ'] = 'UTC'
  const monday = Date.UTC(2026, 5, 1, 9)
  const week = 7 * 86_400_000
  expect(computeNextRun(daily('09:00'), monday)).toBe(monday + 86_400_000)
  // Monday 09:00 itself is not later than the reference and the next six days are filtered out, so
  // only offset 7 gives a run.
  expect(computeNextRun(daily('09:00', [1]), monday)).toBe(monday + week)
  expect(computeNextRun({ kind: 'interval', everyMinutes: 60 }, monday + 17)).toBe(monday + 17 + 3_600_000)
  expect(computeNextRun({ kind: 'once', at: monday }, monday)).toBeNull()
  expect(computeNextRun({ kind: 'onTaskSettled', taskId: 't', startedAt: 1 }, 0)).toBeNull()
})

// 14 and 10,081 lie just outside the interval's limits, and 8.64e15 ms is the last moment that a
// Date can hold.
test.each([
  [{ kind: 'interval', everyMinutes: 14 }, 'Interval must be'],
  [{ kind: 'interval', everyMinutes: 10_081 }, 'Interval must be'],
  [{ kind: 'interval', everyMinutes: 15.5 }, 'Interval must be'],
  [daily('9:00'), 'Time must use HH:MM'],
  [daily('24:00'), 'Time must use HH:MM'],
  [daily('12:60'), 'Time must use HH:MM'],
  [daily('12:00', []), 'Invalid weekdays'],
  [daily('12:00', [7]), 'Invalid weekdays'],
  [daily('12:00', [1, 1]), 'Invalid weekdays'],
  [{ kind: 'once', at: 8.64e15 + 1 }, 'Invalid schedule timestamp'],
  [{ kind: 'onTaskSettled', taskId: ' ', startedAt: 1 }, 'Task follow-up requires'],
  [{ kind: 'hourly' }, 'Unknown schedule kind'],
  [null, 'Invalid schedule specification'],
])('%j is refused: %s', (spec, message) => {
  expect(() => validateScheduleSpec(spec)).toThrow(message)
})

test('the user reads the days as they were chosen', () => {
  expect(describeSchedule(daily('08:05', [5, 1]))).toBe('Fri, Mon at 08:05 (local time)')
})
