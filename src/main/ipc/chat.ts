import type { KivoApi } from '../../shared/api.ts'
import { chat } from '../services/chat.ts'
import { text, unchecked, uploads } from './inputs.ts'
import { type FamilyRequests, unbuilt } from './serve.ts'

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
  schedules: unbuilt,
  createSchedule: unbuilt,
  updateSchedule: unbuilt,
  removeSchedule: unbuilt,
  runScheduleNow: unbuilt,
  approvals: unbuilt,
  approve: unbuilt,
  reject: unbuilt,
  setViewState: unbuilt,
}
