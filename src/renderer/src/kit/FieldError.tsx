import type { ReactNode } from 'react'

/** Below a field: what is wrong with its content. Takes no room while all is well. */
export function FieldError({ children }: { readonly children: ReactNode }) {
  if (!children) return null
  return (
    <p role="alert" className="mt-1 text-cap text-failed">
      {children}
    </p>
  )
}
