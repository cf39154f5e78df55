import type { ReactNode } from 'react'

/** Two buttons of one variant as one: the action, and a chevron that offers its other forms. */
export function SplitButton({ children }: { readonly children: ReactNode }) {
  return (
    <span className="inline-flex gap-px *:first:rounded-r-none *:last:w-6 *:last:rounded-l-none *:last:px-0">
      {children}
    </span>
  )
}
