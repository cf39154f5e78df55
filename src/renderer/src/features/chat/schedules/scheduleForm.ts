import { isPast, validateScheduleSpec } from '../../../../../shared/scheduleSpec.ts'
import type { ChatMode, ChatSchedule, ScheduleSpec } from '../../../../../shared/types.ts'

const HOUR = 3_600_000

/** A schedule as it is typed. Each cadence keeps its own fields, also while another is chosen. */
export interface ScheduleForm {
  /** Null for a new schedule. */
  readonly id: string | null
  readonly createdBy: ChatSchedule['createdBy']
  readonly originalSpec: ScheduleSpec | null
  readonly title: string
  readonly prompt: string
  readonly kind: 'daily' | 'interval' | 'once'
  readonly everyMinutes: string
  readonly dailyTime: string
  /** 0 is Sunday. None means every day. */
  readonly weekdays: readonly number[]
  /** "2026-03-01T09:30", in local time. */
  readonly onceAt: string
  readonly mode: ChatMode
}

interface ScheduleContent {
  readonly title: string
  readonly prompt: string
  readonly mode: ChatMode
  /** Absent: the cadence stays, and with it the next run. */
  readonly spec?: ScheduleSpec
}

export function emptyForm(mode: ChatMode, now = Date.now()): ScheduleForm {
  return {
    id: null,
    createdBy: 'user',
    originalSpec: null,
    title: '',
    prompt: '',
    kind: 'daily',
    everyMinutes: '60',
    dailyTime: '09:00',
    weekdays: [],
    onceAt: localDateTime(now + HOUR),
    mode,
  }
}

export function formFromSchedule({ id, createdBy, spec, title, prompt, mode }: ChatSchedule): ScheduleForm {
  const form = { ...emptyForm(mode), id, createdBy, originalSpec: spec, title, prompt }
  switch (spec.kind) {
    case 'daily':
      return { ...form, kind: 'daily', dailyTime: spec.time, weekdays: spec.weekdays ?? [] }
    case 'interval':
      return { ...form, kind: 'interval', everyMinutes: String(spec.everyMinutes) }
    case 'once':
      return { ...form, kind: 'once', onceAt: localDateTime(spec.at) }
    case 'onTaskSettled':
      return { ...form, kind: 'once' }
  }
}

/** As the date-and-time field has it. */
function localDateTime(time: number): string {
  const date = new Date(time)
  const two = (value: number): string => String(value).padStart(2, '0')
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())].join('-')
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`
}

/** The cadence that the form describes, unchecked. */
export function buildSpec({ kind, everyMinutes, dailyTime, weekdays, onceAt }: ScheduleForm): ScheduleSpec {
  switch (kind) {
    case 'interval':
      return { kind, everyMinutes: Number(everyMinutes) }
    case 'daily': {
      const days = daySet(weekdays)
      return { kind, time: dailyTime.trim(), ...(days.length > 0 && { weekdays: days }) }
    }
    case 'once':
      return { kind, at: new Date(onceAt).getTime() }
  }
}

/** In the order of the week. All seven days are the same as none: every day. */
function daySet(weekdays: readonly number[] = []): readonly number[] {
  const days = [...new Set(weekdays)].sort((a, b) => a - b)
  return days.length === 7 ? [] : days
}

/** Whether the cadence is still the one that the form began with, as far as its fields can show. */
function isScheduleSpecUnchanged({ originalSpec: before, onceAt }: ScheduleForm, spec: ScheduleSpec): boolean {
  switch (before?.kind) {
    case 'once':
      return spec.kind === 'once' && onceAt === localDateTime(before.at)
    case 'interval':
      return spec.kind === 'interval' && spec.everyMinutes === before.everyMinutes
    case 'daily':
      return (
        spec.kind === 'daily' &&
        spec.time === before.time &&
        daySet(spec.weekdays).join() === daySet(before.weekdays).join()
      )
    default:
      return false
  }
}

/** What is to be saved. Fails with a sentence for the user. */
export function prepareScheduleUpdate(form: ScheduleForm, now = Date.now()): ScheduleContent {
  const title = form.title.trim()
  if (title === '' || title.length > 120) throw new Error('Title must contain 1 to 120 characters.')
  const prompt = form.prompt.trim()
  if (prompt === '' || prompt.length > 8000) throw new Error('Prompt must contain 1 to 8,000 characters.')
  const content = { title, prompt, mode: form.mode }
  const spec = buildSpec(form)
  validateScheduleSpec(spec)
  if (isScheduleSpecUnchanged(form, spec)) return content
  if (isPast(spec, now)) throw new Error('One-time schedule must be in the future.')
  return { ...content, spec }
}
