import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface PathTextProps {
  readonly children: ReactNode
  readonly title?: string
  readonly className?: string
}

/** Where there is no room a path loses its beginning: the end tells it from its neighbours. */
export function PathText({ children, title, className }: PathTextProps) {
  return (
    // What overflows is cut where the line ends, which is at the left for such a line. The path itself still reads on.
    <span title={title} className={cn('truncate text-left [direction:rtl]', className)}>
      <bdi dir="ltr">{children}</bdi>
    </span>
  )
}
