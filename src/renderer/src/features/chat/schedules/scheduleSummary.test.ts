/*
 * Checks the wording of schedule summaries and the offset part of the time zone label, both
 * through tables of cases.
 */
import { expect, test } from 'vitest'
import type { ScheduleSpec } from '../../../../../shared/types.ts'
import { formatScheduleSummary, localTimeZoneLabel } from './scheduleSummary.ts'

// The zone label is passed in as the plain word `here`, so the expected texts do not depend on the
// machine.
test.each<[ScheduleSpec, string | undefined, string]>([
  [{ kind: 'daily', time: '08:30', weekdays: [1, 5] }, undefined, 'Mon, Fri at 08:30 · here'],
  [{ kind: 'daily', time: '08:30' }, undefined, 'Daily at 08:30 · here'],
  [{ kind: 'interval', everyMinutes: 90 }, undefined, 'Every 90 minutes'],
  [{ kind: 'onTaskSettled', taskId: 't1', startedAt: 1 }, 'Tides', 'After task “Tides” settles'],
  [{ kind: 'onTaskSettled', taskId: 't1', startedAt: 1 }, undefined, 'After task t1 settles'],
])('%j reads %s: %s', (spec, taskTitle, summary) => {
  expect(formatScheduleSummary(spec, 'here', taskTitle)).toBe(summary)
})

test.each([
  [-330, '(UTC+05:30)'],
  [480, '(UTC-08:00)'],
  [210, '(UTC-03:30)'],
  [0, '(UTC+00:00)'],
])('%i minutes west of UTC are %s', (west, offset) => {
  // Just the offset is replaced, on this one date; the zone name still comes from the machine,
  // hence `toContain`.
  const now = new Date()
  now.getTimezoneOffset = () => west
  expect(localTimeZoneLabel(now)).toContain(offset)
})
