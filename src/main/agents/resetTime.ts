/**
 * Turns free error text into the instant, in epoch milliseconds, at which a limit ends. Three
 * readings are tried from most to least exact: a full timestamp, a time of day with an optional
 * date and zone, then a duration added to the present. Null from one hands over to the next, so a
 * reading that fails has to give null and not NaN. Wall-clock times are converted through the
 * zone's offset, which is derived from what Intl displays for an instant.
 */
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

const TIMESTAMP = /\b(\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d)?)(\.\d+)?(?:(Z)|([+-]\d\d):?(\d\d))?/

// "resets 3pm", "resets at 17:30 (Europe/Berlin)", "reset on Jan 2 at 1:00 am", "try again at Dec 26th, 2026 3:05 PM"
const WALL_CLOCK = new RegExp(
  [
    String.raw`\b(?:reset(?:s|ting)?|try\s+again)\s+(?:on\s+)?(?:at\s+)?`,
    String.raw`(?:(?<month>${MONTHS.join('|')})[a-z]*\.?\s+(?<day>\d{1,2})(?:st|nd|rd|th)?,?\s+(?:(?<year>\d{4}),?\s+)?(?:at\s+)?)?`,
    String.raw`(?<hour>\d{1,2})(?::(?<minute>\d\d))?`,
    String.raw`(?:\s*(?<half>[ap])\.?m\b\.?)?`,
    String.raw`(?:\s*\((?<zone>[^)\r\n]+)\))?`,
  ].join(''),
  'gi',
)

// "in 1h 5m", "after 2.5 hours", "in 2 days, 3 hours and 5 minutes"
const UNIT = '(?:days?|hours?|hrs?|minutes?|mins?|seconds?|secs?|[dhms])'
/**
 * The lookahead keeps a unit from matching the start of a longer word: without it, the "m" of
 * "500ms" would pass for minutes.
 */
const DURATION = new RegExp(String.raw`\b(?:in|after)\s+((?:\d+(?:\.\d+)?\s*${UNIT}(?![a-z])[\s,]*(?:and\s+)?)+)`, 'i')
const UNIT_MS: Readonly<Record<string, number>> = { d: 86_400_000, h: 3_600_000, m: 60_000, s: 1000 }

/** When a usage limit ends, as an agent's error text announces it; times of day without a zone are local ones. */
export function parseResetTime(text: string, now: number, zone?: string): number | null {
  return parseTimestamp(text) ?? parseWallClock(text, now, zone) ?? parseRelative(text, now)
}

function parseTimestamp(text: string): number | null {
  const [, time, fraction = '', utc = '', offsetHours, offsetMinutes] = TIMESTAMP.exec(text) ?? []
  if (time === undefined) return null
  const offset = offsetHours === undefined ? utc : `${offsetHours}:${offsetMinutes}`
  // Four characters are the point and three digits, so ".1234567" becomes ".123", whole
  // milliseconds.
  const instant = Date.parse(`${time}${fraction.slice(0, 4)}${offset}`)
  return Number.isNaN(instant) ? null : instant
}

function parseWallClock(text: string, now: number, fallbackZone: string | undefined): number | null {
  // A match with an impossible time or day is skipped, so a later one in the same text can still
  // count.
  for (const { groups = {} } of text.matchAll(WALL_CLOCK)) {
    const { half, month, zone: namedZone = '' } = groups
    // A bare number is no time of day.
    if (groups['minute'] === undefined && half === undefined) continue
    const minute = Number(groups['minute'] ?? 0)
    const hour = hourOfDay(Number(groups['hour']), half)
    if (minute > 59 || hour === undefined) continue

    const zone = validZone(namedZone.trim()) ?? validZone(fallbackZone)
    // The calendar day is taken in the target zone, where it may differ from the local one.
    const today = zoneParts(now, zone)
    if (month === undefined) {
      const at = (day: number): number => zonedTime({ ...today, day, hour, minute }, zone)
      // Day 31 of June is fine here, as it runs over into 1 July.
      return at(today.day) > now ? at(today.day) : at(today.day + 1)
    }
    const day = Number(groups['day'])
    if (day < 1 || day > 31) continue
    const date = { month: MONTHS.indexOf(month.toLowerCase()), day, hour, minute }
    // A stated year is taken as it stands, even if the date has passed.
    if (groups['year'] !== undefined) return zonedTime({ ...date, year: Number(groups['year']) }, zone)
    const thisYear = zonedTime({ ...date, year: today.year }, zone)
    return thisYear > now ? thisYear : zonedTime({ ...date, year: today.year + 1 }, zone)
  }
  return null
}

function hourOfDay(hour: number, half: string | undefined): number | undefined {
  if (half === undefined) return hour <= 23 ? hour : undefined
  if (hour < 1 || hour > 12) return undefined
  // The remainder turns 12 into 0, so 12 am gives 0 and 12 pm gives 12.
  return (hour % 12) + (half.toLowerCase() === 'p' ? 12 : 0)
}

function parseRelative(text: string, now: number): number | null {
  const [, run = ''] = DURATION.exec(text) ?? []
  // The unit's first letter is enough: "2.5 hours" yields 2.5 and "h", thus 9,000,000 ms.
  const parts = [...run.matchAll(/(\d+(?:\.\d+)?)\s*([dhms])/gi)]
  const duration = parts.reduce(
    (sum, [, count, unit = '']) => sum + Number(count) * (UNIT_MS[unit.toLowerCase()] ?? 0),
    0,
  )
  return duration > 0 ? now + Math.ceil(duration) : null
}

interface WallTime {
  readonly year: number
  /** From 0. */
  readonly month: number
  readonly day: number
  readonly hour: number
  readonly minute: number
}

/** The instant of a wall-clock time in a zone; a day beyond the month's end runs over into the next month. */
function zonedTime({ year, month, day, hour, minute }: WallTime, zone: string | undefined): number {
  const asUtc = Date.UTC(year, month, day, hour, minute)
  // The offset is looked up twice because the first guess may fall across a clock change. For
  // 01:30 in Berlin on 29 March 2026, 01:30 UTC gives +2 h, but 23:30 UTC the day before gives +1
  // h, so the result is 00:30 UTC.
  return asUtc - zoneOffset(asUtc - zoneOffset(asUtc, zone), zone)
}

function zoneOffset(instant: number, zone: string | undefined): number {
  const { year, month, day, hour, minute, second } = zoneParts(instant, zone)
  // The parts carry no milliseconds, so the instant drops its own; otherwise they would distort
  // the offset.
  return Date.UTC(year, month, day, hour, minute, second) - Math.floor(instant / 1000) * 1000
}

function zoneParts(instant: number, zone: string | undefined): WallTime & { readonly second: number } {
  // With "h23" midnight reads as 0, not 24, which would shift the computed time by a day.
  const format = new Intl.DateTimeFormat('en-US', {
    ...(zone === undefined ? {} : { timeZone: zone }),
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  })
  const fields = new Map(format.formatToParts(instant).map(({ type, value }) => [type, Number(value)]))
  const field = (type: Intl.DateTimeFormatPartTypes): number => fields.get(type) ?? 0
  return {
    year: field('year'),
    month: field('month') - 1,
    day: field('day'),
    hour: field('hour'),
    minute: field('minute'),
    second: field('second'),
  }
}

function validZone(name: string | undefined): string | undefined {
  if (!name) return undefined
  try {
    // Intl throws on an unknown zone name, which makes the caller fall back; without a zone, the
    // machine's own applies.
    return new Intl.DateTimeFormat('en-US', { timeZone: name }).resolvedOptions().timeZone
  } catch {
    return undefined
  }
}
