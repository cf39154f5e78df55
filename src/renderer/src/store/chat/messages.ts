import type { ChatMessage } from '../../../../shared/types.ts'
import { isEmptiedSince, withTurn, type Chats } from './chats.ts'
import { findRunningInCache, mergeChatMessages, NO_TURN, turnOf, type RunningTurn } from './rules.ts'
import type { ChatProjectState } from './state.ts'

type MessageCache = ChatProjectState['messagesByConversation']

/** The messages of an answer beside those at hand. Where the conversation was cleared since, they may be gone. */
export function withAnswered(
  chats: Chats,
  projectId: string,
  cache: MessageCache,
  answer: { readonly conversationId: string; readonly messages: readonly ChatMessage[]; readonly asked: number },
): MessageCache {
  const { conversationId, messages, asked } = answer
  const cached = cache[conversationId] ?? []
  const merged = isEmptiedSince(chats, projectId, conversationId, asked)
    ? cached
    : mergeChatMessages(cached, messages, projectId, conversationId)
  return { ...cache, [conversationId]: merged }
}

/** Takes over messages as the core announces them. Where nothing is shown yet, their conversation can be. */
export function mergeIncomingMessages(
  chats: Chats,
  projectId: string,
  incoming: readonly ChatMessage[],
  { adopt }: { readonly adopt: boolean },
): void {
  const chat = chats.of(projectId)
  const messages = incoming.filter((message) => message.projectId === projectId)
  const cache: Record<string, readonly ChatMessage[]> = { ...chat.messagesByConversation }
  for (const message of messages) {
    const { conversationId } = message
    cache[conversationId] = mergeChatMessages(cache[conversationId] ?? [], [message], projectId, conversationId)
  }
  const shown = chat.activeConversationId ?? (adopt ? (messages[0]?.conversationId ?? null) : null)
  chats.patch(projectId, {
    messagesByConversation: cache,
    activeConversationId: shown,
    ...withTurn(chat, turnAfter(chat, messages, cache, shown)),
  })
}

function turnAfter(
  chat: ChatProjectState,
  messages: readonly ChatMessage[],
  cache: MessageCache,
  shown: string | null,
): RunningTurn {
  const begun = messages.find(({ status }) => status === 'running')
  if (begun) return turnOf(begun)
  const { activeMessageId, runningConversationId } = chat
  const ended = messages.some(({ id }) => id === activeMessageId)
  if (activeMessageId !== null && !ended) return { activeMessageId, runningConversationId }
  const other = findRunningInCache(cache, shown)
  return other ? turnOf(other) : NO_TURN
}

/** The messages of a conversation as far as the window has them. */
export function messagesAtHand(chat: ChatProjectState, conversationId: string): readonly ChatMessage[] {
  return (
    chat.messagesByConversation[conversationId] ?? (chat.activeConversationId === conversationId ? chat.messages : [])
  )
}

/** Empties a conversation here, as the core has done; without one the whole project's chat. Approvals stay. */
export function applyClear(chats: Chats, projectId: string, conversationId: string | null): void {
  const chat = chats.of(projectId)
  chats.past.note('cleared', conversationId ?? projectId)
  if (conversationId === null) {
    const { activeConversationId: shown } = chat
    chats.patch(projectId, {
      messagesByConversation: shown === null ? {} : { [shown]: [] },
      ...withTurn(chat, NO_TURN),
    })
    return
  }
  chats.patch(projectId, {
    messagesByConversation: { ...chat.messagesByConversation, [conversationId]: [] },
    ...(chat.runningConversationId === conversationId ? withTurn(chat, NO_TURN) : {}),
  })
}
