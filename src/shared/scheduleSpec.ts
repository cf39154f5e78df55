import { isRecord } from './json.ts'
import { dateAndTime } from './localTime.ts'
import type { ScheduleSpec } from './types.ts'

const MINUTE = 60_000
const DAY_NAMES = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

export const INTERVAL_MINUTES = { min: 15, max: 10_080 } as const

/** HH:MM */
export const TIME_OF_DAY = /^(?:[01]\d|2[0-3]):[0-5]\d$/

function validTimestamp(value: unknown): value is number {
  return typeof value === 'number' && !Number.isNaN(new Date(value).getTime())
}

/** Fails with a sentence about what is wrong. */
export function validateScheduleSpec(spec: unknown): asserts spec is ScheduleSpec {
  const fault = isRecord(spec) ? faultOf(spec) : 'Invalid schedule specification'
  if (fault !== undefined) throw new Error(fault)
}

function faultOf(spec: Readonly<Record<string, unknown>>): string | undefined {
  switch (spec['kind']) {
    case 'once':
      return validTimestamp(spec['at']) ? undefined : 'Invalid schedule timestamp'
    case 'interval':
      return isIntegerWithin(spec['everyMinutes'], INTERVAL_MINUTES.min, INTERVAL_MINUTES.max)
        ? undefined
        : `Interval must be an integer from ${INTERVAL_MINUTES.min} to ${INTERVAL_MINUTES.max} minutes`
    case 'daily': {
      const { time, weekdays } = spec
      if (typeof time !== 'string' || !TIME_OF_DAY.test(time)) return 'Time must use HH:MM'
      return weekdays === undefined || areWeekdays(weekdays) ? undefined : 'Invalid weekdays'
    }
    case 'onTaskSettled': {
      const { taskId, startedAt } = spec
      return typeof taskId === 'string' && taskId.trim() !== '' && validTimestamp(startedAt)
        ? undefined
        : 'Task follow-up requires a task and its start timestamp'
    }
    default:
      return 'Unknown schedule kind'
  }
}

/** Each day once. */
export function areWeekdays(value: unknown): boolean {
  if (!Array.isArray(value) || value.length === 0 || new Set(value).size !== value.length) return false
  return value.every((day) => isIntegerWithin(day, 0, 6))
}

function isIntegerWithin(value: unknown, min: number, max: number): boolean {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max
}

/** A single run can only be planned for later. */
export function isPast(spec: ScheduleSpec, now: number): boolean {
  return spec.kind === 'once' && spec.at <= now
}

/** When a schedule is due next, strictly after the given time; null when never, or when no clock can tell. */
export function computeNextRun(spec: ScheduleSpec, after: number): number | null {
  validateScheduleSpec(spec)
  if (!validTimestamp(after)) throw new Error('Invalid schedule reference timestamp')
  switch (spec.kind) {
    case 'once':
      return spec.at > after ? spec.at : null
    case 'interval': {
      const next = after + spec.everyMinutes * MINUTE
      return validTimestamp(next) ? next : null
    }
    case 'daily':
      return nextDaily(spec, after)
    case 'onTaskSettled':
      return null
  }
}

function nextDaily(
  { time, weekdays }: Extract<ScheduleSpec, { readonly kind: 'daily' }>,
  after: number,
): number | null {
  const today = new Date(after)
  // A week later the same weekday is there again. Days are counted by the calendar: not every one has 24 hours.
  for (let offset = 0; offset <= 7; offset++) {
    const date = new Date(today.getFullYear(), today.getMonth(), today.getDate() + offset, 12)
    if (weekdays && !weekdays.includes(date.getDay())) continue
    const run = timeOnDate(date, time)
    if (run !== undefined && run > after) return run
  }
  return null
}

/** The moment at which local clocks show the time or, where they jump over it, the first moment after the jump. */
function timeOnDate(date: Date, time: string): number | undefined {
  const [hours, minutes] = time.split(':').map(Number) as [number, number]
  const isOnDate = (moment: Date): boolean => moment.getDate() === date.getDate()
  const minuteOfDay = (moment: Date): number => moment.getHours() * 60 + moment.getMinutes()
  const wanted = hours * 60 + minutes
  // A time that comes twice is taken at its first coming; a missing one is moved on by the length of the jump.
  let run = new Date(date.getFullYear(), date.getMonth(), date.getDate(), hours, minutes)
  if (!isOnDate(run)) return undefined
  while (minuteOfDay(run) > wanted) {
    const before = new Date(run.getTime() - MINUTE)
    if (!isOnDate(before) || minuteOfDay(before) < wanted) break
    run = before
  }
  return run.getTime()
}

/** A schedule's timing as the user reads it. */
export function describeSchedule(spec: ScheduleSpec): string {
  validateScheduleSpec(spec)
  switch (spec.kind) {
    case 'once':
      return `Once at ${dateAndTime(spec.at)}`
    case 'interval':
      return `Every ${spec.everyMinutes} minutes`
    case 'daily': {
      const days = spec.weekdays?.map((day) => DAY_NAMES[day]).join(', ') ?? 'Daily'
      return `${days} at ${spec.time} (local time)`
    }
    case 'onTaskSettled':
      return `After task ${spec.taskId} settles`
  }
}
