import type { ReactNode } from 'react'

interface SummaryCardProps {
  readonly title: string
  /** Stands at the right end of the heading. */
  readonly right?: ReactNode
  readonly children: ReactNode
}

export function SummaryCard({ title, right, children }: SummaryCardProps) {
  return (
    <section className="min-w-0 rounded-md bg-card px-3 pt-2.5 pb-[11px] shadow-card">
      <header className="mb-1.5 flex items-center justify-between text-cap text-faint">
        <h3 className="caption">{title}</h3>
        {right}
      </header>
      {children}
    </section>
  )
}
