/*
 * Puts a project's chat together from a first answer of the core and the events announced since it
 * was asked for. A mutable replay starts from the snapshot, takes the events one after the other,
 * and then goes into the store as a single patch. Opening or loading a conversation follows that
 * patch. Callers that need just the messages and the running turn go through the same event steps
 * with replayEvents.
 */
import type { ChatConversation, ChatMessage, ChatSnapshot } from '../../../../shared/types.ts'
import { withListed, withTurn, type Chats } from './chats.ts'
import { openConversation, startShowing } from './conversations.ts'
import {
  findRunningInCache,
  isOver,
  mergeChatConversations,
  mergeChatMessages,
  NO_TURN,
  turnOf,
  withoutKeys,
  type RunningTurn,
} from './rules.ts'
import type { ChatProjectState } from './state.ts'

/** What the core announces of conversations and their messages. */
export type HistoryEvent =
  | { readonly kind: 'message'; readonly message: ChatMessage }
  | { readonly kind: 'conversation'; readonly conversation: ChatConversation }
  | { readonly kind: 'removed'; readonly conversationId: string }
  /** Null: the whole project's. */
  | { readonly kind: 'cleared'; readonly conversationId: string | null }

interface HistoryAnswer {
  readonly snapshot: ChatSnapshot
  readonly asked: number
  /** What was announced since the question, in this order. */
  readonly events: readonly HistoryEvent[]
  readonly epoch: number
  readonly wanted: string | null
  /** The user has chosen a conversation meanwhile. */
  readonly switched: boolean
}

/** The chat while an answer and the events since its question are put together. */
interface Replay {
  conversations: readonly ChatConversation[]
  cache: ChatProjectState['messagesByConversation']
  loaded: ChatProjectState['loadedConversations']
  drafts: ChatProjectState['drafts']
  shown: string | null
  turn: RunningTurn
  /** The conversation on show was removed, and this one took its place. */
  fallback: string | null
}

/** Puts a connection's first answer in place of what an earlier connection has left. */
export function applyHistory(chats: Chats, projectId: string, answer: HistoryAnswer): void {
  const { snapshot, asked, events, epoch, wanted, switched } = answer
  const chat = chats.of(projectId)
  // Without a conversation id the answer is placed by its first message. Null means that it names
  // none, and the cached messages then stay as they are.
  const own = snapshot.conversationId ?? snapshot.messages[0]?.conversationId ?? null
  // An empty list goes in rather than the cached conversations, so that entries of an earlier
  // connection are not carried over.
  const conversations = withListed(chats, projectId, [], snapshot.conversations, asked)
  const isListed = conversations.some(({ id }) => id === wanted)
  // The answered conversation is merged into an empty list, which replaces its cached messages,
  // while the others keep theirs. If the user has not switched and wanted is 'b', 'b' is shown
  // when listed; otherwise the answered one, then the first of the list.
  const replay: Replay = {
    conversations,
    cache:
      own === null
        ? chat.messagesByConversation
        : { ...chat.messagesByConversation, [own]: mergeChatMessages([], snapshot.messages, projectId, own) },
    loaded: own === null ? chat.loadedConversations : { ...chat.loadedConversations, [own]: true },
    drafts: chat.drafts,
    shown: switched ? chat.activeConversationId : ((isListed ? wanted : own) ?? conversations[0]?.id ?? null),
    turn: turnIn(snapshot),
    fallback: null,
  }
  // The order matters: a message followed by a clear leaves an empty list, a clear followed by a
  // message leaves that message.
  for (const event of events) replayEvent(chats, projectId, replay, event, switched)
  // The user can have chosen one that was removed while nobody listened.
  if (!replay.conversations.some(({ id }) => id === replay.shown)) showFirst(replay)

  const { cache, loaded, shown, fallback } = replay
  const running = findRunningInCache(cache, shown)
  // A message that is running in the cache wins. Otherwise the replayed turn holds, unless the
  // cache already has its message as ended.
  const turn = running ? turnOf(running) : isOver(cache, replay.turn) ? NO_TURN : replay.turn
  const stays = shown === chat.activeConversationId
  // What the user has chosen is gone, and its answer may still come.
  if (switched && !stays) chats.switches.raise(projectId)
  chats.patch(projectId, {
    conversations: replay.conversations,
    activeConversationId: shown,
    messagesByConversation: cache,
    loadedConversations: loaded,
    drafts: replay.drafts,
    ...withTurn(chat, turn),
    loading: false,
    loaded: true,
    switchingConversation: switched && stays && chat.switchingConversation,
    historySyncedEpoch: epoch,
  })

  // A conversation that waits to be opened goes before the fallback, so at most one of the two is
  // started.
  const waiting = chats.toOpen.get(projectId)
  if (waiting !== undefined) openConversation(chats, projectId, waiting)
  else if (fallback !== null && fallback === shown) startShowing(chats, projectId, fallback)
}

