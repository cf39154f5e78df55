import type { ReactNode } from 'react'

/** What a decision means, point by point: `li` elements. */
export function Points({ children }: { readonly children: ReactNode }) {
  return <ul className="list-disc space-y-1.5 pl-4 text-sm text-soft marker:text-faint">{children}</ul>
}
