import type {
  ChatApproval,
  ChatConversation,
  ChatMessage,
  ChatSchedule,
  ApprovalStatus,
} from '../../../../shared/types.ts'
import type { ApprovalActionState, ById, ChatProjectState } from './state.ts'

/** Where the text is kept that is written while no conversation is on show. */
export const NEW_CONVERSATION_DRAFT_KEY = '__new__'

export function draftKey(conversationId: string | null): string {
  return conversationId ?? NEW_CONVERSATION_DRAFT_KEY
}

/** A reply is being written, sent, stopped, undone or cleared somewhere in the project. */
export function isChatTurnBusy(chat: ChatProjectState): boolean {
  return (
    chat.sending ||
    chat.clearing ||
    chat.stoppingMessageId !== null ||
    chat.undoingMessageId !== null ||
    chat.activeMessageId !== null ||
    chat.runningConversationId !== null ||
    runningMessage(chat.messages) !== undefined
  )
}

/** A conversation in use can neither be cleared nor deleted. */
export function isConversationBusy(chat: ChatProjectState, conversationId: string | null): boolean {
  if (chat.clearing || chat.undoingMessageId !== null) return true
  if (conversationId === null) {
    return (
      chat.sending ||
      chat.activeMessageId !== null ||
      chat.runningConversationId !== null ||
      runningMessage(chat.messages) !== undefined
    )
  }
  if (conversationId === chat.runningConversationId || conversationId === chat.deletingConversationId) return true
  const shownBusy = chat.sending || chat.stoppingMessageId !== null || runningMessage(chat.messages) !== undefined
  if (conversationId === chat.activeConversationId && shownBusy) return true
  return runningMessage(chat.messagesByConversation[conversationId] ?? []) !== undefined
}

// An answer may have been computed before an event that is already here. Of two copies of a record the one with the
// higher revision is newer; at the same revision the one at hand stays.

export function mergeChatConversations(
  cached: readonly ChatConversation[],
  incoming: readonly ChatConversation[],
  projectId: string,
): readonly ChatConversation[] {
  const belongs = (record: ChatConversation): boolean => record.projectId === projectId
  return merge(cached, incoming, belongs, isNewer).sort(
    (a, b) => b.updatedAt - a.updatedAt || b.createdAt - a.createdAt || byId(a, b),
  )
}

export function mergeChatMessages(
  cached: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
  projectId: string,
  conversationId: string,
): readonly ChatMessage[] {
  const belongs = (record: ChatMessage): boolean =>
    record.projectId === projectId && record.conversationId === conversationId
  return merge(cached, incoming, belongs, isNewer).sort((a, b) => a.sequence - b.sequence)
}

export function mergeChatSchedules(
  cached: readonly ChatSchedule[],
  incoming: readonly ChatSchedule[],
  projectId: string,
): readonly ChatSchedule[] {
  const belongs = (record: ChatSchedule): boolean => record.projectId === projectId
  return merge(cached, incoming, belongs, isNewer).sort(byAge)
}

export function mergeChatApprovals(
  cached: readonly ChatApproval[],
  incoming: readonly ChatApproval[],
  projectId: string,
): readonly ChatApproval[] {
  const belongs = (record: ChatApproval): boolean => record.projectId === projectId
  // The core takes an approval out of a cleared conversation without a new revision. It never puts one back.
  const replaces = (last: ChatApproval, next: ChatApproval): boolean =>
    isNewer(last, next) ||
    (last.revision === next.revision && last.conversationId !== null && next.conversationId === null)
  return merge(cached, incoming, belongs, replaces).sort(byAge)
}

function merge<Item extends { readonly id: string }>(
  cached: readonly Item[],
  incoming: readonly Item[],
  belongs: (item: Item) => boolean,
  replaces: (last: Item, next: Item) => boolean,
): Item[] {
  const merged = new Map(cached.filter(belongs).map((item) => [item.id, item]))
  for (const next of incoming.filter(belongs)) {
    const last = merged.get(next.id)
    if (!last || replaces(last, next)) merged.set(next.id, next)
  }
  return [...merged.values()]
}

function isNewer(last: { readonly revision: number }, next: { readonly revision: number }): boolean {
  return last.revision < next.revision
}

function byAge(a: ChatSchedule | ChatApproval, b: ChatSchedule | ChatApproval): number {
  return a.createdAt - b.createdAt || byId(a, b)
}

