/*
 * Shows, opens, creates, deletes and removes conversations in a project's chat state. Requests run
 * alongside announcements, so functions that wait for an answer take a mark from `chats.past`
 * first and afterwards read the state anew, weighing the answer against what was noted since.
 * `chats.switches` settles which conversation is shown: a newer switch makes an older load late,
 * and its answer is dropped. Removal is the shared end of a deletion here, a removal announced by
 * the core and a load that finds its conversation missing, and it may itself start showing another
 * one.
 */
import { errorText } from '../../../../shared/texts.ts'
import type { ChatConversation, ChatSnapshot } from '../../../../shared/types.ts'
import { inBackground } from '../../lib/inBackground.ts'
import { approvalsWithout, isOutdated, turnNamed, withListed, withTurn, type Chats } from './chats.ts'
import { messagesAtHand, withAnswered } from './messages.ts'
import {
  findRunningInCache,
  isConversationBusy,
  isOver,
  mergeChatConversations,
  NO_TURN,
  turnOf,
  withoutKeys,
} from './rules.ts'
import type { ChatProjectState } from './state.ts'

/** Shows a conversation at once, with what is known of it, and loads it. */
export async function showConversation(chats: Chats, projectId: string, conversationId: string): Promise<void> {
  const before = chats.of(projectId)
  const turn = chats.switches.raise(projectId)
  const asked = chats.past.now()
  // True once something else has raised the project's switch, for instance a second choice made
  // while the first was loading. Success and failure are both dropped then, as the state belongs
  // to the newer switch.
  const isLate = (): boolean => chats.switches.now(projectId) !== turn
  chats.patch(projectId, {
    activeConversationId: conversationId,
    switchingConversation: before.loadedConversations[conversationId] === undefined,
    error: null,
  })
  let answer: ChatSnapshot
  try {
    answer = await chats.api.chat.history(projectId, conversationId)
  } catch (error) {
    if (isLate()) return
    // The conversation is the shown one here, so its removal picks another and may load that in
    // turn. Each such round takes one conversation out of the list.
    if (isConversationMissing(error)) removeConversation(chats, projectId, conversationId)
    else chats.patch(projectId, { switchingConversation: false, error: errorText(error) })
    return
  }
  if (isLate()) return
  // Read again after the wait: messages and conversations announced meanwhile are in this state
  // but not in `before`.
  const chat = chats.of(projectId)
  const cache = withAnswered(chats, projectId, chat.messagesByConversation, {
    conversationId,
    messages: answer.messages,
    asked,
  })
  const named = turnNamed(chats, projectId, answer, asked)
  // A running message in the cache decides first, since it can be newer than the answer. Without
  // one, the turn the answer names counts, unless the cache shows that it is over.
  const running = findRunningInCache(cache, conversationId)
  // Without the connection's history, the conversations at hand can be those of an earlier one.
  const cached = hasNoHistory(chat)
    ? chat.conversations.filter(({ id }) => chats.past.since(asked, 'announced', id))
    : chat.conversations
  // When the connection's history had failed, this answer takes its place and the sync epoch
  // becomes the current connection's. Otherwise the epoch stays, since one conversation's load
  // doesn't stand for the connection's.
  chats.patch(projectId, {
    conversations: withListed(chats, projectId, cached, answer.conversations, asked),
    activeConversationId: conversationId,
    messagesByConversation: cache,
    loadedConversations: { ...chat.loadedConversations, [conversationId]: true },
    ...withTurn(chat, running ? turnOf(running) : isOver(cache, named) ? NO_TURN : named),
    switchingConversation: false,
    loading: false,
    loaded: true,
    historySyncedEpoch: hasNoHistory(chat) ? chat.connectEpoch : chat.historySyncedEpoch,
  })
}

/** The connection has asked for it in vain. Any conversation that can be had stands in for it. */
function hasNoHistory({ loading, loaded }: ChatProjectState): boolean {
  // Both are false after followHistory has reported a failure. During the request `loading` is
  // true.
  return !loading && !loaded
}

/** The same for those who don't wait for it. Failures show in the chat. */
export function startShowing(chats: Chats, projectId: string, conversationId: string): void {
  inBackground(showConversation(chats, projectId, conversationId))
}

export function isConversationMissing(error: unknown): boolean {
  // The wording is the sign to go by, in upper or lower case and anywhere in the text. A core that
  // phrased it differently would have its missing conversations treated as ordinary failures.
  return /conversation not found/i.test(errorText(error))
}

/** Shows a conversation as soon as the project's chat is there. */
export function openConversation(chats: Chats, projectId: string, conversationId: string): void {
  const { loaded, loading, activeConversationId } = chats.of(projectId)
  if (!loaded || loading) {
    // Kept for later: the next connection's load reads `toOpen` before it falls back on the
    // conversation shown last. A second call replaces the first wish.
    chats.toOpen.set(projectId, conversationId)
    return
  }
  chats.toOpen.delete(projectId)
  if (activeConversationId !== conversationId) startShowing(chats, projectId, conversationId)
}

