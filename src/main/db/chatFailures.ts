import { setting, writeSetting } from './settings.ts'

/**
 * The task failures that a chat turn deals with. They travel from a turn to the schedules it makes and on to their
 * turns, so that the assistant doesn't answer one failure over and over.
 */
export function getChatFailureContext(messageId: string): readonly string[] {
  return failureContext('message', messageId)
}

export function saveChatFailureContext(kind: 'message' | 'schedule', id: string, keys: readonly string[]): void {
  if (keys.length > 0) writeSetting(contextKey(kind, id), [...new Set(keys)])
}

export function inheritChatFailureContext(messageId: string, scheduleId: string): void {
  saveChatFailureContext('schedule', scheduleId, getChatFailureContext(messageId))
}

export function failureContext(kind: 'message' | 'schedule', id: string): readonly string[] {
  return setting<readonly string[]>(contextKey(kind, id), [])
}

function contextKey(kind: 'message' | 'schedule', id: string): string {
  return `chat:failureContext:${kind}:${id}`
}
