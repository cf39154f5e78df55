import { CircleQuestionMark } from 'lucide-react'
import type { RunState } from '../../../shared/types.ts'
import { cn } from '../lib/cn.ts'

export const RUN_STATE_STYLE: Readonly<
  Record<RunState, { readonly label: string; readonly badge: string; readonly dot: string }>
> = {
  idle: { label: 'Idle', badge: 'text-muted inset-ring inset-ring-line-strong', dot: 'bg-faint' },
  running: { label: 'Running', badge: 'bg-running/10 text-running', dot: 'animate-beat bg-running' },
  waiting: { label: 'Waiting for you', badge: 'bg-waiting/8 text-waiting', dot: 'bg-waiting' },
  needs_input: {
    label: 'Needs input',
    badge: 'bg-waiting/18 text-waiting inset-ring inset-ring-waiting/55',
    dot: 'bg-waiting',
  },
  failed: { label: 'Failed', badge: 'bg-failed/10 text-failed', dot: 'bg-failed' },
}

/** A task's state, the same wherever it shows. */
export function RunStateBadge({ state, className }: { readonly state: RunState; readonly className?: string }) {
  const { label, badge, dot } = RUN_STATE_STYLE[state]
  return (
    <span
      className={cn(
        'inline-flex h-[18px] flex-none items-center gap-[5px] rounded-full pr-[7px] pl-1.5 text-cap/none font-ui whitespace-nowrap',
        badge,
        className,
      )}
    >
      {state === 'needs_input' ? (
        <CircleQuestionMark size={12} aria-hidden />
      ) : (
        <i className={cn('size-1.5 flex-none rounded-full', dot)} />
      )}
      {label}
    </span>
  )
}
