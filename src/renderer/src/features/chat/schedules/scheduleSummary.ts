/*
 * Turns a schedule into one line of text, and names the local time zone with its offset at a given
 * moment. The summary takes the zone label as an argument and uses it for daily schedules alone.
 */
import { describeSchedule } from '../../../../../shared/scheduleSpec.ts'
import type { ScheduleSpec } from '../../../../../shared/types.ts'

const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

/** "Europe/Berlin (UTC+01:00)" */
export function localTimeZoneLabel(now = new Date()): string {
  try {
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
    // `getTimezoneOffset` counts minutes west of UTC, so the sign is turned: -330 becomes 330,
    // which splits into 05 and 30.
    const east = -now.getTimezoneOffset()
    const two = (value: number): string => String(Math.floor(value)).padStart(2, '0')
    // The sign is taken off before the split, as flooring -3.5 hours would give -4: -210 reads
    // UTC-03:30.
    const offset = `UTC${east < 0 ? '-' : '+'}${two(Math.abs(east) / 60)}:${two(Math.abs(east) % 60)}`
    return timeZone ? `${timeZone} (${offset})` : offset
  } catch {
    return 'local time'
  }
}

/** When a schedule runs, on one line. `taskTitle` is that of the task which a follow-up waits for. */
export function formatScheduleSummary(spec: ScheduleSpec, timeZone: string, taskTitle?: string): string {
  switch (spec.kind) {
    case 'daily': {
      // An empty list joins to nothing, so `||` makes it read Daily, as a missing list does.
      const days = spec.weekdays?.map((day) => DAYS[day]).join(', ') || 'Daily'
      return `${days} at ${spec.time} · ${timeZone}`
    }
    case 'onTaskSettled':
      return taskTitle ? `After task “${taskTitle}” settles` : describeSchedule(spec)
    default:
      return describeSchedule(spec)
  }
}
