/*
 * Draws the conversation on show as a scrolling log, with approvals handed to the messages they
 * belong to and the rest in a section above. Messages and approvals come from the chat store and
 * are joined by partitionApprovals; loading flags decide between a spinner, an empty-chat text and
 * the cards. Scrolling hangs on followingRef, shared with ChatView: this log turns following on,
 * and useStickToEnd gets it along with the pending approval cards. Callbacks and fallback values
 * stay the same between drawings, to spare cards that have not changed.
 */
import { MessageSquare } from 'lucide-react'
import { useCallback, useLayoutEffect, useMemo, useRef, type ReactNode, type RefObject } from 'react'
import type { ChatApproval, ChatMode, Project } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { Notice } from '../../kit/Notice.tsx'
import { cn } from '../../lib/cn.ts'
import { inBackground } from '../../lib/inBackground.ts'
import { useStickToEnd } from '../../lib/useStickToEnd.ts'
import { isChatTurnBusy, partitionApprovals } from '../../store/chat/rules.ts'
import type { ChatStore } from '../../store/chat/state.ts'
import { approvalCardId, type ApprovalCallbacks } from './approvals/ChatApprovalCard.tsx'
import { OrphanApprovalsSection } from './approvals/OrphanApprovalsSection.tsx'
import { ChatMessageCard } from './message/ChatMessageCard.tsx'
import { NewestFirst } from './NewestFirst.tsx'
import type { ApprovalFocusing } from './useApprovalFocus.ts'
import { useChat } from './useChat.ts'

/**
 * One shared array, since a new [] at each drawing would look like changed approvals to a card
 * that has none.
 */
const NO_APPROVALS: readonly ChatApproval[] = []
/** For messages without approvals, which need not be drawn when something happens to one. */
const NO_DECISIONS = { approvalActions: {}, reloadingApprovals: false, highlightedApprovalId: null }

interface MessageLogProps {
  readonly chatStore: ChatStore
  readonly project: Project
  readonly mode: ChatMode
  readonly approvalFocus: ApprovalFocusing
  /** The log stays at its end while messages come. */
  readonly followingRef: RefObject<boolean>
  readonly onOpenTask: (taskId: string) => void
  readonly onOpenSchedules: () => void
  readonly onRequestUndo: (messageId: string) => void
}

