/*
 * Frames one group of settings, using the title both as the visible heading and as the section's
 * accessible name, and leaving out the description paragraph when none is given.
 */
import type { ReactNode } from 'react'

interface SectionProps {
  readonly title: string
  readonly description?: ReactNode
  readonly children: ReactNode
}

export function Section({ title, description, children }: SectionProps) {
  return (
    <section aria-label={title} className="border-b border-line pt-4 pb-[18px] last:border-0">
      <h3 className="font-title">{title}</h3>
      {description !== undefined && <p className="text-sm text-faint">{description}</p>}
      <div className="mt-2.5">{children}</div>
    </section>
  )
}
