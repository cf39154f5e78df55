import type { KivoApi } from '../../shared/api.ts'
import { setChatViewState } from '../chat/notifications.ts'
import { chat } from '../services/chat.ts'
import { text, unchecked, uploads } from './inputs.ts'
import type { FamilyRequests } from './serve.ts'

export const chatRequests: FamilyRequests<KivoApi['chat']> = {
  conversations: [chat.conversations, text],
  createConversation: [chat.createConversation, text, unchecked],
  deleteConversation: [chat.deleteConversation, text, text],
  history: [chat.history, text, text.optional()],
  send: [chat.send, text, unchecked, uploads, text.optional()],
  attachmentData: [chat.attachmentData, text, text],
  cancel: [chat.cancel, text, text.optional()],
  clear: [chat.clear, text, text.optional()],
  agentAvailability: [chat.agentAvailability, text],
  undoTurn: [chat.undoTurn, text],
  whyNotUndone: [chat.whyNotUndone, text],
  schedules: [chat.schedules, text],
  createSchedule: [chat.createSchedule, unchecked],
  updateSchedule: [chat.updateSchedule, text, unchecked],
  removeSchedule: [chat.removeSchedule, text],
  runScheduleNow: [chat.runScheduleNow, text, text.optional()],
  approvals: [chat.approvals, text],
  approve: [chat.approve, text, unchecked],
  reject: [chat.reject, text, unchecked],
  setViewState: [setChatViewState, unchecked, unchecked],
}
