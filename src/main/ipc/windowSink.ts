import { IPC } from '../../shared/api.ts'
import { sendToWindows } from '../../platform/shell.ts'
import { type EventType, subscribe } from '../events.ts'

/** The events that windows hear of, each with its payload alone. */
const CHANNELS: Partial<Record<EventType, string>> = {
  chatChanged: IPC.evChatChanged,
  chatConversationChanged: IPC.evChatConversationChanged,
  chatConversationRemoved: IPC.evChatConversationRemoved,
  chatScheduleChanged: IPC.evChatScheduleChanged,
  chatScheduleRemoved: IPC.evChatScheduleRemoved,
  chatApprovalChanged: IPC.evChatApprovalChanged,
  openChat: IPC.evOpenChat,
  chatCleared: IPC.evChatCleared,
  taskChanged: IPC.evTaskChanged,
  taskRemoved: IPC.evTaskRemoved,
  runEvent: IPC.evRunEvent,
  runChanged: IPC.evRunChanged,
  terminalData: IPC.evTerminalData,
  terminalExit: IPC.evTerminalExit,
  deployOutput: IPC.evDeployOutput,
  keepAwakeChanged: IPC.evKeepAwakeChanged,
}

let unsubscribe: (() => void) | undefined

/** Forwards bus events to every open window, also when called again, once each. */
export function registerWindowSink(): void {
  unsubscribe?.()
  unsubscribe = subscribe(({ type, payload }) => {
    const channel = CHANNELS[type]
    if (channel !== undefined) sendToWindows(channel, payload)
  })
}