/** The messages and the running turn of an answer, after what was announced since its question. */
export function replayEvents(
  chats: Chats,
  projectId: string,
  events: readonly HistoryEvent[],
  from: Pick<Replay, 'cache' | 'loaded' | 'turn'>,
): Pick<Replay, 'cache' | 'loaded' | 'turn'> {
  // Nothing is on show in this replay, and switched is passed as true, so a message cannot pick a
  // conversation to show.
  const replay: Replay = { ...from, conversations: [], drafts: {}, shown: null, fallback: null }
  for (const event of events) replayEvent(chats, projectId, replay, event, true)
  return replay
}

export function turnIn({ activeMessageId, activeConversationId, conversationId }: ChatSnapshot): RunningTurn {
  // A reply can run in another conversation than the one the answer is about, so the active id
  // goes first. A turn needs both ids; with either missing there is none.
  const runningConversationId = activeConversationId ?? conversationId
  return activeMessageId === null || runningConversationId === null
    ? NO_TURN
    : { activeMessageId, runningConversationId }
}

function replayEvent(chats: Chats, projectId: string, replay: Replay, event: HistoryEvent, switched: boolean): void {
  switch (event.kind) {
    case 'conversation':
      replay.conversations = mergeChatConversations(replay.conversations, [event.conversation], projectId)
      return
    case 'removed':
      // Noted so that an answer asked for earlier does not bring the conversation back; foldTurn,
      // for one, looks for this note.
      chats.past.note('removed', event.conversationId)
      dropConversation(replay, event.conversationId)
      return
    case 'cleared':
      // A clear of the whole project has no conversation id and is noted under the project's.
      chats.past.note('cleared', event.conversationId ?? projectId)
      // The keys stay when everything is cleared: { a: [m1], b: [m2] } becomes { a: [], b: [] }.
      replay.cache =
        event.conversationId === null
          ? Object.fromEntries(Object.keys(replay.cache).map((id) => [id, []]))
          : { ...replay.cache, [event.conversationId]: [] }
      replay.turn = turnOutside(replay.turn, event.conversationId)
      return
    case 'message':
      replay.cache = withMessage(replay.cache, event.message)
      replay.turn = turnAfterMessage(replay.turn, event.message)
      // The first message decides when nothing is on show; later ones find shown already set.
      if (!switched) replay.shown ??= event.message.conversationId
  }
}

function dropConversation(replay: Replay, conversationId: string): void {
  const gone = new Set([conversationId])
  replay.conversations = replay.conversations.filter(({ id }) => id !== conversationId)
  replay.cache = withoutKeys(replay.cache, gone)
  replay.loaded = withoutKeys(replay.loaded, gone)
  replay.drafts = withoutKeys(replay.drafts, gone)
  replay.turn = turnOutside(replay.turn, conversationId)
  // Comes last, because showFirst picks from the conversations that remain and looks at their
  // loaded marks.
  if (replay.shown === conversationId) showFirst(replay)
}

function showFirst(replay: Replay): void {
  replay.shown = replay.conversations[0]?.id ?? null
  // Only a conversation that is not loaded becomes the fallback, as that is the one whose messages
  // must still be fetched.
  replay.fallback = replay.shown !== null && !replay.loaded[replay.shown] ? replay.shown : null
}

function withMessage(
  cache: ChatProjectState['messagesByConversation'],
  message: ChatMessage,
): ChatProjectState['messagesByConversation'] {
  const { projectId, conversationId } = message
  const merged = mergeChatMessages(cache[conversationId] ?? [], [message], projectId, conversationId)
  return { ...cache, [conversationId]: merged }
}

function turnAfterMessage(turn: RunningTurn, message: ChatMessage): RunningTurn {
  // A running message takes over the turn, whichever was there. An ended one closes just its own,
  // so the end of m1 leaves a turn of m2 alone.
  if (message.status === 'running') return turnOf(message)
  return message.id === turn.activeMessageId ? NO_TURN : turn
}

/** The turn, unless it was in the conversation that is cleared or gone. Null: all of them. */
export function turnOutside(turn: RunningTurn, conversationId: string | null): RunningTurn {
  return conversationId === null || conversationId === turn.runningConversationId ? NO_TURN : turn
}
