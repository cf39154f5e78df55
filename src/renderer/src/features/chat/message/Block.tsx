import type { ReactNode } from 'react'

interface BlockProps {
  readonly title: string
  /** At the right end of the title's line. */
  readonly right?: ReactNode
  readonly children?: ReactNode
}

/** One kind of what a reply has done, below its text. */
export function Block({ title, right, children }: BlockProps) {
  return (
    <section aria-label={title} className="mt-2">
      <header className="flex items-center justify-between gap-3 text-cap/[18px] text-faint">
        <h4 className="truncate">{title}</h4>
        {right}
      </header>
      {children}
    </section>
  )
}
