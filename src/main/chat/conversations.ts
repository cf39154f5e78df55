import { removeTaskAttachments } from '../attachments.ts'

/** Asks the project's running reply to stop. Without an assistant none ever runs. */
export function cancelChat(_projectId: string, _messageId?: string): void {}

export function cancelAllChats(): void {}

/** All files of a project's chat lie in one folder. */
export function removeChatAttachments(projectId: string): void {
  removeTaskAttachments(`chat-${projectId}`)
}
