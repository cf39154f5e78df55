import { CircleCheck, CircleX, Info, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

const TONES = {
  info: { icon: Info, colour: 'text-muted', frame: 'bg-muted/7 inset-ring-muted/26', title: 'text-fg' },
  waiting: {
    icon: TriangleAlert,
    colour: 'text-waiting',
    frame: 'bg-waiting/7 inset-ring-waiting/26',
    title: 'text-waiting',
  },
  failed: { icon: CircleX, colour: 'text-failed', frame: 'bg-failed/7 inset-ring-failed/26', title: 'text-failed' },
  success: {
    icon: CircleCheck,
    colour: 'text-success',
    frame: 'bg-success/7 inset-ring-success/26',
    title: 'text-success',
  },
}

interface NoticeProps {
  readonly tone?: keyof typeof TONES
  readonly title?: ReactNode
  readonly children?: ReactNode
  /** The way out, as a small secondary button. */
  readonly action?: ReactNode
  readonly icon?: ReactNode
  readonly className?: string
}

/** A warning or a problem that stays until it is dealt with. */
export function Notice({ tone = 'info', title, children, action, icon, className }: NoticeProps) {
  const { icon: Icon, colour, frame, title: titleColour } = TONES[tone]
  return (
    <div className={cn('flex gap-[9px] rounded-md px-3 py-[9px] text-sm text-soft inset-ring', frame, className)}>
      <span className={cn('mt-[1.5px] flex-none', colour)}>{icon ?? <Icon aria-hidden />}</span>
      <div className="min-w-0 flex-1 wrap-anywhere">
        {title !== undefined && <strong className={cn('block font-title', titleColour)}>{title}</strong>}
        {children}
      </div>
      {action}
    </div>
  )
}
