import { removeSetting, setting, writeSetting } from '../../db/settings.ts'

// What the chat has to remember when it acts by itself. It outlives the conversations and goes into backups.

export function readChatState<T>(key: string): T | undefined {
  return setting<T | undefined>(`chat:${key}`, undefined)
}

export function writeChatState(key: string, value: unknown): void {
  writeSetting(`chat:${key}`, value)
}

export function removeChatState(key: string): void {
  removeSetting(`chat:${key}`)
}
