/*
 * Turns values of unknown type into typed ones, or throws a ServiceError with the code
 * 'invalid_request'. The small checks return the value they accept, so callers can use them inside
 * expressions. A schedule's timing takes the longest way: it must be a plain object, is rebuilt by
 * its kind, validated by the shared rules and finally compared with the clock.
 */
import { isPast, validateScheduleSpec } from '../../shared/scheduleSpec.ts'
import type { ChatMode, ScheduleSpec } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'

type Fields = Readonly<Record<string, unknown>>

/**
 * The return type never lets this stand where a value is expected, as in requireMode.
 */
function refuse(message: string): never {
  throw new ServiceError('invalid_request', message)
}

export function requireId(value: unknown, name: string): string {
  // An accepted id is returned as it came, blanks included; trimming serves only to detect a blank
  // one.
  if (typeof value === 'string' && value.trim() !== '' && value.length <= 200 && !value.includes('\0')) return value
  return refuse(`Invalid ${name}.`)
}

export function optionalId(value: unknown, name: string): string | undefined {
  return value === undefined ? undefined : requireId(value, name)
}

export function requirePlainObject(value: unknown, name: string): Fields {
  // The tag rules out null and lists, the prototype rules out class instances. Objects without a
  // prototype pass.
  if (Object.prototype.toString.call(value) === '[object Object]') {
    const prototype: unknown = Object.getPrototypeOf(value)
    if (prototype === Object.prototype || prototype === null) return value as Fields
  }
  return refuse(`Invalid ${name}.`)
}

export function assertAllowedKeys(fields: Fields, name: string, allowed: readonly string[]): void {
  if (Object.keys(fields).some((key) => !allowed.includes(key))) refuse(`Unknown ${name} parameter.`)
}

export function requireText(value: unknown, name: string, max: number): string {
  // A wrong type or a NUL character becomes an empty text and so meets the same refusal as a blank
  // one.
  const text = typeof value === 'string' && !value.includes('\0') ? value.trim() : ''
  if (text === '' || text.length > max) refuse(`${name} must contain 1 to ${max} characters.`)
  return text
}

export function requireMode(value: unknown): ChatMode {
  return value === 'consult' || value === 'agent' ? value : refuse('Invalid schedule mode.')
}

/** A schedule's timing as a user may choose it, built anew from the known fields. */
export function requirePublicSpec(value: unknown, now: number): ScheduleSpec {
  const spec = rebuildSpec(requirePlainObject(value, 'schedule spec'))
  try {
    validateScheduleSpec(spec)
  } catch (error) {
    refuse((error instanceof Error && error.message) || 'Invalid schedule specification.')
  }
  // Comes after validation, since until then the values carry their types only by assertion.
  if (isPast(spec, now)) refuse('Schedule must be in the future.')
  return spec
}

/** The values are still unchecked. */
function rebuildSpec(fields: Fields): ScheduleSpec {
  const allow = (...keys: string[]): void => assertAllowedKeys(fields, 'schedule spec', ['kind', ...keys])
  switch (fields['kind']) {
    case 'once':
      allow('at')
      return { kind: 'once', at: fields['at'] as number }
    case 'interval':
      allow('everyMinutes')
      return { kind: 'interval', everyMinutes: fields['everyMinutes'] as number }
    case 'daily': {
      allow('time', 'weekdays')
      const spec = { kind: 'daily' as const, time: fields['time'] as string }
      // Tests for the key, not its value, so weekdays sent as undefined still reach the validator.
      return 'weekdays' in fields ? { ...spec, weekdays: fields['weekdays'] as number[] } : spec
    }
    case 'onTaskSettled':
      return refuse('Task settlement is an internal schedule.')
    default:
      return refuse('Unknown schedule kind.')
  }
}
