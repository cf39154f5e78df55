import { randomUUID } from 'node:crypto'
import { INTERRUPTED_BY_RESTART } from '../../../shared/approvals.ts'
import { cut, errorText, visibleText } from '../../../shared/texts.ts'
import type { ChatApproval } from '../../../shared/types.ts'
import { authorizeOperation } from '../../base/operationContext.ts'
import {
  chatApprovalsIn,
  countChatApprovals,
  createChatApproval,
  getChatApproval,
  getChatApprovalFingerprint,
  listChatApprovals,
  transitionChatApproval,
} from '../../db/chatApprovals.ts'
import { getChatMessage } from '../../db/chatMessages.ts'
import { updateChatSchedule } from '../../db/chatSchedules.ts'
import { transaction } from '../../db/open.ts'
import { getProject } from '../../db/projects.ts'
import { settleCommit } from '../../operations/repos.ts'
import { chatRuntime } from '../turns/runtime.ts'
import { actionSchema, type ApprovalRequest, requestSchema } from './actions.ts'
import { differenceOf } from './description.ts'
import { executeApproval, finishApproval, withoutSecret } from './executor.ts'
import { needsToken } from './mcpAction.ts'
import { describeAction, describeSchedule } from './preview.ts'
import { assertNothingComesFirst, endWhatIsDone, goOnFrom } from './sequence.ts'

/** So long an agent's question stays open. */
const APPROVAL_TTL_MS = 72 * 3_600_000

const MAX_PENDING = 20
const MAX_PER_TURN = 5
const MAX_NOTE = 4000
const MAX_TOKEN = 8192

// Asking

/** Asks the user to agree to an action. One that waits for the same in the same state is not asked for again. */
export async function requestApproval(
  projectId: string,
  messageId: string,
  request: ApprovalRequest,
): Promise<ChatApproval> {
  const { action, ...input } = parseRequest(request)
  if (action.kind === 'schedule_activate') throw new Error('Schedule activation is internal only')
  assertTurnOf(projectId, messageId)
  await endWhatIsDone(projectId, action)
  assertNothingComesFirst(messageId, projectId, input.title, action)
  const { preview, fingerprint } = await describeAction(projectId, action)
  // An agent that has waited too long for an answer asks again: what it no longer waits for must not come to be.
  authorizeOperation()
  expireApprovals()
  return transaction(() => {
    const known = findPending(projectId, action, fingerprint)
    if (known) return known
    assertRoom(projectId, messageId)
    return createChatApproval({
      ...input,
      projectId,
      messageId,
      action,
      preview,
      fingerprint,
      expiresAt: Date.now() + APPROVAL_TTL_MS,
    })
  })
}

/** Asks the user to activate the schedule that an agent has proposed, and links the two. */
export async function requestScheduleApproval(
  projectId: string,
  messageId: string,
  request: ApprovalRequest,
): Promise<ChatApproval> {
  const { action, ...input } = parseRequest(request)
  if (action.kind !== 'schedule_activate') throw new Error('Only the activation of a schedule can be asked for here')
  assertTurnOf(projectId, messageId)
  authorizeOperation()
  expireApprovals()
  return transaction(() => {
    const described = describeSchedule(projectId, action)
    const known = findPending(projectId, action, described.fingerprint)
    if (known) return known
    assertRoom(projectId, messageId)
    const id = randomUUID()
    updateChatSchedule(action.scheduleId, { approvalId: id })
    return createChatApproval({
      ...input,
      id,
      projectId,
      messageId,
      action,
      ...described,
      expiresAt: Date.now() + APPROVAL_TTL_MS,
    })
  })
}

/** Title and reason are there to be read only: by the user, in the window, in notices and on phones. */
function parseRequest(request: ApprovalRequest) {
  const { title, reason, ...rest } = requestSchema.parse(request)
  return { ...rest, title: visibleText(title.trim().replace(/\s+/g, ' ')), reason: visibleText(reason) }
}

function assertTurnOf(projectId: string, messageId: string): void {
  const message = getChatMessage(messageId)
  if (message?.projectId !== projectId || message.role !== 'assistant') {
    throw new Error('Approval turn does not belong to the project')
  }
}

function findPending(projectId: string, action: object, fingerprint: string): ChatApproval | undefined {
  const text = JSON.stringify(action)
  return chatApprovalsIn('pending', projectId).find(
    ({ id, action: asked }) =>
      JSON.stringify(asked) === text && differenceOf(getChatApprovalFingerprint(id), fingerprint) === 'none',
  )
}

