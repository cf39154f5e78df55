import { listChatSchedules, updateChatSchedule } from '../db/chatSchedules.ts'

/** Follow-ups that may act need a project in agent mode; recurring schedules stay as they are. */
export function pauseAgentFollowUps(projectId: string): void {
  for (const schedule of listChatSchedules(projectId)) {
    if (schedule.purpose === 'follow_up' && schedule.mode === 'agent' && schedule.status === 'active') {
      updateChatSchedule(schedule.id, { status: 'paused' })
    }
  }
}
