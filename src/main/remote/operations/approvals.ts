/*
 * Lets phones list, approve and reject the approvals of a project's chat. Both mutations first
 * check that the approval belongs to the project named in the request, because the chat service is
 * then called with the approval's id alone. Approving has a second condition: an action that needs
 * a token is refused here.
 */
import type { ChatApproval } from '../../../shared/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { operationContext } from '../../base/operationContext.ts'
import { actionSchema } from '../../chat/approvals/actions.ts'
import { needsToken } from '../../chat/approvals/mcpAction.ts'
import { getChatApproval } from '../../db/chatApprovals.ts'
import { chat } from '../../services/chat.ts'
import { id, object, optional, string } from '../validation.ts'
import { mutation, type Operations, project, query } from './operation.ts'

const approval = { ...project, approvalId: id }

interface Named {
  readonly projectId: string
  readonly approvalId: string
}

export const approvalOperations: Operations = {
  'chat.approvals': query(object(project), ({ projectId }) => chat.approvals(projectId)),
  'chat.approve': mutation(
    object(approval),
    // What was approved is carried out also when the phone is removed meanwhile, as if it had been approved here.
    ({ approvalId }) => operationContext.runOutside(() => chat.approve(approvalId)),
    requireWithoutToken,
  ),
  'chat.reject': mutation(
    object({ ...approval, note: optional(string(4000)) }),
    ({ approvalId, note }) => chat.reject(approvalId, note),
    (named) => void requireApproval(named),
  ),
}

/**
 * An unknown id and an approval of another project end in the same error, so a phone can't tell
 * from the answer which of the two it was.
 */
function requireApproval({ projectId, approvalId }: Named): ChatApproval {
  const found = getChatApproval(approvalId)
  if (found?.projectId === projectId) return found
  throw new ServiceError('not_found', 'Approval not found in this project.')
}

/** Tokens are typed at the desktop only. */
function requireWithoutToken(named: Named): void {
  // Goes through requireApproval first, so an approval of another project gives not_found before
  // its action is looked at.
  const { data: action } = actionSchema.safeParse(requireApproval(named).action)
  if (action?.kind !== 'mcp_add' || !needsToken(action)) return
  throw new ServiceError('forbidden', 'This approval requires a token. Approve it on the desktop.')
}
