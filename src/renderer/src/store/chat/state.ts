import type { StoreApi } from 'zustand/vanilla'
import type { ChatScheduleInput } from '../../../../shared/api.ts'
import type {
  AttachmentUpload,
  ChatApproval,
  ChatConversation,
  ChatMessage,
  ChatSchedule,
} from '../../../../shared/types.ts'

export type ById<Value> = Readonly<Record<string, Value>>

/** The decision about an approval that is on its way, or whose fate is not known. */
export interface ApprovalActionState {
  readonly kind: 'approve' | 'reject'
  readonly submitting: boolean
  /** The request failed. The core may have taken the decision all the same. */
  readonly uncertain: boolean
  readonly error: string | null
}

/** What is being done to a schedule. */
export type ScheduleLock = 'toggle' | 'save' | 'delete' | 'run'

/** The window's copy of a project's chat, and what the user is doing with it. */
export interface ChatProjectState {
  /** Newest first. */
  readonly conversations: readonly ChatConversation[]
  /** The conversation on show. With none, the next message starts one. */
  readonly activeConversationId: string | null
  /** Where a reply is being written: one at a time in each project. Set and cleared with `activeMessageId`. */
  readonly runningConversationId: string | null
  readonly messagesByConversation: ById<readonly ChatMessage[]>
  /** Conversations whose messages are all here. */
  readonly loadedConversations: ById<true>
  /** By `draftKey`. */
  readonly drafts: ById<string>
  readonly creatingConversation: boolean
  readonly deletingConversationId: string | null
  /** The conversation on show was not loaded yet, and is on its way. */
  readonly switchingConversation: boolean
  /** Those of the conversation on show. */
  readonly messages: readonly ChatMessage[]
  /** The reply that is being written. */
  readonly activeMessageId: string | null
  readonly schedules: readonly ChatSchedule[]
  readonly approvals: readonly ChatApproval[]
  /** The text in the composer. */
  readonly draft: string
  /** The connection's history is on its way. */
  readonly loading: boolean
  readonly loaded: boolean
  /** The number of the latest connection. What has come for it carries the same number. */
  readonly connectEpoch: number
  readonly historySyncedEpoch: number
  readonly schedulesLoading: boolean
  readonly schedulesLoaded: boolean
  readonly schedulesError: string | null
  readonly approvalsLoading: boolean
  readonly approvalsLoaded: boolean
  readonly approvalsSyncedEpoch: number
  readonly approvalsError: string | null
  readonly sending: boolean
  readonly clearing: boolean
  readonly stoppingMessageId: string | null
  readonly undoingMessageId: string | null
  /** Why the last Undo of a message failed. */
  readonly undoErrors: ById<string>
  readonly approvalActions: ById<ApprovalActionState>
  readonly reloadingApprovals: boolean
  readonly pendingScheduleIds: ById<ScheduleLock>
  readonly creatingSchedule: boolean
  readonly error: string | null
}

/** A project of whose chat nothing is known yet. */
export const EMPTY_CHAT: ChatProjectState = {
  conversations: [],
  activeConversationId: null,
  runningConversationId: null,
  messagesByConversation: {},
  loadedConversations: {},
  drafts: {},
  creatingConversation: false,
  deletingConversationId: null,
  switchingConversation: false,
  messages: [],
  activeMessageId: null,
  schedules: [],
  approvals: [],
  draft: '',
  loading: true,
  loaded: false,
  connectEpoch: 0,
  historySyncedEpoch: 0,
  schedulesLoading: true,
  schedulesLoaded: false,
  schedulesError: null,
  approvalsLoading: true,
  approvalsLoaded: false,
  approvalsSyncedEpoch: 0,
  approvalsError: null,
  sending: false,
  clearing: false,
  stoppingMessageId: null,
  undoingMessageId: null,
  undoErrors: {},
  approvalActions: {},
  reloadingApprovals: false,
  pendingScheduleIds: {},
  creatingSchedule: false,
  error: null,
}

/** Asks the chat to bring an approval into view. A later request has a higher nonce. */
interface ApprovalFocus {
  readonly projectId: string
  readonly approvalId: string
  readonly conversationId?: string
  readonly nonce: number
}

export interface ChatState {
  readonly projects: ById<ChatProjectState>
  readonly focusApproval: ApprovalFocus | null
}

export type NewSchedule = Pick<ChatScheduleInput, 'projectId' | 'title' | 'prompt' | 'spec' | 'mode'>
export type SchedulePatch = Partial<Pick<ChatScheduleInput, 'title' | 'prompt' | 'spec' | 'mode' | 'status'>>

/** All that can be done with the chats. What is refused sends nothing and changes nothing. */
export interface ChatStore {
  readonly store: StoreApi<ChatState>

  /** Loads a project's chat and follows it until the returned function is called. */
  readonly connect: (projectId: string) => () => void
  readonly selectConversation: (projectId: string, conversationId: string) => Promise<void>
  /** Shows a conversation as soon as the project's chat is there. */
  readonly openConversation: (projectId: string, conversationId: string) => void
  readonly createConversation: (projectId: string, title?: string) => Promise<ChatConversation | null>
  readonly deleteConversation: (projectId: string, conversationId: string) => Promise<boolean>

  /** Keeps the text in the composer, one for each conversation. */
  readonly draft: (projectId: string, text: string) => void
  /**
   * Sends the text in the composer, or `written`, as much of it as was there when the user sent it. True when the core
   * has taken it.
   */
  readonly send: (projectId: string, uploads?: readonly AttachmentUpload[], written?: string) => Promise<boolean>
  /** Empties a conversation, by default the one on show. */
  readonly clear: (projectId: string, conversationId?: string) => Promise<void>
  readonly stop: (projectId: string, messageId: string) => Promise<void>
  /** True when the files are back. */
  readonly undoTurn: (projectId: string, messageId: string) => Promise<boolean>

  readonly approve: (projectId: string, approvalId: string, input?: { readonly secret?: string }) => Promise<void>
  readonly reject: (projectId: string, approvalId: string, note?: string) => Promise<void>
  /** Asks for the approvals again. With an approval, its uncertain decision is forgotten. */
  readonly refreshApprovals: (projectId: string, approvalId?: string) => Promise<void>

  readonly createSchedule: (input: NewSchedule) => Promise<ChatSchedule>
  readonly updateSchedule: (projectId: string, scheduleId: string, patch: SchedulePatch) => Promise<ChatSchedule>
  readonly removeSchedule: (projectId: string, scheduleId: string) => Promise<void>
  readonly runScheduleNow: (projectId: string, scheduleId: string) => Promise<void>

  readonly focusApproval: (projectId: string, approvalId: string, conversationId?: string) => void
  /** With a nonce, a newer request stays. */
  readonly clearFocusApproval: (nonce?: number) => void
  /** Follows clicks on notifications. `navigate` brings the project's chat on the screen. */
  readonly bindOpenChat: (navigate: (projectId: string) => void) => () => void
  /** Tells the core which chat the user is looking at. */
  readonly setViewState: (projectId: string | null, conversationId?: string | null) => Promise<void>
  /** Follows only whether a reply is being written, for views beside the chat. */
  readonly connectTurnStatus: (projectId: string, onSettled?: () => void) => () => void
}
