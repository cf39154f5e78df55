/*
 * Creates, changes, deletes and runs a project's schedules through the core and folds the answers
 * into the store. Work on an existing schedule holds a lock under its id, named after the action,
 * while creating has one flag for the whole project. Failures of the core are thrown on to the
 * caller once the lock or flag is released.
 */
import { errorText } from '../../../../shared/texts.ts'
import type { ChatSchedule } from '../../../../shared/types.ts'
import type { Chats } from './chats.ts'
import { isChatTurnBusy, mergeChatSchedules, withoutKeys } from './rules.ts'
import { foldTurn } from './sending.ts'
import type { NewSchedule, ScheduleLock, SchedulePatch } from './state.ts'

// Failures go to the panel that has asked, beside the form or the card.

export async function createSchedule(chats: Chats, input: NewSchedule): Promise<ChatSchedule> {
  const { projectId } = input
  if (chats.of(projectId).creatingSchedule) throw new Error('A schedule is already being created.')
  const asked = chats.past.now()
  // Set before the first await, so that a second call made meanwhile meets the check above.
  chats.patch(projectId, { creatingSchedule: true, schedulesError: null })
  try {
    const created = await chats.api.chat.createSchedule(input)
    put(chats, created, asked)
    return created
  } finally {
    chats.patch(projectId, { creatingSchedule: false })
  }
}

export async function updateSchedule(
  chats: Chats,
  projectId: string,
  scheduleId: string,
  patch: SchedulePatch,
): Promise<ChatSchedule> {
  if (isLocked(chats, projectId, scheduleId)) throw new Error('Schedule update is already in progress.')
  const asked = chats.past.now()
  // A patch of status alone locks as 'toggle', one with any other field as 'save'. An empty patch
  // counts as 'toggle', since every holds for no fields.
  const onlyStatus = Object.keys(patch).every((field) => field === 'status')
  return locked(chats, projectId, scheduleId, onlyStatus ? 'toggle' : 'save', async () => {
    const updated = await chats.api.chat.updateSchedule(scheduleId, patch)
    put(chats, updated, asked)
    return updated
  })
}

export async function removeSchedule(chats: Chats, projectId: string, scheduleId: string): Promise<void> {
  // A second delete ends quietly here, where an update throws.
  if (isLocked(chats, projectId, scheduleId)) return
  await locked(chats, projectId, scheduleId, 'delete', async () => {
    await chats.api.chat.removeSchedule(scheduleId)
    // From here on, put drops an answer that was asked for earlier and still carries this
    // schedule.
    chats.past.note('removed', scheduleId)
    chats.patch(projectId, { schedules: chats.of(projectId).schedules.filter(({ id }) => id !== scheduleId) })
  })
}

/** Runs a schedule's prompt in the conversation on show. */
export async function runScheduleNow(chats: Chats, projectId: string, scheduleId: string): Promise<void> {
  const before = chats.of(projectId)
  if (isChatTurnBusy(before) || isLocked(chats, projectId, scheduleId)) return
  const asked = chats.past.now()
  const startedIn = before.activeConversationId
  chats.patch(projectId, { error: null })
  await locked(chats, projectId, scheduleId, 'run', async () => {
    try {
      // With no conversation on show startedIn stays null, and foldTurn then counts the answer's
      // conversation as loaded in full.
      const snapshot = await (startedIn === null
        ? chats.api.chat.runScheduleNow(scheduleId)
        : chats.api.chat.runScheduleNow(scheduleId, startedIn))
      foldTurn(chats, projectId, { snapshot, asked, startedIn })
    } catch (error) {
      chats.patch(projectId, { error: errorText(error) })
      throw error
    }
  })
}

function isLocked(chats: Chats, projectId: string, scheduleId: string): boolean {
  return chats.of(projectId).pendingScheduleIds[scheduleId] !== undefined
}

async function locked<Result>(
  chats: Chats,
  projectId: string,
  scheduleId: string,
  lock: ScheduleLock,
  work: () => Promise<Result>,
): Promise<Result> {
  // A function rather than a value, because other schedules can be locked or released during the
  // work. Writing back a copy from the start would undo that.
  const locks = (): Readonly<Record<string, ScheduleLock>> => chats.of(projectId).pendingScheduleIds
  chats.patch(projectId, { pendingScheduleIds: { ...locks(), [scheduleId]: lock } })
  try {
    return await work()
  } finally {
    chats.patch(projectId, { pendingScheduleIds: withoutKeys(locks(), new Set([scheduleId])) })
  }
}

function put(chats: Chats, schedule: ChatSchedule, asked: number): void {
  const { id, projectId } = schedule
  // The schedule was removed while the request was under way, and merging would bring it back.
  if (chats.past.since(asked, 'removed', id)) return
  chats.patch(projectId, { schedules: mergeChatSchedules(chats.of(projectId).schedules, [schedule], projectId) })
}
