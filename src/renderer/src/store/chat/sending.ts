/*
 * Carries out what the user does in the composer and with turns: writing, sending, clearing,
 * stopping and undoing. An action that asks the core first checks the state and sets a mark in the
 * store, which keeps conflicting actions out while it waits. Events can change the chat during
 * that wait, so it is read anew before an answer is folded in. Sending, clearing and undoing also
 * take a point from chats.past beforehand, by which an answer that has become outdated is
 * recognised.
 */
import { errorText } from '../../../../shared/texts.ts'
import type { AttachmentUpload, ChatConversation, ChatMessage, ChatSnapshot } from '../../../../shared/types.ts'
import { isEmptiedSince, isOutdated, turnNamed, withListed, withTurn, type Chats } from './chats.ts'
import { startShowing } from './conversations.ts'
import { mergeIncomingMessages, messagesAtHand, withAnswered } from './messages.ts'
import {
  draftKey,
  findRunningInCache,
  isChatTurnBusy,
  isConversationBusy,
  NEW_CONVERSATION_DRAFT_KEY,
  NO_TURN,
  orphanApprovalsFor,
  reconcileRunning,
  turnOf,
  withoutKeys,
} from './rules.ts'
import type { ChatProjectState } from './state.ts'

export function writeDraft(chats: Chats, projectId: string, text: string): void {
  const { activeConversationId, drafts } = chats.of(projectId)
  // Each conversation has its own draft; with none on show the text goes under
  // NEW_CONVERSATION_DRAFT_KEY.
  chats.patch(projectId, { drafts: { ...drafts, [draftKey(activeConversationId)]: text } })
}

function isSettled({ loaded, loading, switchingConversation }: ChatProjectState): boolean {
  return loaded && !loading && !switchingConversation
}

/** Sends the text in the composer. True when the core has taken it. */
export async function send(
  chats: Chats,
  projectId: string,
  uploads: readonly AttachmentUpload[],
  written?: string,
): Promise<boolean> {
  const before = chats.of(projectId)
  const sentTo = before.activeConversationId
  const content = written ?? before.draft
  // Blank text passes only together with an upload. A refusal here sets no error, unlike a failure
  // of the core.
  if (!isSettled(before) || isChatTurnBusy(before) || (content.trim() === '' && uploads.length === 0)) return false
  const asked = chats.past.now()
  chats.patch(projectId, { sending: true, error: null })
  try {
    const snapshot = await (sentTo === null
      ? chats.api.chat.send(projectId, content, uploads)
      : chats.api.chat.send(projectId, content, uploads, sentTo))
    const conversationId = foldTurn(chats, projectId, { snapshot, asked, startedIn: sentTo })
    // Read again, since the user can have typed on while the message was under way.
    const { drafts } = chats.of(projectId)
    chats.patch(projectId, { drafts: draftsAfterSending(drafts, { content, sentTo, conversationId }) })
    return true
  } catch (error) {
    chats.patch(projectId, { error: errorText(error) })
    return false
  } finally {
    chats.patch(projectId, { sending: false })
  }
}

/**
 * Takes over a turn that the core has begun for us, and shows it if the user is still where it was asked for. Gives its
 * conversation, unless that is gone already.
 */
export function foldTurn(
  chats: Chats,
  projectId: string,
  answer: { readonly snapshot: ChatSnapshot; readonly asked: number; readonly startedIn: string | null },
): string | null {
  const { snapshot, asked, startedIn } = answer
  const chat = chats.of(projectId)
  // The snapshot's own id goes first, then that of its first message, then the place where the
  // turn was asked for.
  const named = snapshot.conversationId ?? snapshot.messages[0]?.conversationId ?? startedIn
  const conversationId = named !== null && chats.past.since(asked, 'removed', named) ? null : named
  // Nothing of an outdated answer is stored, but the id is still returned, because send needs it
  // to sort the drafts.
  if (isOutdated(chats, projectId, asked)) return conversationId

  let { activeConversationId: shown, messagesByConversation: cache, loadedConversations } = chat
  if (conversationId !== null) {
    cache = withAnswered(chats, projectId, cache, { conversationId, messages: snapshot.messages, asked })
    // A turn asked for without a conversation counts as the whole of the one it lands in. For an
    // existing conversation the answer alone does not prove that older messages are here.
    if (startedIn === null) loadedConversations = { ...loadedConversations, [conversationId]: true }
    // Follows only a user who has not moved. Started with null and still at null, the new
    // conversation is shown; if 'b' was opened meanwhile, 'b' stays.
    if (shown === startedIn) shown = conversationId
  }
  const isWhole = startedIn === null || conversationId === null || chat.loadedConversations[conversationId]
  chats.patch(projectId, {
    conversations: withListed(chats, projectId, chat.conversations, snapshot.conversations, asked),
    messagesByConversation: cache,
    loadedConversations,
    activeConversationId: shown,
    ...withTurn(chat, reconcileRunning(cache, turnNamed(chats, projectId, snapshot, asked), shown)),
  })
  // It could not be loaded when the user went there.
  if (!isWhole && shown === conversationId) startShowing(chats, projectId, conversationId)
  return conversationId
}

