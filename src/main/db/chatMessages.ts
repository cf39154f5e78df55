import type {
  AgentConfig,
  ChangeRecord,
  ChatAction,
  ChatActivity,
  ChatMessage,
  ChatStatus,
} from '../../shared/types.ts'
import { touchConversation } from './chatConversations.ts'
import { sql, transaction } from './open.ts'
import { Table } from './table.ts'
import { cut } from '../../shared/texts.ts'

/** What the store has to know of a saved state of the files; the rest is kept as it came. */
interface Checkpoint {
  readonly id: string
  readonly expiresAt: number
  /** Null when it could not be found out what has changed since. */
  readonly comparedAt?: number | null
}

export interface StoredChatMessage extends Omit<ChatMessage, 'undoable'> {
  readonly checkpoints: readonly Checkpoint[]
}

/** What Undo needs of a turn; it never leaves the core. */
interface ChatTurnState {
  readonly changes: readonly ChangeRecord[]
  readonly checkpoints: readonly Checkpoint[]
  readonly undoneAt: number | null
}

const KEPT_ENTRIES = 100
const SHOWN_CHANGES = 200

export const chatMessages = new Table<StoredChatMessage>('chat_messages', {
  id: 'plain',
  projectId: 'plain',
  conversationId: 'plain',
  sequence: 'plain',
  role: 'plain',
  content: 'plain',
  status: 'plain',
  provider: 'plain',
  model: 'plain',
  createdAt: 'plain',
  updatedAt: 'plain',
  activity: 'json',
  createdTaskIds: 'json',
  error: 'plain',
  revision: 'plain',
  source: 'plain',
  scheduleId: 'plain',
  approvalId: 'plain',
  mode: 'plain',
  actions: 'json',
  changes: 'json',
  changesTruncated: 'flag',
  checkpoints: 'json',
  undoneAt: 'plain',
  undoneFolder: 'plain',
  attachments: 'json',
})

export function getChatMessage(id: string): ChatMessage | undefined {
  const stored = chatMessages.get(id)
  return stored && chatMessage(stored)
}

export function listChatMessages(projectId: string, conversationId: string): readonly ChatMessage[] {
  return chatMessages
    .list('project_id = ? AND conversation_id = ? ORDER BY sequence', projectId, conversationId)
    .map(chatMessage)
}

/** The message as windows and phones see it. */
export function chatMessage({ checkpoints, ...stored }: StoredChatMessage): ChatMessage {
  const now = Date.now()
  return {
    ...stored,
    attachments: Array.isArray(stored.attachments) ? stored.attachments : [],
    changes: stored.changes.slice(0, SHOWN_CHANGES),
    changesTruncated: stored.changesTruncated || stored.changes.length > SHOWN_CHANGES,
    undoable:
      stored.undoneAt === null &&
      (stored.changes.length > 0 || checkpoints.some(({ comparedAt }) => comparedAt === null)) &&
      checkpoints.length > 0 &&
      checkpoints.every(({ expiresAt }) => expiresAt > now),
  }
}

/** Progress is shown while the reply is written; `allowFinished` is for warnings about what happened afterwards. */
export function addChatActivity(id: string, entry: ChatActivity, allowFinished = false): ChatMessage | undefined {
  const stored = sql('SELECT status, activity AS entries FROM chat_messages WHERE id = ?').get(id) as
    { status: ChatStatus; entries: string } | undefined
  if (!stored || (stored.status !== 'running' && !allowFinished)) return undefined
  chatMessages.update(id, { activity: appended(stored.entries, entry), updatedAt: Date.now() })
  return getChatMessage(id)
}

export function addChatAction(messageId: string, action: ChatAction): ChatMessage | undefined {
  const entries = sql("SELECT actions FROM chat_messages WHERE id = ? AND role = 'assistant' AND status = 'running'")
    .pluck()
    .get(messageId) as string | undefined
  if (entries === undefined) return undefined
  const { ts, tool, ok, summary, taskId, scheduleId, approvalId } = action
  const entry = { ts, tool, ok, summary: cut(summary, 500), taskId, scheduleId, approvalId }
  chatMessages.update(messageId, { actions: appended(entries, entry as ChatAction), updatedAt: Date.now() })
  return getChatMessage(messageId)
}

/** Who has answered, which needn't be the agent that was asked. */
export function setChatAuthor(id: string, { provider, model }: AgentConfig): void {
  updateReply(id, { provider, model })
}

/** A reply ends once: whoever comes second changes nothing. */
export function endChatTurn(id: string, status: ChatStatus, error: string | null): ChatMessage | undefined {
  return transaction(() => {
    const updatedAt = Date.now()
    if (!chatMessages.update(id, { status, error, updatedAt }, "status = 'running'")) return undefined
    const message = getChatMessage(id)
    if (message) touchConversation(message.conversationId, updatedAt)
    return message
  })
}

/**
 * Closes the replies that the previous run of the application left open, and gives their ids. Nobody listens yet, so nothing
 * is published.
 */
