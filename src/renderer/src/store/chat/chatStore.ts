/*
 * Joins the operations on chats into one object over a single `Chats`, so that they work on the
 * same state, switch counts and record of past events. `getChatStore` gives the window its one
 * instance, while `createChatStore` makes an independent one for whatever API it is given. Calls
 * are largely passed on with that shared object in front; a few add a step of their own, such as
 * wrapping a decision into a request that can be held back.
 */
import { decide, refreshApprovals } from './approvals.ts'
import { createChats, type ChatApi } from './chats.ts'
import { connect } from './connection.ts'
import { createConversation, deleteConversation, openConversation, showConversation } from './conversations.ts'
import { createFocus } from './focus.ts'
import { keepDrafts } from './keptDrafts.ts'
import { createSchedule, removeSchedule, runScheduleNow, updateSchedule } from './schedules.ts'
import { clearConversation, send, stop, undoTurn, writeDraft } from './sending.ts'
import type { ChatStore } from './state.ts'
import { connectTurnStatus } from './turnStatus.ts'

/**
 * Filled at the first call and not on import, so that the module can be loaded where there is no
 * `kivo`.
 */
let ofWindow: ChatStore | undefined

/** The window's copy of the chats. It outlives the views, with what was written and what is on its way. */
export function getChatStore(): ChatStore {
  if (!ofWindow) {
    ofWindow = createChatStore(kivo)
    // Inside the condition, so that it happens once for the window's store, and not at all for a
    // store made directly.
    keepDrafts(ofWindow.store)
  }
  return ofWindow
}

export function createChatStore(api: ChatApi): ChatStore {
  const chats = createChats(api)
  return {
    store: chats.store,

    connect: (projectId) => connect(chats, projectId),
    selectConversation: (projectId, conversationId) => {
      // A choice made now replaces the conversation that was waiting for the chat to come, which
      // could otherwise be shown over it later.
      chats.toOpen.delete(projectId)
      return showConversation(chats, projectId, conversationId)
    },
    openConversation: (projectId, conversationId) => openConversation(chats, projectId, conversationId),
    createConversation: (projectId, title) => createConversation(chats, projectId, title),
    deleteConversation: (projectId, conversationId) => deleteConversation(chats, projectId, conversationId),

    draft: (projectId, text) => writeDraft(chats, projectId, text),
    send: (projectId, uploads = [], written) => send(chats, projectId, uploads, written),
    clear: (projectId, conversationId) => clearConversation(chats, projectId, conversationId),
    stop: (projectId, messageId) => stop(chats, projectId, messageId),
    undoTurn: (projectId, messageId) => undoTurn(chats, projectId, messageId),

    // The request is handed over as a function, so that `decide` can look at the lock before
    // anything is sent. The input stays inside that function and does not enter the state.
    approve: (projectId, approvalId, input) =>
      decide(chats, projectId, approvalId, 'approve', () =>
        input === undefined ? api.chat.approve(approvalId) : api.chat.approve(approvalId, input),
      ),
    // Locks go by approval and not by kind: while an `approve` is open or uncertain, this sends
    // nothing, and the other way round.
    reject: (projectId, approvalId, note) =>
      decide(chats, projectId, approvalId, 'reject', () => api.chat.reject(approvalId, note)),
    refreshApprovals: (projectId, approvalId) => refreshApprovals(chats, projectId, approvalId),

    createSchedule: (input) => createSchedule(chats, input),
    updateSchedule: (projectId, scheduleId, patch) => updateSchedule(chats, projectId, scheduleId, patch),
    removeSchedule: (projectId, scheduleId) => removeSchedule(chats, projectId, scheduleId),
    runScheduleNow: (projectId, scheduleId) => runScheduleNow(chats, projectId, scheduleId),

    ...createFocus(chats),
    // Only undefined counts as left out; null is passed on as a value. The `await` inside the
    // `try` is needed to catch a rejected request here.
    setViewState: async (projectId, conversationId) => {
      try {
        if (conversationId === undefined) await api.chat.setViewState(projectId)
        else await api.chat.setViewState(projectId, conversationId)
      } catch {
        // Notices are then not held back, which does no harm.
      }
    },
    connectTurnStatus: (projectId, onSettled) => connectTurnStatus(chats, projectId, onSettled),
  }
}