/** What was written while the message was on its way stays, and moves along into a conversation that it has started. */
function draftsAfterSending(
  drafts: ChatProjectState['drafts'],
  sent: { readonly content: string; readonly sentTo: string | null; readonly conversationId: string | null },
): ChatProjectState['drafts'] {
  const { content, sentTo, conversationId } = sent
  const written = drafts[draftKey(sentTo)] ?? ''
  // With 'hello' sent and 'hello there' in the composer by now, 'there' is left. Text that no
  // longer begins with what was sent is kept in full.
  const rest = written.startsWith(content) ? written.slice(content.length).trimStart() : written
  if (conversationId === null || conversationId === sentTo) return { ...drafts, [draftKey(sentTo)]: rest }
  // A draft already written in the answered conversation wins over the rest. The || lets an empty
  // one give way, which ?? would not.
  return {
    ...withoutKeys(drafts, new Set([NEW_CONVERSATION_DRAFT_KEY])),
    [conversationId]: drafts[conversationId] || rest,
  }
}

/** Empties a conversation, by default the one on show. */
export async function clearConversation(chats: Chats, projectId: string, conversationId?: string): Promise<void> {
  const before = chats.of(projectId)
  const target = conversationId ?? before.activeConversationId
  if (target === null || !isSettled(before) || isConversationBusy(before, target)) return
  const messages = messagesAtHand(before, target)
  if (messages.length === 0) return
  const asked = chats.past.now()
  chats.patch(projectId, { clearing: true, error: null })
  try {
    const { conversations } = await chats.api.chat.clear(projectId, target)
    if (!isOutdated(chats, projectId, asked)) foldClear(chats, projectId, { target, messages, conversations, asked })
  } catch (error) {
    chats.patch(projectId, { error: errorText(error) })
  } finally {
    chats.patch(projectId, { clearing: false })
  }
}

interface Cleared {
  readonly target: string
  /** Those that were there when the clear was asked for. What has come since stays. */
  readonly messages: readonly ChatMessage[]
  readonly conversations: readonly ChatConversation[]
  readonly asked: number
}

function foldClear(chats: Chats, projectId: string, { target, messages, conversations, asked }: Cleared): void {
  // If the conversation was removed meanwhile, the cache is left alone, as writing the list would
  // give it a key again.
  const isThere = !chats.past.since(asked, 'removed', target)
  chats.past.note('cleared', target)
  const chat = chats.of(projectId)
  const gone = new Set(messages.map(({ id }) => id))
  // With m1 and m2 there at the request and m3 arrived since, only m3 is left.
  const left = messagesAtHand(chat, target).filter(({ id }) => !gone.has(id))
  const cache = isThere ? { ...chat.messagesByConversation, [target]: left } : chat.messagesByConversation
  const running = findRunningInCache(cache, chat.activeConversationId)
  const { activeMessageId, runningConversationId } = chat
  // Ends the turn only if it was in the cleared conversation. A message that is still running in
  // the cache takes precedence in the patch below.
  const turn = runningConversationId === target ? NO_TURN : { activeMessageId, runningConversationId }
  chats.patch(projectId, {
    messagesByConversation: cache,
    approvals: orphanApprovalsFor(chat.approvals, ({ messageId }) => gone.has(messageId)),
    conversations: withListed(chats, projectId, chat.conversations, conversations, asked),
    ...withTurn(chat, running ? turnOf(running) : turn),
  })
}

export async function stop(chats: Chats, projectId: string, messageId: string): Promise<void> {
  const before = chats.of(projectId)
  // Looks beyond activeMessageId, since a message can also be running in a cached conversation
  // that the named turn does not cover.
  const isRunning =
    before.activeMessageId === messageId ||
    [before.messages, ...Object.values(before.messagesByConversation)].some((messages) =>
      messages.some(({ id, status }) => id === messageId && status === 'running'),
    )
  if (before.stoppingMessageId === messageId || !isRunning) return
  chats.patch(projectId, { stoppingMessageId: messageId, error: null })
  // Checked anew after the wait: the mark can have passed to another message by then, and that one
  // must keep it.
  const isMarked = (): boolean => chats.of(projectId).stoppingMessageId === messageId
  try {
    await chats.api.chat.cancel(projectId, messageId)
    // Else the mark goes with the end of the turn, which the core announces.
    if (isMarked() && chats.of(projectId).activeMessageId !== messageId) {
      chats.patch(projectId, { stoppingMessageId: null })
    }
  } catch (error) {
    chats.patch(projectId, { error: errorText(error), ...(isMarked() ? { stoppingMessageId: null } : {}) })
  }
}

/** Takes back what a turn has done to the files. True when they are as before. */
export async function undoTurn(chats: Chats, projectId: string, messageId: string): Promise<boolean> {
  const before = chats.of(projectId)
  const message = before.messages.find(({ id }) => id === messageId)
  // An unknown message fails the first test as well, because its undoable is undefined.
  if (!message?.undoable || message.undoneAt !== null || isChatTurnBusy(before)) return false
  // isChatTurnBusy does not look at approvals, so one that is being executed is checked for here.
  if (before.approvals.some(({ status }) => status === 'running')) return false
  const asked = chats.past.now()
  // Only this message's error from an earlier attempt goes; those of other messages stay.
  const undoErrors = withoutKeys(before.undoErrors, new Set([messageId]))
  chats.patch(projectId, { undoErrors, undoingMessageId: messageId })
  try {
    const undone = await chats.api.chat.undoTurn(messageId)
    // The undo has succeeded either way. Only the merge is skipped, which would otherwise put the
    // message back into an emptied conversation.
    if (!isOutdated(chats, projectId, asked) && !isEmptiedSince(chats, projectId, undone.conversationId, asked)) {
      mergeIncomingMessages(chats, projectId, [undone], { adopt: false })
    }
    return true
  } catch (error) {
    const chat = chats.of(projectId)
    chats.patch(projectId, { undoErrors: { ...chat.undoErrors, [messageId]: errorText(error) } })
    return false
  } finally {
    if (chats.of(projectId).undoingMessageId === messageId) chats.patch(projectId, { undoingMessageId: null })
  }
}
