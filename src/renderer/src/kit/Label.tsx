import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface LabelProps {
  readonly children: ReactNode
  /** Stands at the right end of the line. */
  readonly hint?: ReactNode
  /** The id of the field. */
  readonly htmlFor?: string
  readonly className?: string
}

/** The caption above a field. */
export function Label({ children, hint, htmlFor, className }: LabelProps) {
  return (
    <div className={cn('mb-1.5 flex h-4 items-center gap-2', className)}>
      <label htmlFor={htmlFor} className="caption whitespace-nowrap">
        {children}
      </label>
      {hint !== undefined && <span className="ml-auto truncate text-cap text-faint">{hint}</span>}
    </div>
  )
}
