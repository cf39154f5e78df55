/*
 * Listens for messages, clears and removals before it asks for the project's history, and holds
 * those events in `waiting` until the request settles. An answer goes to `applyStatus`, which
 * replays the held events over the snapshot and patches the project once; after a failure `follow`
 * takes them one by one. From then on `waiting` is null and each event goes straight to `follow`.
 */
import type { ChatMessage, ChatSnapshot } from '../../../../shared/types.ts'
import { withListed, withTurn, type Chats } from './chats.ts'
import { replayEvents, turnIn, turnOutside, type HistoryEvent } from './history.ts'
import { applyClear, mergeIncomingMessages } from './messages.ts'
import { isOver, mergeChatMessages, NO_TURN, withoutKeys } from './rules.ts'

/**
 * Follows only whether a reply is being written, until the returned function is called. What the chat shows stays as it
 * is: the chat may be open beside the view that asks.
 */
export function connectTurnStatus(chats: Chats, projectId: string, onSettled?: () => void): () => void {
  const { on, chat } = chats.api
  let alive = true
  const asked = chats.past.now()
  let waiting: HistoryEvent[] | null = []
  const announce = (event: HistoryEvent): void => {
    if (waiting) waiting.push(event)
    else follow(chats, projectId, event)
  }
  const unsubscribe = [
    on.chatChanged((message) => {
      if (message.projectId === projectId) announce({ kind: 'message', message })
    }),
    on.chatCleared(({ projectId: of, conversationId = null }) => {
      if (of === projectId) announce({ kind: 'cleared', conversationId })
    }),
    on.chatConversationRemoved(({ projectId: of, conversationId }) => {
      if (of === projectId) announce({ kind: 'removed', conversationId })
    }),
  ]
  chat.history(projectId).then(
    (snapshot) => {
      // Once the returned function has run, a late answer changes nothing and `onSettled` is not
      // called.
      if (!alive) return
      const events = waiting ?? []
      waiting = null
      applyStatus(chats, projectId, snapshot, asked, events)
      onSettled?.()
    },
    () => {
      if (!alive) return
      const events = waiting ?? []
      waiting = null
      // Without a snapshot the held events still count, in the order in which they came.
      // `onSettled` runs here too, so it doesn't tell success from failure.
      for (const event of events) follow(chats, projectId, event)
      onSettled?.()
    },
  )
  return () => {
    alive = false
    for (const end of unsubscribe) end()
  }
}

function follow(chats: Chats, projectId: string, event: HistoryEvent): void {
  if (event.kind === 'message') {
    mergeIncomingMessages(chats, projectId, [event.message], { adopt: false })
  } else if (event.kind === 'cleared') {
    applyClear(chats, projectId, event.conversationId)
  } else if (event.kind === 'removed') {
    chats.past.note('removed', event.conversationId)
    const chat = chats.of(projectId)
    const { activeMessageId, runningConversationId } = chat
    const turn = turnOutside({ activeMessageId, runningConversationId }, event.conversationId)
    chats.patch(projectId, withTurn(chat, turn))
  }
}

function applyStatus(
  chats: Chats,
  projectId: string,
  snapshot: ChatSnapshot,
  asked: number,
  events: readonly HistoryEvent[],
): void {
  const chat = chats.of(projectId)
  const listed = new Set(snapshot.conversations.map(({ id }) => id))
  // With messages held for a and b and a snapshot that lists b and c, a is dropped from the cache
  // and from the loaded conversations.
  const unlisted = new Set(Object.keys(chat.messagesByConversation).filter((id) => !listed.has(id)))
  const cache = withoutKeys(chat.messagesByConversation, unlisted)
  // Null when the snapshot names no conversation and has no messages; the cache then goes into the
  // replay without an addition.
  const own = snapshot.conversationId ?? snapshot.messages[0]?.conversationId ?? null
  const replayed = replayEvents(chats, projectId, events, {
    cache: own === null ? cache : { ...cache, [own]: mergeChatMessages([], snapshot.messages, projectId, own) },
    loaded: withoutKeys(chat.loadedConversations, unlisted),
    turn: turnIn(snapshot),
  })

  const turn = isOver(replayed.cache, replayed.turn) ? NO_TURN : replayed.turn
  // Left over from a connection that has not seen their end.
  const isStale = ({ id, status }: ChatMessage): boolean => status === 'running' && id !== turn.activeMessageId
  // One stale message costs its conversation all cached messages and the loaded mark, so that it
  // no longer passes for complete.
  const outdated = new Set(
    Object.entries(replayed.cache).flatMap(([id, messages]) => (messages.some(isStale) ? [id] : [])),
  )
  const messagesByConversation = withoutKeys(replayed.cache, outdated)
  const answered = new Map(snapshot.messages.map((message) => [message.id, message]))
  // At equal revisions the window's own record stays; with 3 here and 5 in the snapshot, the
  // snapshot's is taken.
  const newer = (message: ChatMessage): ChatMessage => {
    const copy = answered.get(message.id)
    return copy && copy.revision > message.revision ? copy : message
  }
  const { activeConversationId: shown } = chat
  const onShow = chat.messages.map(newer).filter((message) => !isStale(message))
  // The spread comes second, so `onShow` counts only where the shown conversation has no entry
  // left, for instance because it was dropped above as unlisted or outdated.
  chats.patch(projectId, {
    conversations: withListed(chats, projectId, chat.conversations, snapshot.conversations, asked),
    messagesByConversation: shown === null ? messagesByConversation : { [shown]: onShow, ...messagesByConversation },
    loadedConversations: withoutKeys(replayed.loaded, outdated),
    ...withTurn(chat, turn),
  })
}
