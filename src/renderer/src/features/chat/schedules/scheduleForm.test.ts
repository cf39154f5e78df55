/*
 * Checks how a typed schedule becomes what is saved: trimmed texts, a valid cadence or a message,
 * and no cadence at all when an edit leaves it as it was. Forms are built by the real emptyForm
 * and formFromSchedule, then overlaid with the fields a case changes. A fixed time is passed in,
 * so results do not depend on the clock.
 */
import { describe, expect, test } from 'vitest'
import type { ChatSchedule, ScheduleSpec } from '../../../../../shared/types.ts'
import { emptyForm, formFromSchedule, prepareScheduleUpdate, type ScheduleForm } from './scheduleForm.ts'

/**
 * Months count from 0, so this is 2 March 2026, 10:00. It is local time, like the text in the
 * form, so the cases hold in any time zone.
 */
const NOW = new Date(2026, 2, 2, 10, 0).getTime()
const MINUTE = 60_000

/**
 * The spaces around title and prompt are there to be trimmed.
 */
const typed = (fields: Partial<ScheduleForm>): ScheduleForm => ({
  ...emptyForm('consult', NOW),
  title: ' Check ',
  prompt: ' Look ',
  ...fields,
})

/**
 * The fields are laid over the opened form, as if typed after opening it.
 */
function editing(spec: ScheduleSpec, fields: Partial<ScheduleForm> = {}): ScheduleForm {
  const schedule = { id: 's', createdBy: 'user', title: 'Check', prompt: 'Look', mode: 'agent', spec } as ChatSchedule
  return { ...formFromSchedule(schedule), ...fields }
}

describe('a new schedule', () => {
  test.each<[string, Partial<ScheduleForm>, ScheduleSpec]>([
    ['is daily without chosen days', {}, { kind: 'daily', time: '09:00' }],
    ['is daily with all days', { weekdays: [0, 6, 5, 4, 3, 2, 1] }, { kind: 'daily', time: '09:00' }],
    ['sorts its days', { weekdays: [5, 1] }, { kind: 'daily', time: '09:00', weekdays: [1, 5] }],
    ['takes the shortest interval', { kind: 'interval', everyMinutes: '15' }, { kind: 'interval', everyMinutes: 15 }],
    ['runs once at a local time', { kind: 'once', onceAt: '2026-03-02T10:01' }, { kind: 'once', at: NOW + MINUTE }],
  ])('%s', (_, fields, spec) => {
    expect(prepareScheduleUpdate(typed(fields), NOW)).toEqual({ title: 'Check', prompt: 'Look', mode: 'consult', spec })
  })

  // Shared by three cases: empty text becomes 0, 15.5 is no integer, and 10081 is one too many.
  const badInterval = 'Interval must be an integer from 15 to 10080 minutes'
  test.each<[Partial<ScheduleForm>, string]>([
    [{ title: ' ', prompt: '' }, 'Title must contain 1 to 120 characters.'],
    [{ prompt: 'x'.repeat(8001) }, 'Prompt must contain 1 to 8,000 characters.'],
    [{ kind: 'interval', everyMinutes: '' }, badInterval],
    [{ kind: 'interval', everyMinutes: '15.5' }, badInterval],
    [{ kind: 'interval', everyMinutes: '10081' }, badInterval],
    [{ dailyTime: '' }, 'Time must use HH:MM'],
    [{ kind: 'once', onceAt: '' }, 'Invalid schedule timestamp'],
    [{ kind: 'once', onceAt: '2026-03-02T10:00' }, 'One-time schedule must be in the future.'],
  ])('with %j is refused', (fields, message) => {
    expect(() => prepareScheduleUpdate(typed(fields), NOW)).toThrow(message)
  })
})

describe('an edited schedule', () => {
  // Sent again, the cadence would move the next run.
  test.each<[string, ScheduleForm]>([
    ['the same interval', editing({ kind: 'interval', everyMinutes: 60 }, { everyMinutes: '060' })],
    [
      'the same days in another order',
      editing({ kind: 'daily', time: '08:00', weekdays: [5, 1] }, { weekdays: [1, 5] }),
    ],
    ['all days in place of none', editing({ kind: 'daily', time: '08:00' }, { weekdays: [0, 1, 2, 3, 4, 5, 6] })],
    ['a moment that has passed', editing({ kind: 'once', at: NOW - MINUTE + 1234 })],
  ])('keeps its cadence with %s', (_, form) => {
    // In the last case the stored moment is 09:59:01.234 but the field holds only 09:59. It still
    // counts as unchanged, since the comparison is made on the field's text.
    expect(prepareScheduleUpdate({ ...form, title: 'New' }, NOW)).toEqual({
      title: 'New',
      prompt: 'Look',
      mode: 'agent',
    })
  })

  test('gets another cadence only when it can run', () => {
    const passed = editing({ kind: 'once', at: NOW - MINUTE })
    expect(() => prepareScheduleUpdate({ ...passed, onceAt: '2026-03-01T10:00' }, NOW)).toThrow('in the future')
    // The 60 is the default of the empty form, kept while the cadence was one-time.
    expect(prepareScheduleUpdate({ ...passed, kind: 'interval' }, NOW).spec).toEqual({
      kind: 'interval',
      everyMinutes: 60,
    })
  })
})
