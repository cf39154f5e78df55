import { createStore, type StoreApi } from 'zustand/vanilla'
import type { KivoApi } from '../../../../shared/api.ts'
import type { ChatApproval, ChatConversation, ChatSnapshot } from '../../../../shared/types.ts'
import {
  draftKey,
  mergeChatConversations,
  NEW_CONVERSATION_DRAFT_KEY,
  NO_TURN,
  orphanApprovalsFor,
  type RunningTurn,
} from './rules.ts'
import { EMPTY_CHAT, type ChatProjectState, type ChatState } from './state.ts'

export type ChatApi = Pick<KivoApi, 'chat' | 'on'>

/** What the parts of the chat store share: the copy that views see, and what is needed to tell old answers from new. */
export interface Chats {
  readonly api: ChatApi
  readonly store: StoreApi<ChatState>
  readonly of: (projectId: string) => ChatProjectState
  readonly patch: (projectId: string, patch: Partial<Omit<ChatProjectState, 'draft' | 'messages'>>) => void
  /** Counts how often another conversation was shown: only the newest choice is answered. */
  readonly switches: SwitchCount
  /** By project: the conversation to show once its chat has come. */
  readonly toOpen: Map<string, string>
  readonly past: Past
}

export function createChats(api: ChatApi): Chats {
  const store = createStore<ChatState>()(() => ({ projects: {}, focusApproval: null }))
  const of = (projectId: string): ChatProjectState => store.getState().projects[projectId] ?? EMPTY_CHAT
  return {
    api,
    store,
    of,
    patch: (projectId, patch) => {
      const before = of(projectId)
      const chat = onShow({ ...before, ...patch }, before)
      store.setState(({ projects }) => ({ projects: { ...projects, [projectId]: chat } }))
    },
    switches: createSwitchCount(),
    toOpen: new Map(),
    past: createPast(),
  }
}

/** What the composer and the conversation on show hold, whatever has changed. A new connection leaves messages in sight. */
export function onShow(chat: ChatProjectState, before = EMPTY_CHAT): ChatProjectState {
  const { activeConversationId: shown, messagesByConversation } = chat
  const last = shown === before.activeConversationId ? before.messages : EMPTY_CHAT.messages
  const messages = (shown !== null && messagesByConversation[shown]) || last
  // A message on its way takes along what was written since.
  const isFirst = before.activeConversationId === null && shown !== null && !chat.sending
  const drafts = isFirst ? withWritten(chat.drafts, shown) : chat.drafts
  return { ...chat, messages, drafts, draft: drafts[draftKey(shown)] ?? '' }
}

/** What was written while no conversation was there goes on in the one that has come. */
function withWritten(drafts: ChatProjectState['drafts'], shown: string): ChatProjectState['drafts'] {
  const { [NEW_CONVERSATION_DRAFT_KEY]: written, ...others } = drafts
  return written ? { ...others, [shown]: [others[shown], written].filter(Boolean).join('\n') } : drafts
}

interface SwitchCount {
  readonly now: (projectId: string) => number
  /** Gives the new number. */
  readonly raise: (projectId: string) => number
}

function createSwitchCount(): SwitchCount {
  const counts = new Map<string, number>()
  const now = (projectId: string): number => counts.get(projectId) ?? 0
  return {
    now,
    raise: (projectId) => {
      counts.set(projectId, now(projectId) + 1)
      return now(projectId)
    },
  }
}

type Happening = 'connected' | 'announced' | 'cleared' | 'removed'

/**
 * Remembers what makes earlier answers wrong. An answer can be put together before something happens and arrive after it:
 * whoever asks notes the time, and looks here what has happened since.
 */
interface Past {
  readonly now: () => number
  /** To a conversation, a schedule or the whole project. */
  readonly note: (what: Happening, id: string) => void
  readonly since: (asked: number, what: Happening, id: string) => boolean
}

function createPast(): Past {
  const last = new Map<string, number>()
  let time = 0
  return {
    now: () => time,
    note: (what, id) => last.set(`${what} ${id}`, ++time),
    since: (asked, what, id) => (last.get(`${what} ${id}`) ?? 0) > asked,
  }
}

/** Put together before the present connection, whose own answers know better. */
export function isOutdated({ past }: Chats, projectId: string, asked: number): boolean {
  return past.since(asked, 'connected', projectId)
}

/** The conversations at hand with those of an answer, but for those that were removed since the question. */
export function withListed(
  { past }: Chats,
  projectId: string,
  cached: readonly ChatConversation[],
  listed: readonly ChatConversation[],
  asked: number,
): readonly ChatConversation[] {
  const there = listed.filter(({ id }) => !past.since(asked, 'removed', id))
  return mergeChatConversations(cached, there, projectId)
}

/** The messages of a conversation are not what they were at the time of the question. */
export function isEmptiedSince({ past }: Chats, projectId: string, conversationId: string, asked: number): boolean {
  return (
    past.since(asked, 'cleared', conversationId) ||
    past.since(asked, 'cleared', projectId) ||
    past.since(asked, 'removed', conversationId)
  )
}

/** The running turn, and the mark of the reply being stopped if it is still that one. */
export function withTurn(
  chat: ChatProjectState,
  turn: RunningTurn,
): RunningTurn & Pick<ChatProjectState, 'stoppingMessageId'> {
  const { stoppingMessageId } = chat
  return { ...turn, stoppingMessageId: stoppingMessageId === turn.activeMessageId ? stoppingMessageId : null }
}

/**
 * The running turn that an answer names. Only what is not in use can be removed or cleared: where that has happened since
 * the question, the turn is over.
 */
export function turnNamed(chats: Chats, projectId: string, snapshot: ChatSnapshot, asked: number): RunningTurn {
  const { activeMessageId } = snapshot
  const runningConversationId = snapshot.activeConversationId ?? snapshot.conversationId
  if (activeMessageId === null || runningConversationId === null) return NO_TURN
  return isEmptiedSince(chats, projectId, runningConversationId, asked)
    ? NO_TURN
    : { activeMessageId, runningConversationId }
}

/** The approvals after a conversation was emptied or removed, whose messages took them along. */
export function approvalsWithout(
  approvals: readonly ChatApproval[],
  conversationId: string,
  messages: readonly { readonly id: string }[],
): readonly ChatApproval[] {
  const gone = new Set(messages.map(({ id }) => id))
  return orphanApprovalsFor(
    approvals,
    (approval) => approval.conversationId === conversationId || gone.has(approval.messageId),
  )
}
