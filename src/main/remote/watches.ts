import { endWatchesOf, watchTask } from '../db/remoteWatches.ts'

/** The phone behind each reply of the chat that is still being written. */
const chatOrigins = new Map<string, string>()

/** Called before the reply's turn begins. */
export function setChatOrigin(messageId: string, deviceId: string): void {
  chatOrigins.set(messageId, deviceId)
}

/** The phone that has asked for the reply, if any, watches a task that came of it. */
export function watchChatTask(messageId: string, taskId: string): void {
  const deviceId = chatOrigins.get(messageId)
  if (deviceId !== undefined) watchTask(taskId, deviceId)
}

export function clearChatOrigin(messageId: string): void {
  chatOrigins.delete(messageId)
}

/** The replies that a phone is waiting for. */
export function chatRepliesFor(deviceId: string): readonly string[] {
  return [...chatOrigins].flatMap(([messageId, origin]) => (origin === deviceId ? [messageId] : []))
}

export function unwatchDevice(deviceId: string): void {
  endWatchesOf(deviceId)
  for (const [messageId, origin] of chatOrigins) if (origin === deviceId) chatOrigins.delete(messageId)
}
