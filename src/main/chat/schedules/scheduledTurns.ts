import type { ChatMessage, ChatSnapshot } from '../../../shared/types.ts'
import { getChatMessage } from '../../db/chatMessages.ts'
import { getChatSchedule, unnoticedTurnEnds, updateChatSchedule } from '../../db/chatSchedules.ts'
import { startChatTurn } from '../turns/service.ts'
import { prepareRunNow } from './schedules.ts'

/** Runs a schedule once more, by the user's hand. Its own times stay as they are. */
export function runScheduleNow(projectId: string, scheduleId: string, conversationId?: string): ChatSnapshot {
  const { content, origin } = prepareRunNow(projectId, scheduleId)
  return startChatTurn(projectId, content, conversationId === undefined ? origin : { ...origin, conversationId })
}

/** Notes on a schedule how its last turn has ended. */
export function settleScheduledTurn({ id, scheduleId, source, status }: ChatMessage): void {
  if (scheduleId === null || source === 'user') return
  const schedule = getChatSchedule(scheduleId)
  if (schedule?.lastMessageId === id && schedule.lastStatus !== status) {
    updateChatSchedule(scheduleId, { lastStatus: status })
  }
}

/** The same for turns that have ended unseen. The interrupted ones must have been closed before. */
export function recoverScheduledTurns(): void {
  for (const id of unnoticedTurnEnds()) {
    const message = getChatMessage(id)
    if (message) settleScheduledTurn(message)
  }
}