/** Takes a conversation out, as the core has done. `after` is the core's chat without it. */
export function removeConversation(
  chats: Chats,
  projectId: string,
  conversationId: string,
  after?: { readonly snapshot: ChatSnapshot; readonly asked: number },
): void {
  const chat = chats.of(projectId)
  // Noted for answers still on their way, which may have been put together while the conversation
  // existed. createConversation, for one, checks for this note before it shows what it made.
  chats.past.note('removed', conversationId)
  const gone = new Set([conversationId])
  let conversations: readonly ChatConversation[] = chat.conversations.filter(({ id }) => id !== conversationId)
  let messagesByConversation = withoutKeys(chat.messagesByConversation, gone)
  let loadedConversations = withoutKeys(chat.loadedConversations, gone)
  const drafts = withoutKeys(chat.drafts, gone)

  let next: string | null = null
  if (after && !isOutdated(chats, projectId, after.asked)) {
    const { snapshot, asked } = after
    conversations = withListed(chats, projectId, conversations, snapshot.conversations, asked)
    const offered = snapshot.conversationId
    // The conversation the core offers as the next one can itself have been removed since the
    // request, and must not come back through this answer.
    if (offered !== null && !chats.past.since(asked, 'removed', offered)) {
      next = offered
      const answered = { conversationId: next, messages: snapshot.messages, asked }
      messagesByConversation = withAnswered(chats, projectId, messagesByConversation, answered)
      loadedConversations = { ...loadedConversations, [next]: true }
    }
  }

  const wasShown = chat.activeConversationId === conversationId
  // The core's offer comes first, then the head of the remaining list, then nothing. If c2 is
  // removed from c1, c2, c3 without an offer, c1 is shown. If c2 wasn't the shown one, the choice
  // stays untouched.
  const shown = wasShown ? (next ?? conversations[0]?.id ?? null) : chat.activeConversationId
  // Makes a load under way for the removed conversation late, so its answer can't bring it back on
  // screen.
  if (wasShown) chats.switches.raise(projectId)
  chats.patch(projectId, {
    conversations,
    messagesByConversation,
    loadedConversations,
    drafts,
    approvals: approvalsWithout(chat.approvals, conversationId, messagesAtHand(chat, conversationId)),
    ...(chat.runningConversationId === conversationId ? withTurn(chat, NO_TURN) : {}),
    ...(wasShown ? { activeConversationId: shown, switchingConversation: false } : {}),
  })
  // Runs after the patch, since showConversation reads the state at once. An offered conversation
  // came with its messages and is marked loaded, so it needs no second request.
  if (wasShown && shown !== null && !loadedConversations[shown]) startShowing(chats, projectId, shown)
}

export async function createConversation(
  chats: Chats,
  projectId: string,
  title?: string,
): Promise<ChatConversation | null> {
  // One creation at a time for a project: a second call gives null and sends nothing.
  if (chats.of(projectId).creatingConversation) return null
  const asked = chats.past.now()
  chats.toOpen.delete(projectId)
  chats.patch(projectId, { creatingConversation: true, error: null })
  try {
    const { createConversation } = chats.api.chat
    const created = await (title === undefined ? createConversation(projectId) : createConversation(projectId, title))
    // Removed again, perhaps elsewhere, before the answer came.
    if (chats.past.since(asked, 'removed', created.id)) return null
    const chat = chats.of(projectId)
    // There is no usable list to add to, so the conversation is loaded like any other, and its
    // answer brings the list.
    if (hasNoHistory(chat)) {
      startShowing(chats, projectId, created.id)
      return created
    }
    // The answer can't be merged into this state. openConversation shows the conversation now, or
    // keeps it for when the chat is loaded.
    if (isOutdated(chats, projectId, asked)) {
      openConversation(chats, projectId, created.id)
      return created
    }
    // From here a load of another conversation is late and can't take the screen from the new one.
    chats.switches.raise(projectId)
    // A message can have come before the answer.
    const messages = chat.messagesByConversation[created.id] ?? []
    chats.patch(projectId, {
      conversations: mergeChatConversations(chat.conversations, [created], projectId),
      activeConversationId: created.id,
      messagesByConversation: { ...chat.messagesByConversation, [created.id]: messages },
      loadedConversations: { ...chat.loadedConversations, [created.id]: true },
      switchingConversation: false,
      loading: false,
      loaded: true,
    })
    return created
  } catch (error) {
    chats.patch(projectId, { error: errorText(error) })
    return null
  } finally {
    // Reached from the early returns above too, so the mark doesn't stay and block the next
    // creation.
    chats.patch(projectId, { creatingConversation: false })
  }
}

/** False when the conversation is in use, or could not be deleted. */
export async function deleteConversation(chats: Chats, projectId: string, conversationId: string): Promise<boolean> {
  if (isConversationBusy(chats.of(projectId), conversationId)) return false
  const asked = chats.past.now()
  chats.patch(projectId, { deletingConversationId: conversationId, error: null })
  try {
    const snapshot = await chats.api.chat.deleteConversation(projectId, conversationId)
    // The core also announces the removal, and that may arrive first. The conversation is then no
    // longer the shown one, so this second pass leaves the choice on screen alone.
    removeConversation(chats, projectId, conversationId, { snapshot, asked })
    return true
  } catch (error) {
    chats.patch(projectId, { error: errorText(error) })
    return false
  } finally {
    // Cleared only while it still names this conversation, so a mark set meanwhile for another
    // deletion survives.
    if (chats.of(projectId).deletingConversationId === conversationId) {
      chats.patch(projectId, { deletingConversationId: null })
    }
  }
}
