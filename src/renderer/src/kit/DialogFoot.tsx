import { Children, type ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface DialogFootProps {
  /** At the left; on a line of its own beside three or more actions. */
  readonly note?: ReactNode
  /** The actions, the main one last. */
  readonly children: ReactNode
}

export function DialogFoot({ note, children }: DialogFootProps) {
  const crowded = Children.toArray(children).length > 2
  return (
    <footer className="mt-4 flex flex-none flex-wrap items-center justify-end gap-2">
      {note !== undefined && <div className={cn('mr-auto text-sm text-faint', crowded && 'w-full pb-1')}>{note}</div>}
      {children}
    </footer>
  )
}
