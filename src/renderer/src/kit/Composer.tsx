import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface ComposerProps {
  /** A `Textarea` with `bare`. */
  readonly children: ReactNode
  /** Attach and send, as ghost buttons of size `icon-sm`. */
  readonly actions: ReactNode
  readonly className?: string
}

/** A text field with its buttons inside the frame. */
export function Composer({ children, actions, className }: ComposerProps) {
  return (
    <div
      className={cn(
        'flex items-end gap-0.5 rounded-[8px] border border-line-strong bg-well p-[3px]',
        'transition-[border-color] duration-(--t-fast) hover:border-line-hover has-[textarea:focus]:border-accent',
        className,
      )}
    >
      <div className="min-w-0 flex-1">{children}</div>
      {actions}
    </div>
  )
}
