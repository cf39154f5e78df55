/*
 * Stores a chat turn in two steps: first the question with an empty running reply, later the
 * reply's text with the tasks it asks for. Both steps run in a transaction, and the reply's id and
 * its 'running' status tie them together. A turn that doesn't come from the user must also be
 * admitted before its messages are stored, or nothing of it stays. Copying files to the new tasks
 * comes after the second commit, so its failure can't undo the reply.
 */
import { cut, errorText, truncateTitle } from '../../shared/texts.ts'
import type { AgentConfig, ChatMessage, ChatMode, ChatSource, Task, TaskAttachment } from '../../shared/types.ts'
import { emit } from '../events.ts'
import { admitAutonomousTurn } from './autonomousTurns.ts'
import {
  createChatConversation,
  getChatConversation,
  nameConversation,
  newestChatConversation,
  touchConversation,
} from './chatConversations.ts'
import { failureContext, saveChatFailureContext } from './chatFailures.ts'
import { addChatActivity, chatMessage, chatMessages, getChatMessage, type StoredChatMessage } from './chatMessages.ts'
import { newId } from './ids.ts'
import { sql, transaction } from './open.ts'
import { insertTask, updateTask } from './tasks.ts'

/** Where a turn comes from. Anything but the user needs a trigger key and counts against the project's budget. */
export interface ChatTurnMeta {
  readonly source?: ChatSource
  readonly mode?: ChatMode
  /**
   * Null or missing means the newest conversation of the project, or a new one if there is none.
   */
  readonly conversationId?: string | null
  readonly scheduleId?: string
  readonly approvalId?: string
  readonly triggerKey?: string
  readonly triggerTaskIds?: readonly string[]
  readonly watchFailureKey?: string
}

/** A task that the reply asks for. */
export interface TaskRequest {
  readonly title: string
  readonly description: string
}

/** Stores what is asked and an empty reply that is being written, in this order. */
export function recordChatTurn(
  projectId: string,
  content: string,
  agent: AgentConfig,
  meta: ChatTurnMeta = {},
  attachments: readonly TaskAttachment[] = [],
): readonly [ChatMessage, ChatMessage] {
  const source = meta.source ?? 'user'
  return transaction(() => {
    const now = Date.now()
    const conversationId = openConversation(projectId, meta, deriveConversationTitle(content, attachments), now)
    // When this is the outermost transaction, it holds the write lock before this read, so no
    // other connection can take the same numbers before the inserts.
    const last = sql('SELECT MAX(sequence) FROM chat_messages WHERE conversation_id = ?')
      .pluck()
      .get(conversationId) as number | null
    const shared = {
      projectId,
      conversationId,
      provider: agent.provider,
      model: agent.model,
      createdAt: now,
      updatedAt: now,
      activity: [],
      createdTaskIds: [],
      error: null,
      revision: 0,
      source,
      scheduleId: meta.scheduleId ?? null,
      approvalId: meta.approvalId ?? null,
      mode: meta.mode ?? 'consult',
      actions: [],
      changes: [],
      changesTruncated: false,
      checkpoints: [],
      undoneAt: null,
      undoneFolder: null,
    } as const
    // MAX is null in an empty conversation, so its first turn gets 1 and 2; after a last number of
    // 6 the next turn gets 7 and 8.
    const sequence = (last ?? 0) + 1
    const question: StoredChatMessage = {
      ...shared,
      id: newId(16),
      sequence,
      role: 'user',
      content,
      status: 'completed',
      attachments,
    }
    const reply: StoredChatMessage = {
      ...shared,
      id: newId(16),
      sequence: sequence + 1,
      role: 'assistant',
      content: '',
      status: 'running',
      attachments: [],
    }
    // Admission needs the reply's id, so it comes after both messages are built but before either
    // is stored. What it throws also rolls back a conversation that was just opened or named.
    if (source !== 'user') admit(projectId, reply.id, source, meta, now)
    chatMessages.insert(question)
    chatMessages.insert(reply)
    return [chatMessage(question), chatMessage(reply)] as const
  }, 'immediate')
}

