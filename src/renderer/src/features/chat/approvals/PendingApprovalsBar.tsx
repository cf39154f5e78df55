/*
 * Sums up open approvals in a bar, with a count and one button per approval that reports its id to
 * the parent. Approvals that wait for a decision come first: while there is one, those merely
 * being executed are not listed.
 */
import { ArrowDown, ShieldAlert } from 'lucide-react'
import type { ChatApproval } from '../../../../../shared/types.ts'

interface PendingApprovalsBarProps {
  /** What waits for the user. */
  readonly pending: readonly ChatApproval[]
  /** The same, and what is being executed. */
  readonly active: readonly ChatApproval[]
  readonly onJump: (approvalId: string) => void
}

/** The open approvals of all conversations; a press leads to one. */
export function PendingApprovalsBar({ pending, active, onJump }: PendingApprovalsBarProps) {
  const waiting = pending.length > 0
  // With one pending and three active, the bar reads "1 approval waiting for your decision"; with
  // none pending and two active, "2 approved actions in progress". Two empty lists would still
  // draw a bar that counts 0, so showing it at all is up to the parent.
  const shown = waiting ? pending : active
  const one = shown.length === 1
  return (
    <section
      aria-label="Pending approvals"
      className="flex min-h-[34px] flex-none items-center gap-2 border-b border-waiting/22 bg-waiting/7 px-3 py-1 text-sm text-soft"
    >
      <ShieldAlert aria-hidden className="flex-none text-waiting" />
      <span role="status" className="flex-none">
        <b className="font-title text-waiting tabular-nums">{shown.length}</b>{' '}
        {waiting
          ? `${one ? 'approval' : 'approvals'} waiting for your decision`
          : `${one ? 'approved action' : 'approved actions'} in progress`}
      </span>
      <ul className="flex max-h-[66px] min-w-0 flex-1 flex-wrap gap-1.5 overflow-y-auto">
        {shown.map(({ id, title }) => (
          <li key={id} className="flex min-w-0">
            <button
              type="button"
              title={title}
              onClick={() => onJump(id)}
              className="flex h-[18px] max-w-60 min-w-0 items-center gap-1 rounded-xs bg-waiting/11 px-1.5 text-cap/none text-waiting hover:bg-waiting/20"
            >
              <span className="truncate leading-4">{title}</span>
              <ArrowDown size={12} aria-hidden className="flex-none" />
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
