import { hasWindow, notify } from '../../platform/shell.ts'
import type { OpenChat } from '../../shared/api.ts'
import { cut } from '../../shared/texts.ts'
import type { ChatApproval, ChatMessage } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { chatApprovalsIn } from '../db/chatApprovals.ts'
import { getProject } from '../db/projects.ts'
import { emit, subscribe } from '../events.ts'
import { readChatState, writeChatState } from './schedules/state.ts'

const MAX_BODY = 1000
const MAX_REASON = 300
const USER_NOTICE_INTERVAL_MS = 60_000

interface ViewState {
  readonly projectId: string
  /** Null or absent: the one that the project's chat opens with. */
  readonly conversationId?: string | null | undefined
}

/** The chat that the user is looking at. The page tells, also when its window has lost the focus or is hidden. */
let view: ViewState | undefined

let showWindow: (() => Promise<void>) | undefined

/** Tells the user of approvals that wait, also of those from before. Gives back what ends all notices. */
export function startChatNotifications(show: () => Promise<void>): () => void {
  showWindow = show
  const unsubscribe = subscribe(({ type, payload }) => {
    if (type === 'chatApprovalChanged') notifyChatApproval(payload)
  })
  chatApprovalsIn('pending').forEach(notifyChatApproval)
  return () => {
    unsubscribe()
    showWindow = undefined
    view = undefined
  }
}

export function setChatViewState(projectId: string | null, conversationId?: string | null): void {
  const isName = (value: unknown): boolean => typeof value === 'string' && value.trim() !== ''
  const valid = (projectId === null || isName(projectId)) && (conversationId == null || isName(conversationId))
  if (!valid) throw new ServiceError('invalid_request', 'Invalid chat view state')
  view = projectId === null ? undefined : { projectId: getProject(projectId).id, conversationId }
}

function watching(projectId: string, conversationId: string): boolean {
  if (!hasWindow() || view?.projectId !== projectId) return false
  return view.conversationId == null || view.conversationId === conversationId
}

/** A reply that nobody has asked for just now. One that the user sees being written needs no notice, then or later. */
export function notifyChatResult(message: ChatMessage): void {
  const { id, role, source, status, projectId, conversationId, content, error } = message
  if (role !== 'assistant' || source === 'user' || status === 'running') return
  if (!isFirst(`result:${id}`) || watching(projectId, conversationId)) return
  deliver(content || error || `Chat ${status}`, { projectId, conversationId })
}

function notifyChatApproval({ id, status, title, projectId, conversationId }: ChatApproval): void {
  if (status !== 'pending' || !isFirst(`approval:${id}`)) return
  const conversation = conversationId === null ? {} : { conversationId }
  deliver(`Approval required: ${title}`, { projectId, ...conversation, approvalId: id })
}

/** What an agent wants to tell the user; at most one a minute for each project. */
export function notifyChatUser(projectId: string, text: string): boolean {
  if (operationsStopping()) return false
  const now = Date.now()
  const last = readChatState<number>(`notifyUser:${projectId}`) ?? -Infinity
  // A time from ahead was noted while the clock was wrong.
  if (Math.abs(now - last) < USER_NOTICE_INTERVAL_MS) return false
  writeChatState(`notifyUser:${projectId}`, now)
  return deliver(text, { projectId })
}

export function notifyChatBudget(projectId: string): void {
  deliver('Autonomous chat budget reached. Automatic runs will resume when the budget becomes available.', {
    projectId,
  })
}

export function notifyChatAgentUnavailable(projectId: string, reason: string): void {
  deliver(
    `Agent mode paused: no configured agent is installed or available. Watch and scheduled Agent runs are skipped until one is. ${cut(reason, MAX_REASON)}`,
    { projectId },
  )
}

/** Whether the user has not been told of it before, in this run or an earlier one. */
function isFirst(occasion: string): boolean {
  const key = `notification:${occasion}`
  if (operationsStopping() || readChatState(key) !== undefined) return false
  writeChatState(key, Date.now())
  return true
}

/** Whether a notice was shown. A click on it leads to what it is about. */
function deliver(body: string, chat: OpenChat): boolean {
  if (operationsStopping()) return false
  try {
    const title = `kIVO — ${getProject(chat.projectId).name}`
    return notify({ title, body: cut(body, MAX_BODY), onClick: () => open(chat) })
  } catch (error) {
    console.warn('The user could not be notified', error)
    return false
  }
}

function open(chat: OpenChat): void {
  if (operationsStopping() || !showWindow) return
  showWindow()
    .then(() => emit.openChat(chat))
    .catch((error: unknown) => console.warn('The chat of a notice could not be shown', error))
}