export function recoverStaleChatTurns(): readonly string[] {
  return transaction(() => {
    const now = Date.now()
    const replies = sql(
      `UPDATE chat_messages SET status = 'interrupted', error = ?, updated_at = ?, revision = revision + 1
       WHERE status = 'running' RETURNING id, conversation_id AS conversationId`,
    ).all('Interrupted: the app closed before this reply finished.', now) as readonly {
      readonly id: string
      readonly conversationId: string
    }[]
    for (const id of new Set(replies.map(({ conversationId }) => conversationId))) touchConversation(id, now)
    return replies.map(({ id }) => id)
  })
}

export function getChatTurnState(id: string): ChatTurnState | undefined {
  const stored = chatMessages.get(id)
  return stored && { changes: stored.changes, checkpoints: stored.checkpoints, undoneAt: stored.undoneAt }
}

interface ChangingTurn {
  readonly changes: readonly ChangeRecord[]
  readonly createdAt: number
  /** What had been asked for. */
  readonly question: string
}

/** The turns of the project after this one that have changed files and are not undone, newest first. */
export function laterChangingTurns({ id, projectId }: Pick<ChatMessage, 'id' | 'projectId'>): readonly ChangingTurn[] {
  const rows = sql(
    `SELECT changes, created_at AS createdAt,
       (SELECT content FROM chat_messages AS asked
        WHERE asked.conversation_id = turn.conversation_id AND asked.sequence = turn.sequence - 1) AS question
     FROM chat_messages AS turn
     WHERE project_id = ? AND role = 'assistant' AND changes != '[]' AND undone_at IS NULL
       AND (created_at, rowid) > (SELECT created_at, rowid FROM chat_messages WHERE id = ?)
     ORDER BY created_at DESC, rowid DESC`,
  ).all(projectId, id) as readonly { changes: string; createdAt: number; question: string | null }[]
  return rows.map(({ changes, createdAt, question }) => ({
    changes: JSON.parse(changes) as readonly ChangeRecord[],
    createdAt,
    question: question ?? '',
  }))
}

interface TurnCheckpoints {
  readonly messageId: string
  readonly projectId: string
  readonly checkpoints: readonly Checkpoint[]
}

/** Of every turn that has any. Reads no texts: this is asked before the window opens. */
export function listTurnCheckpoints(): readonly TurnCheckpoints[] {
  const rows = sql(
    "SELECT id, project_id, checkpoints FROM chat_messages WHERE role = 'assistant' AND checkpoints != '[]'",
  ).all() as readonly { readonly id: string; readonly project_id: string; readonly checkpoints: string }[]
  return rows.map((row) => ({
    messageId: row.id,
    projectId: row.project_id,
    checkpoints: JSON.parse(row.checkpoints) as readonly Checkpoint[],
  }))
}

export function setChatTurnChanges(
  messageId: string,
  changes: readonly ChangeRecord[],
  checkpoints: readonly Checkpoint[],
): ChatMessage | undefined {
  return updateReply(messageId, { changes, checkpoints, changesTruncated: changes.length > SHOWN_CHANGES })
}

/** What could not be found out about a reply that stands all the same; null once it is known. One that has failed tells why. */
export function setChatProblem(id: string, error: string | null): ChatMessage | undefined {
  return updateReply(id, { error }, "status IN ('running', 'completed')")
}

/** Keeps the given checkpoints; those that are left out stay on record as expired, so the turn can't be undone. */
export function setChatTurnCheckpoints(messageId: string, checkpoints: readonly Checkpoint[]): ChatMessage | undefined {
  return transaction(() => {
    const kept = new Set(checkpoints.map(({ id }) => id))
    const expired = (chatMessages.get(messageId)?.checkpoints ?? [])
      .filter(({ id }) => !kept.has(id))
      .map((checkpoint) => ({ ...checkpoint, expiresAt: 0 }))
    return updateReply(messageId, { checkpoints: [...checkpoints, ...expired] })
  }, 'immediate')
}

/** Where the files are that Undo has taken away, relative to the project. */
export function setUndoneFolder(messageId: string, undoneFolder: string | null): ChatMessage | undefined {
  return updateReply(messageId, { undoneFolder })
}

export function listUndone(projectId: string): readonly StoredChatMessage[] {
  return chatMessages.list('project_id = ? AND undone_folder IS NOT NULL', projectId)
}

export function markChatTurnUndone(messageId: string, timestamp: number): ChatMessage | undefined {
  return updateReply(messageId, { undoneAt: timestamp }, 'undone_at IS NULL')
}

function updateReply(id: string, patch: Partial<StoredChatMessage>, condition = 'TRUE'): ChatMessage | undefined {
  const written = chatMessages.update(id, { ...patch, updatedAt: Date.now() }, `role = 'assistant' AND ${condition}`)
  return written ? getChatMessage(id) : undefined
}

function appended<Entry>(entries: string, entry: Entry): readonly Entry[] {
  return [...(JSON.parse(entries) as Entry[]), entry].slice(-KEPT_ENTRIES)
}
