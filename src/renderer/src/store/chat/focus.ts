/*
 * Records in the store which approval should be brought into view, and opens its conversation
 * first when one is known. Requests come either from a direct call or from the openChat event, and
 * each is stored with a new number. Whoever has dealt with a request can hand that number back, so
 * a late clear leaves a newer request in place.
 */
import type { Chats } from './chats.ts'
import { openConversation } from './conversations.ts'

interface Focus {
  readonly focusApproval: (projectId: string, approvalId: string, conversationId?: string) => void
  readonly clearFocusApproval: (nonce?: number) => void
  readonly bindOpenChat: (navigate: (projectId: string) => void) => () => void
}

export function createFocus(chats: Chats): Focus {
  const { store, api } = chats
  let nonce = 0
  const request = (projectId: string, approvalId: string, conversationId: string | undefined): void =>
    store.setState({
      focusApproval: {
        projectId,
        approvalId,
        ...(conversationId === undefined ? {} : { conversationId }),
        nonce: ++nonce,
      },
    })

  return {
    focusApproval: (projectId, approvalId, conversationId) => {
      const approval = chats.of(projectId).approvals.find(({ id }) => id === approvalId)
      // An id given by the caller wins over the approval's own. With neither, the request is still
      // stored, but no conversation is opened.
      const target = conversationId ?? approval?.conversationId ?? undefined
      if (target !== undefined) openConversation(chats, projectId, target)
      request(projectId, approvalId, target)
    },
    clearFocusApproval: (finished) => {
      const { focusApproval } = store.getState()
      if (focusApproval && (finished === undefined || finished === focusApproval.nonce)) {
        store.setState({ focusApproval: null })
      }
    },
    bindOpenChat: (navigate) =>
      api.on.openChat(({ projectId, conversationId, approvalId }) => {
        if (conversationId !== undefined) openConversation(chats, projectId, conversationId)
        navigate(projectId)
        if (approvalId !== undefined) request(projectId, approvalId, conversationId)
      }),
  }
}
