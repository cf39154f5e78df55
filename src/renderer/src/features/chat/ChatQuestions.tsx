/*
 * Holds the confirmation dialogs of the chat and starts what the user confirms. The parent owns
 * the question, and each dialog derives from it whether it is open, so at most one shows at a
 * time. Clearing, deleting and undoing close their dialog first and then run in the background,
 * while the agent question stays until enableAgent resolves to true. Undo reports its outcome as a
 * toast.
 */
import type { ChatConversation, Project } from '../../../../shared/types.ts'
import { toast } from '../../kit/toast.tsx'
import { inBackground } from '../../lib/inBackground.ts'
import type { ChatStore } from '../../store/chat/state.ts'
import { AgentModeConfirmDialog } from './agentMode/AgentModeConfirmDialog.tsx'
import { ClearConfirmDialog } from './confirm/ClearConfirmDialog.tsx'
import { DeleteConversationConfirmDialog } from './confirm/DeleteConversationConfirmDialog.tsx'
import { UndoConfirmDialog } from './confirm/UndoConfirmDialog.tsx'
import { chatNow, useChat } from './useChat.ts'

/**
 * The about field tells the cases apart, and delete and undo also carry what they are about.
 * Delete holds the whole conversation, undo just an id that is looked up in the store.
 */
export type ChatQuestion =
  | { readonly about: 'agent' }
  | { readonly about: 'clear' }
  | { readonly about: 'delete'; readonly conversation: ChatConversation }
  | { readonly about: 'undo'; readonly messageId: string }

interface ChatQuestionsProps {
  readonly chatStore: ChatStore
  readonly project: Project
  readonly question: ChatQuestion | null
  readonly scheduleCount: number
  readonly savingMode: boolean
  /** True when Agent mode is on. */
  readonly enableAgent: () => Promise<boolean>
  /** Another question may have come up meanwhile, which stays. */
  readonly onClose: (about: ChatQuestion['about']) => void
}

/** What the user is asked before it happens. */
export function ChatQuestions(props: ChatQuestionsProps) {
  const { chatStore, project, question, enableAgent, onClose } = props
  const { id } = project
  const { deletingId, undoing, pendingApprovalCount } = useChat(chatStore, id, (chat) => ({
    deletingId: chat.deletingConversationId,
    undoing: chat.undoingMessageId !== null,
    pendingApprovalCount: chat.approvals.filter(({ status }) => status === 'pending').length,
  }))
  const conversation = question?.about === 'delete' ? question.conversation : null
  const undoId = question?.about === 'undo' ? question.messageId : null
  // Null unless an undo is asked and its message is still in the chat, so the dialog also closes
  // if the message goes away. With undoId null no message matches.
  const undone = useChat(chatStore, id, (chat) => chat.messages.find((message) => message.id === undoId)) ?? null
  return (
    <>
      <AgentModeConfirmDialog
        open={question?.about === 'agent'}
        project={project}
        saving={props.savingMode}
        onCancel={() => onClose('agent')}
        onConfirm={() => inBackground(enableAgent().then((enabled) => enabled && onClose('agent')))}
      />
      <ClearConfirmDialog
        open={question?.about === 'clear'}
        pendingApprovalCount={pendingApprovalCount}
        scheduleCount={props.scheduleCount}
        onCancel={() => onClose('clear')}
        onConfirm={() => {
          onClose('clear')
          inBackground(chatStore.clear(id))
        }}
      />
      <DeleteConversationConfirmDialog
        open={conversation !== null}
        conversation={conversation}
        deleting={conversation !== null && conversation.id === deletingId}
        onCancel={() => onClose('delete')}
        onConfirm={() => {
          onClose('delete')
          // Closing does not empty this variable: the handler keeps the value from the render it
          // was made in.
          if (conversation) inBackground(chatStore.deleteConversation(id, conversation.id))
        }}
      />
      <UndoConfirmDialog
        open={undone !== null}
        message={undone}
        undoing={undoing}
        onCancel={() => onClose('undo')}
        onConfirm={() => {
          onClose('undo')
          if (undone) inBackground(undoTurn(chatStore, id, undone.id))
        }}
      />
    </>
  )
}

async function undoTurn(chatStore: ChatStore, projectId: string, messageId: string): Promise<void> {
  if (await chatStore.undoTurn(projectId, messageId)) {
    toast.success('Turn changes restored')
    return
  }
  // Read after the await, because a value taken before it could not hold the reason this attempt
  // failed. Without an entry for the message the toast falls back to a general text.
  const reason = chatNow(chatStore, projectId).undoErrors[messageId]
  toast.error('Undo failed', { description: reason ?? 'Could not restore files from checkpoint.' })
}
