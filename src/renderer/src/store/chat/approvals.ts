import { errorText } from '../../../../shared/texts.ts'
import type { ChatApproval } from '../../../../shared/types.ts'
import { isEmptiedSince, isOutdated, type Chats } from './chats.ts'
import { mergeChatApprovals, orphanApprovalsFor, reconcileApprovalActions, withoutKeys } from './rules.ts'
import type { ApprovalActionState, ChatProjectState } from './state.ts'

/**
 * Sends a decision once. Whether the core has taken one that failed is not known, so that nothing more is sent until the
 * approval is known to be decided, or asked for again.
 */
export async function decide(
  chats: Chats,
  projectId: string,
  approvalId: string,
  kind: ApprovalActionState['kind'],
  request: () => Promise<ChatApproval>,
): Promise<void> {
  const before = chats.of(projectId)
  const lock = before.approvalActions[approvalId]
  const approval = before.approvals.find(({ id }) => id === approvalId)
  if (lock?.submitting || lock?.uncertain || (approval && approval.status !== 'pending')) return
  const put = (action: ApprovalActionState): void =>
    chats.patch(projectId, {
      approvalActions: { ...chats.of(projectId).approvalActions, [approvalId]: action },
    })
  put({ kind, submitting: true, uncertain: false, error: null })
  try {
    const decided = await request()
    const chat = chats.of(projectId)
    chats.patch(
      projectId,
      withApprovals(chat, [decided], withoutKeys(chat.approvalActions, new Set([approvalId])), projectId),
    )
  } catch (error) {
    put({ kind, submitting: false, uncertain: true, error: errorText(error) })
  }
}

/** Asks for the approvals again. With an approval, its uncertain decision is forgotten. */
export async function refreshApprovals(chats: Chats, projectId: string, approvalId?: string): Promise<void> {
  const before = chats.of(projectId)
  if (before.reloadingApprovals) return
  const asked = chats.past.now()
  chats.patch(projectId, { reloadingApprovals: true, approvalsError: null })
  try {
    const list = withoutCleared(chats, projectId, await chats.api.chat.approvals(projectId), asked)
    const chat = chats.of(projectId)
    const released = approvalId !== undefined && !chat.approvalActions[approvalId]?.submitting
    const actions = released ? withoutKeys(chat.approvalActions, new Set([approvalId])) : chat.approvalActions
    // The list of a connection that began since is still on its way.
    const isCurrent = !isOutdated(chats, projectId, asked)
    chats.patch(projectId, {
      ...withApprovals(chat, list, actions, projectId),
      ...(isCurrent ? { approvalsLoaded: true, approvalsLoading: false, approvalsSyncedEpoch: chat.connectEpoch } : {}),
    })
  } catch (error) {
    chats.patch(projectId, { approvalsError: errorText(error) })
  } finally {
    chats.patch(projectId, { reloadingApprovals: false })
  }
}

function withApprovals(
  chat: ChatProjectState,
  incoming: readonly ChatApproval[],
  actions: ChatProjectState['approvalActions'],
  projectId: string,
): Pick<ChatProjectState, 'approvals' | 'approvalActions'> {
  const approvals = mergeChatApprovals(chat.approvals, incoming, projectId)
  return { approvals, approvalActions: reconcileApprovalActions(actions, approvals) }
}

/** An approval that is new here can come from before its conversation was cleared or removed. */
function withoutCleared(
  chats: Chats,
  projectId: string,
  answer: readonly ChatApproval[],
  asked: number,
): readonly ChatApproval[] {
  const known = new Set(chats.of(projectId).approvals.map(({ id }) => id))
  return orphanApprovalsFor(
    answer,
    ({ id, conversationId }) =>
      !known.has(id) && conversationId !== null && isEmptiedSince(chats, projectId, conversationId, asked),
  )
}
