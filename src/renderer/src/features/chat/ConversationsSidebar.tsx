/*
 * Lists a project's conversations and lets the user start, choose or delete one. The list, the
 * busy state and the pending approvals come from the chat store, and each row gets its own share
 * of them. Choosing and creating go straight to the store, but deleting just hands the
 * conversation to the parent, which asks first. The loading text and the hint appear only for an
 * empty list, so a reload with conversations present leaves them in view.
 */
import { Plus, Trash2 } from 'lucide-react'
import type { ChatConversation } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Count } from '../../kit/Count.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { cn } from '../../lib/cn.ts'
import { timeAgo } from '../../lib/format.ts'
import { inBackground } from '../../lib/inBackground.ts'
import { isConversationBusy } from '../../store/chat/rules.ts'
import type { ChatStore } from '../../store/chat/state.ts'
import { useChat } from './useChat.ts'

interface ConversationsSidebarProps {
  readonly chatStore: ChatStore
  readonly projectId: string
  /**
   * Called only when the store's promise resolves to something truthy; ChatView then puts the
   * cursor into the message field.
   */
  readonly onCreated: () => void
  readonly onDelete: (conversation: ChatConversation) => void
}

export function ConversationsSidebar({ chatStore, projectId, onCreated, onDelete }: ConversationsSidebarProps) {
  const conversations = useChat(chatStore, projectId, (chat) => chat.conversations)
  // Ids for which isConversationBusy holds; their delete buttons are disabled. This is kept apart
  // from running, which decides the spinner.
  const busy = useChat(chatStore, projectId, (chat) =>
    chat.conversations.filter(({ id }) => isConversationBusy(chat, id)).map(({ id }) => id),
  )
  // One entry for each pending approval, repeats included: ids a, a and b make the row of a count
  // 2 and that of b 1. Removing duplicates would break the badges.
  const waiting = useChat(chatStore, projectId, (chat) =>
    chat.approvals.flatMap(({ status, conversationId }) => (status === 'pending' ? [conversationId] : [])),
  )
  // Shown and running are separate ids: the highlight follows the conversation on show, the
  // spinner the running one.
  const { shown, running, creating, loading } = useChat(chatStore, projectId, (chat) => ({
    shown: chat.activeConversationId,
    running: chat.runningConversationId,
    creating: chat.creatingConversation,
    loading: chat.loading,
  }))
  return (
    <section aria-label="Conversations" className="flex w-56 flex-none flex-col border-r border-line @max-[720px]:w-44">
      <header className="flex h-10 flex-none items-center justify-between pt-1 pr-1 pl-3">
        <h2 className="caption">Conversations</h2>
        <Button
          variant="ghost"
          size="sm"
          icon={<Plus />}
          busy={creating}
          onClick={() =>
            inBackground(chatStore.createConversation(projectId).then((created) => created && onCreated()))
          }
        >
          New
        </Button>
      </header>
      {conversations.length > 0 ? (
        <ul className="min-h-0 flex-1 overflow-y-auto px-1 pb-1">
          {conversations.map((conversation) => (
            <Row
              key={conversation.id}
              conversation={conversation}
              shown={conversation.id === shown}
              running={conversation.id === running}
              busy={busy.includes(conversation.id)}
              waiting={waiting.filter((id) => id === conversation.id).length}
              onSelect={() => inBackground(chatStore.selectConversation(projectId, conversation.id))}
              onDelete={() => onDelete(conversation)}
            />
          ))}
        </ul>
      ) : loading ? (
        <Loading text="Loading conversations…" className="px-3 py-1" />
      ) : (
        <p className="px-3 py-1 text-sm text-faint">
          No conversations yet. Send a message or start a new conversation.
        </p>
      )}
    </section>
  )
}

interface RowProps {
  readonly conversation: ChatConversation
  readonly shown: boolean
  readonly running: boolean
  /**
   * Blocks deleting; the tooltip then says to stop the reply first.
   */
  readonly busy: boolean
  /** Approvals that wait for the user. */
  readonly waiting: number
  readonly onSelect: () => void
  readonly onDelete: () => void
}

/**
 * Selecting and deleting are two buttons side by side in the list item, since HTML allows no
 * button within a button. The delete button is laid over the row's corner; unless the row is the
 * one on show, it appears on hover or keyboard focus, so it can be found without a mouse.
 */
function Row({ conversation, shown, running, busy, waiting, onSelect, onDelete }: RowProps) {
  const { updatedAt, messageCount } = conversation
  // An empty title counts as missing too, which ?? would let through. The label also names the
  // delete button for screen readers.
  const label = conversation.title || 'New conversation'
  return (
    <li className="group relative">
      <button
        type="button"
        aria-current={shown || undefined}
        onClick={onSelect}
        className="block w-full rounded-sm px-2 py-1.5 text-left text-muted outline-offset-[-2px] hover:bg-hover aria-current:bg-selected aria-current:text-fg"
      >
        <span className="flex items-center gap-1.5 text-sm/[17px]">
          {running && <Spinner className="text-running" />}
          <span dir="auto" title={label} className="min-w-0 flex-1 truncate">
            {label}
          </span>
          {waiting > 0 && (
            <span title={`${waiting} pending ${waiting === 1 ? 'approval' : 'approvals'}`} className="flex">
              <Count value={waiting} ask />
            </span>
          )}
        </span>
        <span className="text-cap/[15px] text-faint tabular-nums">
          {timeAgo(updatedAt)} · {messageCount} {messageCount === 1 ? 'msg' : 'msgs'}
        </span>
      </button>
      {/* The title stands around the button, for a disabled one tells nothing. */}
      <span
        title={busy ? 'Stop the running reply before deleting this conversation' : 'Delete conversation'}
        className={cn(
          'absolute right-1 bottom-0.5',
          shown ? 'opacity-70' : 'opacity-0 group-hover:opacity-100 has-focus-visible:opacity-100',
        )}
      >
        <Button
          variant="ghost"
          size="icon-sm"
          icon={<Trash2 />}
          aria-label={`Delete ${label}`}
          disabled={busy}
          onClick={onDelete}
          className="h-5 w-6"
        />
      </span>
    </li>
  )
}
