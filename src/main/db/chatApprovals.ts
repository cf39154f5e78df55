import type { ApprovalAction, ApprovalStatus, ChatApproval } from '../../shared/types.ts'
import { emit } from '../events.ts'
import { newId } from './ids.ts'
import { sql } from './open.ts'
import { type Patch, Table } from './table.ts'
import { cut, LINE_BREAK_RE, visibleText } from '../../shared/texts.ts'
import { outputTail } from '../base/outputTail.ts'

interface NewChatApproval {
  /** For what has to name the approval before it is stored. */
  readonly id?: string
  readonly projectId: string
  /** The reply that asks for it. */
  readonly messageId: string
  readonly title: string
  readonly reason: string
  readonly action: ApprovalAction
  readonly preview: string
  /** Stands for the state that the action will touch; it never leaves the core. */
  readonly fingerprint: string
  readonly continueAfter?: boolean
  readonly expiresAt?: number
}

type ApprovalPatch = Patch<
  Pick<
    ChatApproval,
    'title' | 'reason' | 'preview' | 'result' | 'continueAfter' | 'decidedAt' | 'finishedAt' | 'expiresAt'
  >
>

/** What never leaves the core. */
interface Unpublished {
  readonly fingerprint: string
  /** Titles of what the same reply wanted next, and has been told to request after this. */
  readonly heldBack: readonly string[]
}

type StoredApproval = Omit<ChatApproval, 'conversationId'> & Unpublished

export const MAX_PREVIEW = 20_000
const MAX_RESULT_BYTES = 65_536
const LIFETIME = 72 * 3_600_000

const table = new Table<StoredApproval>('chat_approvals', {
  id: 'plain',
  projectId: 'plain',
  messageId: 'plain',
  title: 'plain',
  reason: 'plain',
  action: 'json',
  preview: 'plain',
  fingerprint: 'plain',
  status: 'plain',
  result: 'plain',
  continueAfter: 'flag',
  heldBack: 'json',
  createdAt: 'plain',
  decidedAt: 'plain',
  finishedAt: 'plain',
  expiresAt: 'plain',
  revision: 'plain',
})

const SELECT = `
  SELECT *, (SELECT conversation_id FROM chat_messages WHERE id = message_id) AS conversation_id FROM chat_approvals`

export function listChatApprovals(projectId: string): readonly ChatApproval[] {
  return sql(`${SELECT} WHERE project_id = ? ORDER BY created_at, rowid`).all(projectId).map(chatApproval)
}

/** Oldest first, of one project or of all. Old approvals are never deleted, and few are still open. */
export function chatApprovalsIn(status: ApprovalStatus, projectId?: string): readonly ChatApproval[] {
  return sql(`${SELECT} WHERE status = ? AND project_id = IFNULL(?, project_id) ORDER BY created_at, rowid`)
    .all(status, projectId ?? null)
    .map(chatApproval)
}

/** How many a reply has asked for. */
export function countChatApprovals(messageId: string): number {
  return sql('SELECT COUNT(*) FROM chat_approvals WHERE message_id = ?').pluck().get(messageId) as number
}

export function getChatApproval(id: string): ChatApproval | undefined {
  const row = sql(`${SELECT} WHERE id = ?`).get(id)
  return row === undefined ? undefined : chatApproval(row)
}

export function getChatApprovalFingerprint(id: string): string | undefined {
  return table.get(id)?.fingerprint
}

export function heldBackBy(id: string): readonly string[] {
  return table.get(id)?.heldBack ?? []
}

export function holdBack(id: string, title: string): void {
  table.update(id, { heldBack: [...new Set([...heldBackBy(id), title])] })
}

export function createChatApproval(input: NewChatApproval): ChatApproval {
  const now = Date.now()
  const { id = newId(16) } = input
  table.insert({
    id,
    projectId: input.projectId,
    messageId: input.messageId,
    title: input.title,
    reason: input.reason,
    action: input.action,
    preview: approvalPreview(input.action, input.preview),
    fingerprint: input.fingerprint,
    status: 'pending',
    result: null,
    continueAfter: input.continueAfter ?? true,
    heldBack: [],
    createdAt: now,
    decidedAt: null,
    finishedAt: null,
    expiresAt: input.expiresAt ?? now + LIFETIME,
    revision: 0,
  })
  return published(id)
}

/** Takes an approval one step on, unless somebody else has: then the answer is undefined and nothing has changed. */
export function transitionChatApproval(
  id: string,
  from: ApprovalStatus,
  to: ApprovalStatus,
  patch: ApprovalPatch = {},
): ChatApproval | undefined {
  const action = table.get(id)?.action
  if (!action) return undefined
  const { title, reason, preview, result, continueAfter, decidedAt, finishedAt, expiresAt } = patch
  const written = {
    title,
    reason,
    preview: preview === undefined ? undefined : approvalPreview(action, preview),
    result: typeof result === 'string' ? outputTail(result, MAX_RESULT_BYTES) : result,
    continueAfter,
    decidedAt,
    finishedAt,
    expiresAt,
    status: to,
  }
  return table.update(id, written, 'status = ?', from) ? published(id) : undefined
}

/** What the user agrees to must be in sight: the preview of a command always holds the whole command. */
function approvalPreview({ kind, command }: ApprovalAction, preview: string): string {
  const shown = cut(preview, MAX_PREVIEW)
  if (kind !== 'command' || typeof command !== 'string') return shown
  if (command.length > MAX_PREVIEW) throw new Error('Approved command exceeds preview limit')
  // Each line may stand behind a mark that tells it from ours, and has written out what nobody would see.
  const isWhole = command.split(LINE_BREAK_RE).every((line) => shown.includes(visibleText(line)))
  return isWhole ? shown : cut(`${command}\n${preview}`, MAX_PREVIEW)
}

function chatApproval(row: unknown): ChatApproval {
  const { fingerprint: _fingerprint, heldBack: _heldBack, ...approval } = table.read(row)
  return { ...approval, conversationId: (row as { conversation_id: string | null }).conversation_id }
}

function published(id: string): ChatApproval {
  const approval = getChatApproval(id)!
  emit.chatApprovalChanged(approval)
  return approval
}
