/*
 * Draws a caption button that shows or hides what it is given. The children are mounted only while
 * it is open, so state they hold themselves is lost on closing.
 */
import { ChevronRight } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'

interface DisclosureProps {
  readonly title: string
  readonly children: ReactNode
  readonly className?: string
}

/** A caption that unfolds what few need to read. */
export function Disclosure({ title, children, className }: DisclosureProps) {
  // Starts folded, and each mounted Disclosure keeps its own state, so opening one leaves others
  // alone.
  const [open, setOpen] = useState(false)
  return (
    // What changes in it is not read out.
    <div aria-live="off" className={className}>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="-ml-[3px] flex items-center gap-1 rounded-xs text-cap/[18px] text-faint hover:text-fg"
      >
        <ChevronRight
          size={12}
          aria-hidden
          className={cn('transition-transform duration-(--t-fast)', open && 'rotate-90')}
        />
        {title}
      </button>
      {open && children}
    </div>
  )
}
