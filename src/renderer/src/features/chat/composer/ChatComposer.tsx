/*
 * Takes the user's message and attachments, sends them and stops a running reply. Draft and chat
 * state come from the store by project id, and what may be done is worked out afresh on each
 * render from that state, the files and the settings being saved. Button and Enter key share one
 * send handler, which checks the conditions itself. Above the field stand the chat's error, a
 * pointer to a reply running in another conversation and, in Agent mode, a notice that no agent
 * can run.
 */
import { Reply, Square } from 'lucide-react'
import type { KeyboardEvent, RefObject } from 'react'
import type { ChatMode, Project } from '../../../../../shared/types.ts'
import { AttachButton } from '../../../components/AttachButton.tsx'
import { useAttachmentDropHandlers } from '../../../components/attachmentDrop.ts'
import { FileMentionTextarea } from '../../../components/FileMentionTextarea.tsx'
import { usePendingAttachments } from '../../../components/pendingAttachments.ts'
import { ThumbStrip } from '../../../components/ThumbStrip.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Notice } from '../../../kit/Notice.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { cn } from '../../../lib/cn.ts'
import { inBackground } from '../../../lib/inBackground.ts'
import { isChatTurnBusy, runningMessage } from '../../../store/chat/rules.ts'
import type { ChatProjectState, ChatStore } from '../../../store/chat/state.ts'
import { AgentUnavailableNotice } from '../agentMode/AgentUnavailableNotice.tsx'
import { useAgentAvailability } from '../agentMode/useAgentAvailability.ts'
import { useChat } from '../useChat.ts'
import { ComposerStatus } from './ComposerStatus.tsx'
import { useSend } from './useSend.ts'

/**
 * Counted as string length, in UTF-16 units, so many emoji count as two or more.
 */
const MAX_LENGTH = 32_000

interface ChatComposerProps {
  readonly chatStore: ChatStore
  readonly project: Project
  /**
   * Decides the placeholder and whether the availability of agents is asked for.
   */
  readonly mode: ChatMode
  /** Who answers, or what they may do, is being changed. */
  readonly savingSettings: boolean
  /** Loads the chat again. */
  readonly onRetry: () => void
  /**
   * Owned by the parent, which can thus focus the field as well. It is null until the field is
   * mounted.
   */
  readonly fieldRef: RefObject<HTMLTextAreaElement | null>
}

