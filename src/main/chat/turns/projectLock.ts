import { withLock } from '../../base/locks.ts'

/**
 * What must not overlap a reply of the project's chat: other replies, Undo, approved actions. It comes before the locks
 * of tasks and repositories, and its holder never asks for it again.
 */
export function withChatProjectLock<T>(projectId: string, fn: () => T | Promise<T>): Promise<T> {
  return withLock(`chat:${projectId}`, fn)
}
