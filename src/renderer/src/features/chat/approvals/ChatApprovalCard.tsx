import { CircleCheck, CircleX, Clock, ShieldCheck, TriangleAlert } from 'lucide-react'
import { memo, useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import type { ApprovalStatus, ChatApproval } from '../../../../../shared/types.ts'
import { Chip } from '../../../kit/Chip.tsx'
import { OutputBlock } from '../../../kit/OutputBlock.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import type { Tone } from '../../../kit/tone.ts'
import { cn } from '../../../lib/cn.ts'
import { useLostFocus } from '../../../lib/useLostFocus.ts'
import type { ApprovalActionState } from '../../../store/chat/state.ts'
import { actionLabel } from './approvalActions.ts'
import { ApprovalDecision } from './ApprovalDecision.tsx'
import { ApprovalOutcome } from './ApprovalOutcome.tsx'
import { PreviewText } from './PreviewText.tsx'

/** Tells where the card of an approval stands; null when it goes. */
export type RegisterApproval = (approvalId: string, element: HTMLElement | null) => void

export interface ApprovalCallbacks {
  /** The input only for an action that needs a token. */
  readonly onApprove: (approvalId: string, input?: { readonly secret: string }) => void
  readonly onReject: (approvalId: string, note?: string) => void
  /** Reads the approvals again and forgets the decision whose fate is not known. */
  readonly onReload: (approvalId: string) => void
}

export interface ChatApprovalCardProps extends ApprovalCallbacks {
  readonly approval: ChatApproval
  /** The decision under way. */
  readonly pendingAction?: ApprovalActionState | undefined
  /** The approvals are being read again. */
  readonly reloading?: boolean
  /** The user has just been led here. */
  readonly highlighted?: boolean
  /** Its message is gone. */
  readonly orphaned?: boolean
  readonly registerApprovalRef?: RegisterApproval | undefined
}

interface StatusLook {
  readonly label: string
  readonly icon?: ReactNode
  readonly tone: Tone
  readonly frame: string
}

const STATUS_META: Readonly<Record<ApprovalStatus, StatusLook>> = {
  pending: { label: 'Pending approval', tone: 'waiting', frame: 'inset-ring-waiting/55' },
  approved: {
    label: 'Approved · Waiting for executor',
    icon: <Clock />,
    tone: 'accent',
    frame: 'inset-ring-accent/42',
  },
  running: { label: 'Running', icon: <Spinner />, tone: 'running', frame: 'inset-ring-accent/42' },
  succeeded: { label: 'Succeeded', icon: <CircleCheck />, tone: 'success', frame: 'inset-ring-line' },
  failed: { label: 'Failed', icon: <CircleX />, tone: 'failed', frame: 'inset-ring-failed/45' },
  rejected: { label: 'Rejected', tone: 'muted', frame: 'inset-ring-line' },
  stale: { label: 'Stale', icon: <TriangleAlert />, tone: 'waiting', frame: 'inset-ring-line' },
  expired: { label: 'Expired', tone: 'muted', frame: 'inset-ring-line' },
}

export function approvalCardId(approvalId: string): string {
  return `approval-card-${approvalId}`
}

/** What an agent asks to do, what that would change, and what came of it. */
export const ChatApprovalCard = memo(function ChatApprovalCard(props: ChatApprovalCardProps) {
  const { approval, highlighted = false, orphaned = false, registerApprovalRef } = props
  const { id, status, title, preview, reason } = approval
  const { label, icon, tone, frame } = STATUS_META[status]
  // It keeps its height once decided: else the buttons of the next one would come up under the pointer.
  const [whole] = useState(status === 'pending')
  const card = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    registerApprovalRef?.(id, card.current)
    return () => registerApprovalRef?.(id, null)
  }, [id, registerApprovalRef])
  useEffect(() => {
    if (highlighted) card.current?.focus({ preventScroll: true })
  }, [highlighted])
  // A decision takes its own buttons away. The next key goes on from the card, which tells what becomes of it.
  useLostFocus(card, () => card.current?.focus({ preventScroll: true }))

  return (
    <section
      ref={card}
      id={approvalCardId(id)}
      data-approval-id={id}
      data-status={status}
      aria-label={`Approval: ${title}`}
      tabIndex={-1}
      className={cn(
        'mt-2.5 rounded-md bg-card px-3 py-2.5 inset-ring transition-shadow duration-(--t-base)',
        frame,
        highlighted && 'ring-2 ring-accent',
      )}
    >
      <header className="flex h-5 items-center gap-2">
        <Chip>{actionLabel(approval.action)}</Chip>
        <h4 title={title} className="min-w-0 flex-1 truncate font-title">
          {title}
        </h4>
        {orphaned && <Chip>From cleared chat</Chip>}
        {/* The sentence below is read out, and says the same. */}
        <span aria-live="off" className="flex flex-none">
          <Chip tone={tone} icon={icon} {...(status === 'stale' && { className: 'opacity-80' })}>
            {label}
          </Chip>
        </span>
      </header>
      <div data-section="kivo-preview">
        <Caption icon={<ShieldCheck size={12} aria-hidden />} title="kIVO preview" source="Computed by kIVO" />
        {/* Whoever decides passes all of it on the way to the buttons. */}
        <OutputBlock className={cn(!whole && 'max-h-[102px]')}>
          <PreviewText text={preview} whole={whole} />
        </OutputBlock>
      </div>
      <div data-section="agent-reason">
        <Caption title="Agent's reason" source="Quoted from agent" />
        <blockquote className="max-h-[102px] overflow-y-auto border-l-2 border-line-strong pl-2.5 text-sm wrap-anywhere whitespace-pre-wrap text-soft select-text">
          {reason}
        </blockquote>
      </div>
      {status === 'pending' ? <ApprovalDecision {...props} /> : <ApprovalOutcome approval={approval} />}
    </section>
  )
})

interface CaptionProps {
  readonly icon?: ReactNode
  readonly title: string
  readonly source: string
}

function Caption({ icon, title, source }: CaptionProps) {
  return (
    <div className="mt-[9px] mb-[5px] flex justify-between gap-3 text-cap text-muted">
      <h5 className="flex items-center gap-[5px]">
        {icon}
        {title}
      </h5>
      <span className="text-faint">{source}</span>
    </div>
  )
}
