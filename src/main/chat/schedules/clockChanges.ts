import { computeNextRun } from '../../../shared/scheduleSpec.ts'
import type { ChatSchedule } from '../../../shared/types.ts'
import { readChatState, writeChatState } from './state.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const HALF_A_DAY = 12 * HOUR

interface ClockNote {
  readonly zone: string
  readonly at: number
}

/**
 * Has this process see the time zone that the computer is in now. Node reads it once and again whenever the variable is
 * touched; a zone that the user has started kIVO with stays.
 */
export function followTimeZone(): void {
  if (process.env['TZ'] === undefined) delete process.env['TZ']
}

/** Whether the clock has been set back since the last look, or the computer has come to another time zone. */
export function hasClockChanged(now: number): boolean {
  const { timeZone: zone } = new Intl.DateTimeFormat().resolvedOptions()
  const last = readChatState<ClockNote>('clock')
  const changed = last !== undefined && (last.zone !== zone || now < last.at - MINUTE)
  // Not with every look.
  if (!last || changed || now > last.at + HOUR) writeChatState('clock', { zone, at: now } satisfies ClockNote)
  return changed
}

/** When a repeating schedule is due by the clock as it is now: it may have been set, or have come to another time zone. */
export function dueByClock({ spec, nextRunAt }: Pick<ChatSchedule, 'spec' | 'nextRunAt'>, now: number): number | null {
  if (nextRunAt === null || (spec.kind !== 'daily' && spec.kind !== 'interval')) return nextRunAt
  const next = computeNextRun(spec, now) ?? nextRunAt
  if (spec.kind === 'interval') return Math.min(nextRunAt, next)
  // The run after the next is right too: a clock that is corrected by some seconds must not bring back the last one.
  if (nextRunAt > (computeNextRun(spec, next) ?? next)) return next
  const isOnTime = computeNextRun(spec, nextRunAt - 1) === nextRunAt
  // The same run by the other clock, which may have come and gone while the computer was asleep.
  return isOnTime ? nextRunAt : computeNextRun(spec, nextRunAt - HALF_A_DAY)
}
