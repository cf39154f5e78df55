/*
 * Lists approvals that no longer have a message to stand under, each as a full card marked as
 * orphaned. For each card the section picks its own decision under way and highlight by id, and
 * passes the callbacks on untouched, so deciding works here as it does elsewhere.
 */
import type { ChatApproval } from '../../../../../shared/types.ts'
import type { ApprovalActionState, ById } from '../../../store/chat/state.ts'
import { ChatApprovalCard, type ApprovalCallbacks, type RegisterApproval } from './ChatApprovalCard.tsx'

interface OrphanApprovalsSectionProps extends ApprovalCallbacks {
  readonly approvals: readonly ChatApproval[]
  /**
   * Looked up by approval id; an approval without an entry has no decision under way.
   */
  readonly approvalActions: ById<ApprovalActionState>
  /**
   * One flag for the whole list: during a reload the decision buttons of every pending card are
   * disabled.
   */
  readonly reloadingApprovals: boolean
  readonly highlightedApprovalId: string | null
  readonly registerApprovalRef?: RegisterApproval | undefined
}

/** Approvals whose message is gone. They must stay in reach. */
export function OrphanApprovalsSection({
  approvals,
  approvalActions,
  reloadingApprovals,
  highlightedApprovalId,
  ...callbacks
}: OrphanApprovalsSectionProps) {
  return (
    <section aria-label="Unanchored approvals">
      <h3 className="text-sm font-title text-soft">Approvals ({approvals.length})</h3>
      <p className="text-cap/[15px] text-faint">
        Kept after clearing conversation history so pending decisions and execution results remain accessible.
      </p>
      {approvals.map((approval) => (
        <ChatApprovalCard
          key={approval.id}
          approval={approval}
          orphaned
          pendingAction={approvalActions[approval.id]}
          reloading={reloadingApprovals}
          highlighted={approval.id === highlightedApprovalId}
          {...callbacks}
        />
      ))}
    </section>
  )
}