function byId(a: { readonly id: string }, b: { readonly id: string }): number {
  return a.id < b.id ? -1 : Number(a.id > b.id)
}

interface ApprovalPartition {
  /** Those of the messages on show. */
  readonly byMessageId: ById<readonly ChatApproval[]>
  /** Those whose message is gone: first what is still open, then the newest. */
  readonly orphans: readonly ChatApproval[]
  /** What waits for the user, in all conversations. */
  readonly pending: readonly ChatApproval[]
  /** The same, and what is being executed. */
  readonly active: readonly ChatApproval[]
}

const ACTIVE: readonly ApprovalStatus[] = ['pending', 'approved', 'running']

export function partitionApprovals(
  messages: readonly ChatMessage[],
  approvals: readonly ChatApproval[],
): ApprovalPartition {
  const shown = new Set(messages.map(({ id }) => id))
  const byMessageId: Record<string, ChatApproval[]> = {}
  const orphans: ChatApproval[] = []
  for (const approval of approvals) {
    if (shown.has(approval.messageId)) (byMessageId[approval.messageId] ??= []).push(approval)
    else if (approval.conversationId === null) orphans.push(approval)
  }
  const isActive = ({ status }: ChatApproval): boolean => ACTIVE.includes(status)
  return {
    byMessageId,
    orphans: orphans.sort(
      (a, b) => Number(isActive(b)) - Number(isActive(a)) || b.createdAt - a.createdAt || byId(a, b),
    ),
    pending: approvals.filter(({ status }) => status === 'pending'),
    active: approvals.filter(isActive),
  }
}

export function runningMessage(messages: readonly ChatMessage[]): ChatMessage | undefined {
  return messages.find(({ status }) => status === 'running')
}

type MessageCache = ChatProjectState['messagesByConversation']

export function findRunningInCache(cache: MessageCache, preferred: string | null): ChatMessage | undefined {
  const first = preferred === null ? undefined : runningMessage(cache[preferred] ?? [])
  if (first) return first
  for (const messages of Object.values(cache)) {
    const running = runningMessage(messages)
    if (running) return running
  }
  return undefined
}

/** The reply that is being written, and where. */
export type RunningTurn = Pick<ChatProjectState, 'activeMessageId' | 'runningConversationId'>

export const NO_TURN: RunningTurn = { activeMessageId: null, runningConversationId: null }

/** The turn is over, by a message that came before the answer which names it. */
export function isOver(cache: MessageCache, { activeMessageId, runningConversationId }: RunningTurn): boolean {
  if (activeMessageId === null || runningConversationId === null) return false
  const message = cache[runningConversationId]?.find(({ id }) => id === activeMessageId)
  return message !== undefined && message.status !== 'running'
}

/** The running turn as the messages at hand have it, which know better than the answer that named one. */
export function reconcileRunning(cache: MessageCache, named: RunningTurn, preferred: string | null): RunningTurn {
  const turn = isOver(cache, named) ? NO_TURN : named
  if (turn.activeMessageId !== null) return turn
  const running = findRunningInCache(cache, preferred)
  return running ? turnOf(running) : turn
}

export function turnOf(message: ChatMessage): RunningTurn {
  return { activeMessageId: message.id, runningConversationId: message.conversationId }
}

/** Takes approvals out of their conversation, as the core does when their message is gone. */
export function orphanApprovalsFor(
  approvals: readonly ChatApproval[],
  isGone: (approval: ChatApproval) => boolean,
): readonly ChatApproval[] {
  const matches = (approval: ChatApproval): boolean => approval.conversationId !== null && isGone(approval)
  if (!approvals.some(matches)) return approvals
  return approvals.map((approval) => (matches(approval) ? { ...approval, conversationId: null } : approval))
}

/** Releases the decisions that are known to have been taken. */
export function reconcileApprovalActions(
  actions: ById<ApprovalActionState>,
  approvals: readonly ChatApproval[],
): ById<ApprovalActionState> {
  const settled = approvals.filter(({ id, status }) => status !== 'pending' && actions[id]?.submitting === false)
  return settled.length === 0 ? actions : withoutKeys(actions, new Set(settled.map(({ id }) => id)))
}

export function withoutKeys<Value>(map: ById<Value>, keys: ReadonlySet<string>): ById<Value> {
  return Object.fromEntries(Object.entries(map).filter(([key]) => !keys.has(key)))
}