function assertRoom(projectId: string, messageId: string): void {
  if (chatApprovalsIn('pending', projectId).length >= MAX_PENDING) {
    throw new Error(`At most ${MAX_PENDING} pending approvals are allowed per project`)
  }
  if (countChatApprovals(messageId) >= MAX_PER_TURN) {
    throw new Error(`At most ${MAX_PER_TURN} new approvals are allowed per turn`)
  }
}

/** Oldest first. */
export function listApprovals(projectId: string): readonly ChatApproval[] {
  const { id } = getProject(projectId)
  expireApprovals()
  return listChatApprovals(id)
}

// Deciding

/** Accepts the action, which runs as soon as the chat is free. Whoever comes too late gets the approval as it stands. */
export function approve(id: string, input: { readonly secret?: string } = {}): ChatApproval {
  authorizeOperation()
  const approval = requireOpen(id)
  if (approval.status !== 'pending') return approval
  const secret = requireSecret(approval, input.secret)
  const accepted = transitionChatApproval(id, 'pending', 'approved', { decidedAt: Date.now() })
  if (!accepted) return requireApproval(id)
  setImmediate(() => {
    executeApproval(accepted, secret).catch((error: unknown) =>
      console.error('Approval executor failed', withoutSecret(errorText(error), secret)),
    )
  })
  return accepted
}

export function reject(id: string, note?: string): ChatApproval {
  if (note !== undefined && typeof note !== 'string') throw new Error('Invalid rejection note')
  const approval = requireOpen(id)
  if (approval.status !== 'pending') return approval
  const now = Date.now()
  const result = cut(note?.trim() ?? '', MAX_NOTE) || undefined
  const rejected = transaction(() => {
    const ended = transitionChatApproval(id, 'pending', 'rejected', { decidedAt: now, finishedAt: now, result })
    if (ended) goOnFrom(ended)
    return ended
  })
  chatRuntime().freed?.()
  return rejected ?? requireApproval(id)
}

/** The approval, which has expired by now if its time is over. */
function requireOpen(id: string): ChatApproval {
  const approval = requireApproval(id)
  const now = Date.now()
  const isOver = approval.status === 'pending' && approval.expiresAt <= now
  return (isOver && transitionChatApproval(id, 'pending', 'expired', { finishedAt: now })) || approval
}

function requireApproval(id: string): ChatApproval {
  const approval = getChatApproval(id)
  if (!approval) throw new Error('Approval not found')
  return approval
}

/** The token for a new MCP server comes from the user alone, and stays in memory until the server is saved. */
function requireSecret({ action }: ChatApproval, secret: unknown): string | undefined {
  const typed = actionSchema.parse(action)
  if (typed.kind !== 'mcp_add' || !needsToken(typed)) return undefined
  const token = typeof secret === 'string' ? secret.trim() : ''
  if (token === '' || token.length > MAX_TOKEN || /[\r\n\0]/.test(secret as string)) {
    throw new Error('A token is required to approve this MCP server')
  }
  return token
}

// Ending

/** For a schedule that is about to change or to go. What already runs can't be called back. */
export function invalidateScheduleApproval(approvalId: string): void {
  const patch = { finishedAt: Date.now(), result: 'Schedule changed or removed.' }
  if (transitionChatApproval(approvalId, 'pending', 'stale', patch)) return
  transitionChatApproval(approvalId, 'approved', 'stale', patch)
}

export function expireApprovals(now = Date.now()): void {
  for (const { id, expiresAt } of chatApprovalsIn('pending')) {
    if (expiresAt <= now) transitionChatApproval(id, 'pending', 'expired', { finishedAt: now })
  }
}

/** Ends what the last run of the application has left half done. Nobody knows how far it came, so it never runs again. */
export async function recoverApprovals(): Promise<void> {
  for (const status of ['approved', 'running'] as const) {
    for (const { id, projectId, action } of chatApprovalsIn(status)) {
      const { data } = actionSchema.safeParse(action)
      // What was staged would go with the user's own next commit. First: this start can be killed, too.
      if (data?.kind === 'repo_commit') await settleCommit(projectId, data)
      finishApproval(id, status, 'failed', INTERRUPTED_BY_RESTART)
    }
  }
  expireApprovals()
}
