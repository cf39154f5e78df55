/*
 * Keeps the conversations of a project: creates, lists, names and touches them, and clears or
 * deletes them with their messages. Clearing and deleting run in a transaction that first checks
 * the project, then removes the messages and hands their attachments to the caller. Every later
 * change to a conversation's row raises its revision.
 */
import type { ChatConversation, TaskAttachment } from '../../shared/types.ts'
import { newId } from './ids.ts'
import { sql, transaction } from './open.ts'
import { cut } from '../../shared/texts.ts'

/** The attachments are those of the removed messages; their files are the caller's to delete. */
interface RemovedMessages {
  readonly removedAttachments: readonly TaskAttachment[]
}

/**
 * The aliases give rows the shape of `ChatConversation`, so they are cast without mapping. The
 * number of messages is counted on each read and can't go stale.
 */
const SELECT = `
  SELECT id, project_id AS projectId, title, created_at AS createdAt, updated_at AS updatedAt, revision,
    (SELECT COUNT(*) FROM chat_messages WHERE conversation_id = chat_conversations.id) AS messageCount
  FROM chat_conversations`

/**
 * The id settles equal times, so the order is stable and the newest conversation is the first of
 * the list.
 */
const NEWEST_FIRST = 'ORDER BY updated_at DESC, created_at DESC, id'

export function listChatConversations(projectId: string): readonly ChatConversation[] {
  return sql(`${SELECT} WHERE project_id = ? ${NEWEST_FIRST}`).all(projectId) as ChatConversation[]
}

export function getChatConversation(id: string): ChatConversation | undefined {
  return sql(`${SELECT} WHERE id = ?`).get(id) as ChatConversation | undefined
}

export function newestChatConversation(projectId: string): ChatConversation | undefined {
  return sql(`${SELECT} WHERE project_id = ? ${NEWEST_FIRST} LIMIT 1`).get(projectId) as ChatConversation | undefined
}

export function createChatConversation(projectId: string, title = ''): ChatConversation {
  const now = Date.now()
  // Built by hand instead of read back, so the revision of 0 has to agree with the column's
  // default. The title ' My   topic ' becomes 'My topic'.
  const conversation = {
    id: newId(16),
    projectId,
    title: cut(title.replace(/\s+/g, ' ').trim(), 120),
    createdAt: now,
    updatedAt: now,
    messageCount: 0,
    revision: 0,
  }
  sql('INSERT INTO chat_conversations (id, project_id, title, created_at, updated_at) VALUES (?, ?, ?, ?, ?)').run(
    conversation.id,
    projectId,
    conversation.title,
    now,
    now,
  )
  return conversation
}

export function touchConversation(id: string, now: number): void {
  sql('UPDATE chat_conversations SET updated_at = ?, revision = revision + 1 WHERE id = ?').run(now, id)
}

export function nameConversation(id: string, title: string, now: number): void {
  sql('UPDATE chat_conversations SET title = ?, updated_at = ?, revision = revision + 1 WHERE id = ?').run(
    title,
    now,
    id,
  )
}

/** Schedules that wrote to the conversation stay and find another one. */
export function deleteChatConversation(
  projectId: string,
  conversationId: string,
): RemovedMessages & { readonly deleted: boolean } {
  return transaction(() => {
    // An unknown id ends here too, as undefined is no project's id.
    if (getChatConversation(conversationId)?.projectId !== projectId) return { deleted: false, removedAttachments: [] }
    const removedAttachments = removeMessages(projectId, conversationId)
    // Leaves the schedule's revision as it is, so a turn being reserved for it isn't refused over
    // this.
    sql('UPDATE chat_schedules SET conversation_id = NULL WHERE conversation_id = ?').run(conversationId)
    sql('DELETE FROM chat_conversations WHERE id = ?').run(conversationId)
    return { deleted: true, removedAttachments }
  })
}

export function clearChatMessages(
  projectId: string,
  conversationId: string,
): RemovedMessages & { readonly conversation: ChatConversation | null } {
  return transaction(() => {
    if (getChatConversation(conversationId)?.projectId !== projectId)
      return { conversation: null, removedAttachments: [] }
    // If a later step fails, the messages come back and the caller never gets the attachments, so
    // no files are deleted for messages that still exist.
    const removedAttachments = removeMessages(projectId, conversationId)
    nameConversation(conversationId, '', Date.now())
    return { conversation: getChatConversation(conversationId) ?? null, removedAttachments }
  })
}

function removeMessages(projectId: string, conversationId: string): readonly TaskAttachment[] {
  // Deletes and reads in one statement, since the attachments can't be looked up once the rows are
  // gone.
  const lists = sql('DELETE FROM chat_messages WHERE project_id = ? AND conversation_id = ? RETURNING attachments')
    .pluck()
    .all(projectId, conversationId) as string[]
  return lists.flatMap((text) => {
    // Stored JSON that is no list, such as null, counts as no attachments.
    const attachments = JSON.parse(text) as unknown
    return Array.isArray(attachments) ? (attachments as TaskAttachment[]) : []
  })
}
