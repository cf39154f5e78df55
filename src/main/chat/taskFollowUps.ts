import { listChatSchedules, updateChatSchedule } from '../db/chatSchedules.ts'
import { subscribe } from '../events.ts'

/** Ends the chat's follow-ups that wait for a removed task to settle, because it never will. */
export function endFollowUpsOfRemovedTasks(): () => void {
  return subscribe(({ type, payload }) => {
    if (type === 'taskRemoved') finishTaskFollowUps(payload.projectId, payload.id)
  })
}

function finishTaskFollowUps(projectId: string, taskId: string): void {
  for (const { id, purpose, spec, status } of listChatSchedules(projectId)) {
    const waits = purpose === 'follow_up' && spec.kind === 'onTaskSettled' && spec.taskId === taskId
    if (waits && status !== 'finished') updateChatSchedule(id, { status: 'finished', nextRunAt: null })
  }
}
