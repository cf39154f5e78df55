/*
 * Keeps the conversations of a project's chat: lists and creates them, reads one with its
 * messages, empties or deletes it. Clearing and deleting first check that a named conversation is
 * in the project's list and that no running work stands in the way. Then the stored data is
 * changed, the attachment files go, and an event tells of it. Both end with a snapshot that
 * chatHistory reads afresh, so the caller gets the state after the change.
 */
import type { ChatConversation, ChatSnapshot } from '../../shared/types.ts'
import { readAsDataUrl, removeTaskAttachments } from '../attachments.ts'
import { ServiceError } from '../base/errors.ts'
import {
  clearChatMessages,
  createChatConversation,
  deleteChatConversation,
  listChatConversations,
} from '../db/chatConversations.ts'
import { getChatMessage, listChatMessages } from '../db/chatMessages.ts'
import { getProject } from '../db/projects.ts'
import { emit } from '../events.ts'
import { activeTurn } from './turns/activeTurns.ts'
import { chatBusy, chatFolder, isUndoing, removeFiles } from './turns/service.ts'

/** Newest first. */
export function listConversations(projectId: string): readonly ChatConversation[] {
  return listChatConversations(getProject(projectId).id)
}

export function createConversation(projectId: string, title?: string): ChatConversation {
  const conversation = createChatConversation(getProject(projectId).id, title)
  emit.chatConversationChanged(conversation)
  return conversation
}

/** One conversation with its messages: the named one, else that of the running reply, else the newest. */
export function chatHistory(projectId: string, conversationId?: string): ChatSnapshot {
  const conversations = listConversations(projectId)
  if (conversationId !== undefined) requireListed(conversations, conversationId)
  const turn = activeTurn(projectId)
  // Without a name, a reply running in an older conversation wins over the newest one. With
  // neither a reply nor a conversation, the snapshot has null and no messages.
  const shown = conversationId ?? (turn?.conversationId || conversations[0]?.id)
  return {
    conversationId: shown ?? null,
    conversations,
    messages: shown === undefined ? [] : listChatMessages(projectId, shown),
    activeMessageId: turn?.messageId || null,
    activeConversationId: turn?.conversationId || null,
  }
}

/** Empties a conversation, or the newest one, and keeps it. */
export function clearChat(projectId: string, conversationId?: string): ChatSnapshot {
  const conversations = listConversations(projectId)
  if (conversationId !== undefined) requireListed(conversations, conversationId)
  // A named conversation can be emptied while a reply runs in another one. Without a name,
  // chatBusy decides for the project as a whole.
  if (conversationId === undefined ? chatBusy(projectId) : isInUse(projectId, conversationId)) {
    throw new ServiceError('busy', 'Stop the running reply before clearing chat history.')
  }
  const target = conversationId ?? conversations[0]?.id
  if (target === undefined) {
    emit.chatCleared(projectId, null)
    return chatHistory(projectId)
  }
  const { conversation, removedAttachments } = clearChatMessages(projectId, target)
  // The stored change tells which files to remove, so it comes first. If it throws, the files
  // stay.
  removeFiles(removedAttachments)
  emit.chatCleared(projectId, target)
  if (conversation) emit.chatConversationChanged(conversation)
  // Names the target, as otherwise a reply running elsewhere would decide which conversation is
  // shown.
  return chatHistory(projectId, target)
}

export function deleteConversation(projectId: string, conversationId: string): ChatSnapshot {
  requireListed(listConversations(projectId), conversationId)
  if (isInUse(projectId, conversationId)) {
    throw new ServiceError('busy', 'Stop the running reply before deleting this conversation.')
  }
  const { deleted, removedAttachments } = deleteChatConversation(projectId, conversationId)
  // Being listed is not enough: if the deletion reports that it removed nothing, no files go and
  // no event is sent.
  if (!deleted) throw new ServiceError('not_found', 'Conversation not found.')
  removeFiles(removedAttachments)
  emit.chatConversationRemoved(projectId, conversationId)
  return chatHistory(projectId)
}

export function chatAttachmentData(messageId: string, attachmentId: string): string {
  const attachment = getChatMessage(messageId)?.attachments.find(({ id }) => id === attachmentId)
  if (!attachment) throw new ServiceError('not_found', 'Attachment not found.')
  return readAsDataUrl(attachment)
}

/** All files of a project's chat lie in one folder. */
export function removeChatAttachments(projectId: string): void {
  removeTaskAttachments(chatFolder(projectId))
}

/**
 * An undo blocks each conversation of the project, a running reply only its own.
 */
function isInUse(projectId: string, conversationId: string): boolean {
  return activeTurn(projectId)?.conversationId === conversationId || isUndoing(projectId)
}

function requireListed(conversations: readonly ChatConversation[], conversationId: string): void {
  if (!conversations.some(({ id }) => id === conversationId)) {
    throw new ServiceError('not_found', 'Conversation not found.')
  }
}