/**
 * Closes a reply together with the tasks that it creates. `inherit` gives a task the files of the question:
 * a task without them is better than none, so its failures are only noted.
 */
export function completeChatTurn(
  id: string,
  reply: string,
  requests: readonly TaskRequest[],
  inherit?: (task: Task) => readonly TaskAttachment[],
): ChatMessage | undefined {
  const tasks = transaction(() => {
    const message = getChatMessage(id)
    // A reply can be closed once: a second call finds it 'completed', gives undefined and creates
    // no tasks.
    if (message?.role !== 'assistant' || message.status !== 'running') return undefined
    const { projectId, conversationId } = message
    const created = requests.map(({ title, description }) => insertTask({ projectId, title, description }))
    const updatedAt = Date.now()
    const createdTaskIds = created.map((task) => task.id)
    chatMessages.update(id, { content: reply, status: 'completed', createdTaskIds, updatedAt })
    touchConversation(conversationId, updatedAt)
    return created
  })
  if (!tasks) return undefined
  // A task with files has already gone out with them, so the event here is for the rest: no
  // `inherit`, no files, or a failed copy.
  for (const task of tasks) {
    if (!inherit || !giveAttachments(id, task, inherit)) emit.taskChanged(task)
  }
  // Read again, because a failed copy may have added an entry to the activity since the commit.
  return getChatMessage(id)
}

function openConversation(projectId: string, meta: ChatTurnMeta, title: string, now: number): string {
  const wanted = meta.conversationId ? getChatConversation(meta.conversationId) : undefined
  // A conversation of another project counts as not found. The user then gets an error, while an
  // autonomous turn goes on in the project's newest conversation.
  const found = wanted?.projectId === projectId ? wanted : undefined
  if (meta.conversationId && !found && (meta.source ?? 'user') === 'user') throw new Error('Conversation not found.')
  const conversation = found ?? newestChatConversation(projectId)
  if (!conversation) return createChatConversation(projectId, title).id
  nameConversation(conversation.id, conversation.title || title, now)
  return conversation.id
}

function deriveConversationTitle(content: string, attachments: readonly TaskAttachment[]): string {
  const title = truncateTitle(content)
  const [first] = attachments
  if (title || !first) return title
  // Without text, one file gives its own name, and three files give '3 attachments'.
  return attachments.length > 1 ? `${attachments.length} attachments` : truncateTitle(first.name) || '1 attachment'
}

function admit(projectId: string, replyId: string, source: ChatSource, meta: ChatTurnMeta, now: number): void {
  const { triggerKey, triggerTaskIds = [], watchFailureKey, scheduleId } = meta
  if (!triggerKey) throw new Error('Autonomous turns require a stable trigger key')
  const trigger = { source, key: triggerKey, taskIds: triggerTaskIds, failureKey: watchFailureKey }
  admitAutonomousTurn(projectId, replyId, trigger, now)
  const inherited = scheduleId ? failureContext('schedule', scheduleId) : []
  saveChatFailureContext('message', replyId, [...inherited, ...(watchFailureKey ? [watchFailureKey] : [])])
}

/** Whether the task has received files, and so has been published with them. */
function giveAttachments(messageId: string, task: Task, inherit: (task: Task) => readonly TaskAttachment[]): boolean {
  try {
    const attachments = inherit(task)
    if (attachments.length > 0) updateTask(task.id, { attachments })
    return attachments.length > 0
  } catch (error) {
    console.error('Could not copy chat attachments to task', error)
    const text = cut(`Could not copy attachments to task "${cut(task.title, 80)}": ${errorText(error)}`, 4000)
    noteFailure(messageId, text)
    return false
  }
}

function noteFailure(messageId: string, text: string): void {
  try {
    // The reply is already stored as completed, so a failure here is logged instead of thrown: a
    // throw would keep the remaining tasks from being published.
    addChatActivity(messageId, { kind: 'error', text, ts: Date.now() }, true)
  } catch (error) {
    console.error('Could not note a failure in the chat', error)
  }
}
