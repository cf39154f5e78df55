/*
 * Joins the chat store to ChatSchedules: it selects the schedule data of one project and passes it
 * on with the store's actions and the parent's callbacks. It keeps no state, and closing is left
 * to the parent. The store's actions are handed over as bare functions, so they must work without
 * being called on chatStore.
 */
import type { ChatMode } from '../../../../shared/types.ts'
import { isChatTurnBusy } from '../../store/chat/rules.ts'
import type { ChatStore } from '../../store/chat/state.ts'
import { ChatSchedules } from './schedules/ChatSchedules.tsx'
import { useChat } from './useChat.ts'

interface SchedulesPanelProps {
  readonly chatStore: ChatStore
  readonly projectId: string
  readonly mode: ChatMode
  readonly onOpenApproval: (approvalId: string) => void
  readonly onOpenTask: (taskId: string) => void
  readonly onClose: () => void
}

/** The schedules beside the conversation; over it where there is little room. */
export function SchedulesPanel({ chatStore, projectId, mode, ...callbacks }: SchedulesPanelProps) {
  // The keys are prop names of ChatSchedules, into which this object is spread, so a key renamed
  // here must be renamed there too.
  const chat = useChat(chatStore, projectId, (now) => ({
    schedules: now.schedules,
    loading: now.schedulesLoading,
    error: now.schedulesError,
    creating: now.creatingSchedule,
    pendingIds: now.pendingScheduleIds,
    chatBusy: isChatTurnBusy(now),
  }))
  return (
    <div className="w-[420px] max-w-[50vw] flex-none border-l border-line bg-canvas @max-[960px]:absolute @max-[960px]:inset-y-0 @max-[960px]:right-0 @max-[960px]:z-10 @max-[960px]:shadow-pop">
      <ChatSchedules
        projectId={projectId}
        projectChatMode={mode}
        {...chat}
        onCreate={chatStore.createSchedule}
        onUpdate={chatStore.updateSchedule}
        onRemove={chatStore.removeSchedule}
        onRunNow={chatStore.runScheduleNow}
        {...callbacks}
      />
    </div>
  )
}
