/*
 * Puts the chat screen together and holds the state its parts share: which side panels are open,
 * which question is being asked, and whether the log follows its end. The chat data lives in the
 * chat store, from which the parts read by project id. Clearing, deleting, undoing and switching
 * to Agent mode pass through one question state: a part asks, ChatQuestions shows the dialog, and
 * its confirmation starts the work. The approvals bar, the log and the schedules panel jump to
 * approvals through the same useApprovalFocus result.
 */
import { useCallback, useMemo, useRef, useState } from 'react'
import type { ChatMode, Project } from '../../../../shared/types.ts'
import { inBackground } from '../../lib/inBackground.ts'
import { getChatStore } from '../../store/chat/chatStore.ts'
import { isChatTurnBusy, isConversationBusy, partitionApprovals } from '../../store/chat/rules.ts'
import type { ChatProjectState, ChatStore } from '../../store/chat/state.ts'
import { useStore } from '../../store/useStore.ts'
import { PendingApprovalsBar } from './approvals/PendingApprovalsBar.tsx'
import { ChatHeader } from './ChatHeader.tsx'
import { ChatQuestions, type ChatQuestion } from './ChatQuestions.tsx'
import { ChatComposer } from './composer/ChatComposer.tsx'
import { ConversationsSidebar } from './ConversationsSidebar.tsx'
import { MessageLog } from './MessageLog.tsx'
import { SchedulesPanel } from './SchedulesPanel.tsx'
import { useApprovalFocus } from './useApprovalFocus.ts'
import { useChat } from './useChat.ts'
import { useChatSettings } from './useChatSettings.ts'
import { useConnection } from './useConnection.ts'

interface ChatViewProps {
  readonly project: Project
  readonly chatStore?: ChatStore
}

/** The conversations with a project's assistant. */
export function ChatView({ project, chatStore = getChatStore() }: ChatViewProps) {
  const { id } = project
  // A project whose settings name no mode is in consult mode.
  const mode = project.settings.chatMode ?? 'consult'
  const [sidebarOpen, setSidebarOpen] = useState(true)
  const [schedulesOpen, setSchedulesOpen] = useState(false)
  // Holds one question at a time; a new one replaces the old. Closing names its kind, so if Agent
  // mode comes on after the user has asked to clear, onClose('agent') finds 'clear' and leaves it
  // open.
  const [question, setQuestion] = useState<ChatQuestion | null>(null)
  const { turnBusy, clearing, canClear, scheduleCount } = useChat(chatStore, id, viewState)
  const { saving, applyMode, selectModel } = useChatSettings(chatStore, project)

  const { epoch, reconnect } = useConnection(chatStore, id)
  const field = useRef<HTMLTextAreaElement>(null)
  // A ref and not state, since flipping it need not draw anything. The log sets it to true for
  // another conversation or a newly typed message; the approval callback below sets it to false.
  const following = useRef(true)
  const approvalFocus = useApprovalFocus(chatStore, id, epoch, (isFirst) => {
    if (isFirst) setSchedulesOpen(false)
    // Otherwise the next message could pull the log back to its end, away from the approval.
    following.current = false
  })

  // The same functions for all cards: a new one would draw every message again.
  const openSchedules = useCallback(() => setSchedulesOpen(true), [])
  const requestUndo = useCallback((messageId: string) => setQuestion({ about: 'undo', messageId }), [])
  const openTask = useCallback(
    (taskId: string) => {
      // Read at the click, so this view does not subscribe to the app store for two actions.
      const { setProjectTab, selectTask } = useStore.getState()
      setProjectTab(id, 'tasks')
      selectTask(taskId)
    },
    [id],
  )
  const changeMode = (wanted: ChatMode): void => {
    // saving is null only while no save runs, so any kind of save blocks the switch, not just one
    // of the mode.
    if (wanted === mode || turnBusy || saving !== null) return
    // Agent mode needs the user's consent first; consult is applied at once.
    if (wanted === 'agent') setQuestion({ about: 'agent' })
    else inBackground(applyMode(wanted))
  }

  return (
    <div className="@container/chat flex h-full flex-col">
      <ChatHeader
        project={project}
        mode={mode}
        turnBusy={turnBusy}
        savingSettings={saving !== null}
        clearing={clearing}
        canClear={canClear}
        scheduleCount={scheduleCount}
        sidebarOpen={sidebarOpen}
        schedulesOpen={schedulesOpen}
        onToggleSidebar={() => setSidebarOpen(!sidebarOpen)}
        onToggleSchedules={() => setSchedulesOpen(!schedulesOpen)}
        onMode={changeMode}
        onModel={selectModel}
        onClear={() => setQuestion({ about: 'clear' })}
      />
      <OpenApprovals chatStore={chatStore} projectId={id} onJump={approvalFocus.jump} />
      <div className="relative flex min-h-0 flex-1">
        {sidebarOpen && (
          <ConversationsSidebar
            chatStore={chatStore}
            projectId={id}
            onCreated={() => field.current?.focus()}
            onDelete={(conversation) => setQuestion({ about: 'delete', conversation })}
          />
        )}
        <div className="@container-size flex min-w-0 flex-1 flex-col">
          <MessageLog
            chatStore={chatStore}
            project={project}
            mode={mode}
            approvalFocus={approvalFocus}
            followingRef={following}
            onOpenTask={openTask}
            onOpenSchedules={openSchedules}
            onRequestUndo={requestUndo}
          />
          <ChatComposer
            chatStore={chatStore}
            project={project}
            mode={mode}
            savingSettings={saving !== null}
            onRetry={reconnect}
            fieldRef={field}
          />
        </div>
        {schedulesOpen && (
          <SchedulesPanel
            chatStore={chatStore}
            projectId={id}
            mode={mode}
            onOpenApproval={approvalFocus.jump}
            onOpenTask={openTask}
            onClose={() => setSchedulesOpen(false)}
          />
        )}
      </div>
      <ChatQuestions
        chatStore={chatStore}
        project={project}
        question={question}
        scheduleCount={scheduleCount}
        savingMode={saving === 'mode'}
        enableAgent={() => applyMode('agent')}
        onClose={(about) => setQuestion((open) => (open?.about === about ? null : open))}
      />
    </div>
  )
}

/**
 * Stands outside the component, so useChat gets the same selector at each drawing.
 */
function viewState(chat: ChatProjectState) {
  const { loaded, loading, switchingConversation, activeConversationId, messages } = chat
  // Messages that are still loading, or belong to a conversation being left, must not be offered
  // for clearing. Five messages with loading true still give canClear false.
  const settled = loaded && !loading && !switchingConversation
  return {
    turnBusy: isChatTurnBusy(chat),
    clearing: chat.clearing,
    canClear: settled && messages.length > 0 && !isConversationBusy(chat, activeConversationId),
    scheduleCount: chat.schedules.filter(({ status }) => status !== 'finished').length,
  }
}

interface OpenApprovalsProps {
  readonly chatStore: ChatStore
  readonly projectId: string
  readonly onJump: (approvalId: string) => void
}

function OpenApprovals({ chatStore, projectId, onJump }: OpenApprovalsProps) {
  const approvals = useChat(chatStore, projectId, (chat) => chat.approvals)
  // No messages are passed, because the bar needs the pending and active lists and not which
  // message each approval belongs to. The memo holds the result until the approvals themselves
  // change.
  const { pending, active } = useMemo(() => partitionApprovals([], approvals), [approvals])
  // False draws nothing, so the bar takes no room without active approvals.
  return active.length > 0 && <PendingApprovalsBar pending={pending} active={active} onJump={onJump} />
}
