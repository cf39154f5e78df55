import { useState } from 'react'
import { Markdown } from '../../kit/Markdown.tsx'
import { cn } from '../../lib/cn.ts'

const MAX_LINES = 8
const MAX_CHARACTERS = 700

/** A text whose beginning is enough at first. */
export function Collapsible({ text }: { readonly text: string }) {
  const [open, setOpen] = useState(false)
  const long = text.length > MAX_CHARACTERS || text.split('\n').length > MAX_LINES
  const folded = long && !open
  return (
    <>
      <div className={cn(folded && 'max-h-40 overflow-hidden mask-b-from-75%')}>
        <Markdown>{text}</Markdown>
      </div>
      {long && (
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="mt-1.5 rounded-xs text-sm text-muted hover:text-fg"
        >
          {open ? 'Show less' : 'Show more'}
        </button>
      )}
    </>
  )
}