/** Where the user writes to the assistant. */
export function ChatComposer({ chatStore, project, mode, savingSettings, onRetry, fieldRef }: ChatComposerProps) {
  const { id, name } = project
  const draft = useChat(chatStore, id, (chat) => chat.draft)
  const chat = useChat(chatStore, id, composerState)
  // The id is the project's, not the conversation's, so attachments not yet sent stay when the
  // user switches between conversations of one project.
  const files = usePendingAttachments(`chat ${id}`)
  // Pasting is handled by the text field, dropping by the whole box around it, so the handlers are
  // split here.
  const { onPaste, ...dropZone } = useAttachmentDropHandlers(files.add)
  const [reading, send] = useSend(chatStore, id, files)
  // Outside Agent mode the hook asks nothing and returns null, so no notice appears.
  const availability = useAgentAvailability(project, mode === 'agent')

  const { running, turnBusy } = chat
  // Joins the two phases of a send, the one reported by the hook and the one in the store, so that
  // the button stays busy and attaching stays disabled through both.
  const sending = chat.sending || reading
  // The field does not cut off long text. A draft of 32,050 characters gives 50, which the status
  // line is told and which blocks sending until the user shortens it.
  const excess = Math.max(0, draft.length - MAX_LENGTH)
  const canSend =
    chat.settled && !turnBusy && !savingSettings && excess === 0 && (draft.trim() !== '' || files.items.length > 0)
  // A message needs text or a file: blanks alone are refused, blanks with one attachment are not.
  // The check is repeated here because Enter gets past a disabled button.
  const onSend = (): void => {
    if (canSend) inBackground(send())
    // The button gives way to another, and the user writes on.
    fieldRef.current?.focus()
  }
  // Takes the id of the running message, so the store is told exactly which reply to stop. The
  // Stop button vanishes once that reply has ended, hence the focus on the field.
  const onStop = (messageId: string): void => {
    inBackground(chatStore.stop(id, messageId))
    fieldRef.current?.focus()
  }
  const onKeyDown = (event: KeyboardEvent): void => {
    // While a word is being composed, Enter belongs to the input method.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || event.keyCode === 229) return
    // Done before sending and even if sending is refused, so a plain Enter never adds a line
    // break; Shift+Enter, let through above, does.
    event.preventDefault()
    onSend()
  }

  return (
    <div
      className={cn(
        'relative flex-none px-6 pb-3.5 @max-[960px]/chat:px-4',
        // What scrolls past above fades out here, its scroll bar does not.
        'before:pointer-events-none before:absolute before:right-2 before:bottom-full before:left-0 before:h-3.5 before:bg-linear-to-t before:from-canvas',
      )}
    >
      <div className="mx-auto grid max-w-[820px] grid-cols-[minmax(0,1fr)] gap-2">
        {chat.error !== null && (
          <div role="alert">
            <Notice
              tone="failed"
              action={
                !chat.loaded && (
                  <Button size="sm" onClick={onRetry}>
                    Retry
                  </Button>
                )
              }
            >
              {chat.error}
            </Notice>
          </div>
        )}
        {chat.elsewhere !== null && (
          <RunningElsewhere
            title={chat.elsewhereTitle}
            onSwitch={() => inBackground(chatStore.selectConversation(id, chat.elsewhere ?? ''))}
          />
        )}
        {availability?.available === false && <AgentUnavailableNotice reason={availability.reason} />}
        <div
          {...dropZone}
          data-message-field
          className="rounded-[10px] border border-line-strong bg-well transition-[border-color] duration-(--t-fast) hover:border-line-hover has-[textarea:focus]:border-accent"
        >
          <ThumbStrip items={files.items} onRemove={files.remove} className="px-2.5 pt-2.5" />
          <FileMentionTextarea
            ref={fieldRef}
            bare
            rows={3}
            projectId={id}
            value={draft}
            onValueChange={(text) => chatStore.draft(id, text)}
            onKeyDown={onKeyDown}
            onPaste={onPaste}
            aria-label="Message"
            placeholder={mode === 'agent' ? `Give an Agent instruction for ${name}…` : `Ask about ${name}…`}
            // Three lines, and in a low window one, which leaves the room to what is read.
            className="field-sizing-content max-h-[40cqh] min-h-[clamp(31px,24cqh-48px,67px)] px-3 pt-2.5 pb-0 text-base"
          />
          <div className="flex items-center gap-2 px-1.5 pt-1 pb-1.5">
            <AttachButton
              size="icon-sm"
              title="Attach images or documents (or paste images / drop files)"
              disabled={turnBusy || sending}
              onFiles={files.add}
              field={fieldRef}
            />
            <ComposerStatus
              undoing={chat.undoing}
              running={running}
              stopping={running !== undefined && chat.stoppingMessageId === running.id}
              runningElsewhere={chat.elsewhere !== null}
              excess={excess}
            />
            {running ? (
              <Button
                variant="danger"
                size="sm"
                icon={<Square />}
                busy={chat.stoppingMessageId === running.id}
                onClick={() => onStop(running.id)}
              >
                {chat.stoppingMessageId === running.id ? 'Stopping…' : 'Stop'}
              </Button>
            ) : (
              <Button variant="primary" size="sm" icon={<Reply />} busy={sending} disabled={!canSend} onClick={onSend}>
                {sending ? 'Sending…' : 'Send'}
              </Button>
            )}
          </div>
        </div>
      </div>
    </div>
  )
}

/**
 * Gathers from the chat state what the composer needs besides the draft, which is read on its own.
 */
function composerState(chat: ChatProjectState) {
  const { runningConversationId, activeConversationId, conversations } = chat
  // A first message makes its conversation, which is told of before it shows.
  const here = chat.sending || runningConversationId === activeConversationId
  // With a reply running in "a" while "b" is open, this gives "a". With nothing running it gives
  // null, as the running id is then null itself. During a send it is null as well, so a
  // conversation just being made is not announced as another one.
  const elsewhere = here ? null : runningConversationId
  return {
    loaded: chat.loaded,
    settled: chat.loaded && !chat.loading && !chat.switchingConversation,
    turnBusy: isChatTurnBusy(chat),
    running: runningMessage(chat.messages),
    sending: chat.sending,
    stoppingMessageId: chat.stoppingMessageId,
    undoing: chat.undoingMessageId !== null,
    error: chat.error,
    /** The conversation, if not this one, in which a reply is being written. */
    elsewhere,
    elsewhereTitle: conversations.find(({ id }) => id === elsewhere)?.title || 'New conversation',
  }
}

/**
 * Offers the way to the conversation that is busy, since its reply can be read and stopped only
 * there. The title is cut to fit, with the full text in the tooltip.
 */
function RunningElsewhere({ title, onSwitch }: { readonly title: string; readonly onSwitch: () => void }) {
  return (
    <div role="status" className="flex items-center gap-2 text-sm text-muted">
      <Spinner className="text-running" />
      <span title={title} className="min-w-0 truncate">
        Another conversation is running: {title}
      </span>
      <Button size="sm" onClick={onSwitch}>
        Switch to running
      </Button>
    </div>
  )
}
