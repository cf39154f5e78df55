import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface EmptyStateProps {
  readonly icon?: ReactNode
  /** One sentence. */
  readonly children: ReactNode
  /** At most one button. */
  readonly action?: ReactNode
  readonly className?: string
}

/** Says why a place is empty and what fills it. */
export function EmptyState({ icon, children, action, className }: EmptyStateProps) {
  return (
    <div
      className={cn(
        'grid content-center justify-items-center gap-2 text-center text-sm text-faint [&>svg]:size-5',
        className,
      )}
    >
      {icon}
      <p className="max-w-[46ch]">{children}</p>
      {action}
    </div>
  )
}