/** The conversation on show. */
export function MessageLog(props: MessageLogProps) {
  const { chatStore, project, mode, approvalFocus, followingRef } = props
  const { id } = project
  const messages = useChat(chatStore, id, (chat) => chat.messages)
  const approvals = useChat(chatStore, id, (chat) => chat.approvals)
  // Approvals count as coming only on their first load, while the synced epoch is 0; a later
  // reload leaves the messages in view. Undo is blocked by a running approval as well as by a busy
  // turn.
  const chat = useChat(chatStore, id, (now) => ({
    conversationId: now.activeConversationId,
    loading: now.loading,
    loaded: now.loaded,
    // The first approvals would push the messages aside.
    coming: now.switchingConversation || (now.approvalsLoading && now.approvalsSyncedEpoch === 0),
    approvalsError: now.approvalsError,
    approvalActions: now.approvalActions,
    reloadingApprovals: now.reloadingApprovals,
    undoBusy: isChatTurnBusy(now) || now.approvals.some(({ status }) => status === 'running'),
    undoingMessageId: now.undoingMessageId,
    undoErrors: now.undoErrors,
  }))
  // A message without approvals may have no entry in byMessageId, hence the fallbacks below;
  // orphans are drawn apart from the messages.
  const { byMessageId, orphans } = useMemo(() => partitionApprovals(messages, approvals), [messages, approvals])
  const decisions = useDecisions(chatStore, id)

  const log = useRef<HTMLDivElement>(null)
  // Messages with the user role but another source do not count as typed. For a typed message, a
  // reply, a user message from elsewhere and a reply, the result is 0; with nothing typed it is
  // -1, and lastTypedId is undefined.
  const lastTyped = messages.findLastIndex(({ role, source }) => role === 'user' && source === 'user')
  const lastTypedId = messages[lastTyped]?.id
  useLayoutEffect(() => {
    // Another conversation or a newly typed message brings the log back to following, even after a
    // jump to an approval. Replies do not change lastTypedId, so they leave the reader's place
    // alone.
    followingRef.current = true
  }, [chat.conversationId, lastTypedId, followingRef])
  // Nobody should find the button to approve something before the beginning of what it is about.
  const toRead = (): readonly (Element | null)[] => {
    // Looks at what came after the last typed message. If that stands at index 4 of 7 messages,
    // those at 5 and 6 are taken; with -1 the slice starts at 0 and takes all.
    const unanswered = messages.slice(lastTyped + 1).flatMap(({ id: reply }) => byMessageId[reply] ?? NO_APPROVALS)
    // Orphans are drawn above the messages, so they are included only when nothing has been typed.
    // A card not yet in the page gives null, which the return type allows.
    return [...(lastTyped === -1 ? orphans : []), ...unanswered]
      .filter(({ status }) => status === 'pending')
      .map((approval) => document.getElementById(approvalCardId(approval.id)))
  }
  useStickToEnd(log, messages, { nearPx: 100, following: followingRef, toRead })

  // Loading alone keeps messages already there: with five of them and coming false they stay and
  // no spinner shows, while with none the spinner does. Coming hides them in either case.
  const waiting = chat.loading || chat.coming
  // Among the message cards, only those with approvals get these values. They are spread into the
  // props, so the new object made at each drawing does not itself count as a change.
  const deciding = {
    approvalActions: chat.approvalActions,
    reloadingApprovals: chat.reloadingApprovals,
    highlightedApprovalId: approvalFocus.highlighted,
  }
  return (
    <div
      ref={log}
      role="log"
      aria-label="Project conversation"
      className={cn(
        // Else a key in the field below takes the browser through all that stands here.
        'min-h-0 flex-1 contain-strict overflow-x-hidden overflow-y-auto py-3.5',
        // With a scroll bar or without, the messages stand on one line with that field.
        'pl-[max(var(--edge),calc(50cqw-410px))] [--edge:24px] @max-[960px]/chat:[--edge:16px]',
      )}
    >
      <div className="flex min-h-full w-[min(100cqw-2*var(--edge),820px)] flex-col justify-end gap-3.5">
        {chat.approvalsError !== null && (
          <div role="alert">
            <Notice
              tone="failed"
              action={
                <Button size="sm" onClick={() => inBackground(chatStore.refreshApprovals(id))}>
                  Retry
                </Button>
              }
            >
              Approvals failed to load: {chat.approvalsError}
            </Notice>
          </div>
        )}
        {chat.loaded && !waiting && orphans.length > 0 && (
          <OrphanApprovalsSection
            approvals={orphans}
            registerApprovalRef={approvalFocus.register}
            {...deciding}
            {...decisions}
          />
        )}
        {waiting && (chat.coming || messages.length === 0) && <Loading text="Loading conversation…" />}
        {!waiting && messages.length === 0 && <EmptyChat mode={mode} name={project.name} />}
        {!chat.coming && messages.length > 0 && (
          <NewestFirst key={chat.conversationId}>
            {messages.map((message) => (
              <ChatMessageCard
                key={message.id}
                message={message}
                approvals={byMessageId[message.id] ?? NO_APPROVALS}
                {...(byMessageId[message.id] ? deciding : NO_DECISIONS)}
                registerApprovalRef={approvalFocus.register}
                undoBusy={message.undoable && chat.undoBusy}
                undoing={chat.undoingMessageId === message.id}
                undoError={chat.undoErrors[message.id] ?? null}
                onOpenTask={props.onOpenTask}
                onJumpApproval={approvalFocus.jump}
                onOpenSchedules={props.onOpenSchedules}
                onRequestUndo={props.onRequestUndo}
                onApprove={decisions.onApprove}
                onReject={decisions.onReject}
                onReloadApproval={decisions.onReload}
              />
            ))}
          </NewestFirst>
        )}
      </div>
    </div>
  )
}

/** Always the same functions, or every card would be drawn with each change. */
function useDecisions(chatStore: ChatStore, projectId: string): ApprovalCallbacks {
  // The object is new at each call, but its functions stay until the store or project changes, so
  // hand on the functions and not the object. The hooks run in the same order at every call, as
  // React requires.
  return {
    onApprove: useCallback(
      (approvalId, input) => inBackground(chatStore.approve(projectId, approvalId, input)),
      [chatStore, projectId],
    ),
    onReject: useCallback(
      (approvalId, note) => inBackground(chatStore.reject(projectId, approvalId, note)),
      [chatStore, projectId],
    ),
    onReload: useCallback(
      (approvalId) => inBackground(chatStore.refreshApprovals(projectId, approvalId)),
      [chatStore, projectId],
    ),
  }
}

/**
 * Drawn once nothing is loading and there are no messages; orphan approvals may still stand above
 * it.
 */
function EmptyChat({ mode, name }: { readonly mode: ChatMode; readonly name: string }) {
  const [title, text]: readonly [string, ReactNode] =
    mode === 'agent'
      ? [
          'Work autonomously with approvals',
          `In Agent mode, chat can edit checkpointed files in ${name}, run allowed commands, manage guarded board tasks, and queue follow-ups. Irreversible steps always wait for your approval.`,
        ]
      : [
          'Think it through with AI',
          `Ask about ${name}. Your agent can read files in this project, use its CLAUDE.md and AGENTS.md instructions, and search the web. Ask it to create tasks when you’re ready to put ideas on the board.`,
        ]
  return (
    <div className="grid flex-1 content-center justify-items-center gap-2 text-center">
      {/* Above a high terminal there is no room for it. */}
      <MessageSquare size={20} aria-hidden className="mb-1 text-faint [@container(max-height:300px)]:hidden" />
      <h2 className="text-xl font-title">{title}</h2>
      <p className="max-w-[480px] text-balance text-muted">{text}</p>
    </div>
  )
}
