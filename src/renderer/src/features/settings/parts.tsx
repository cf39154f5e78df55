import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'

/** The frame for what belongs together, here where all lies on a dialog. */
export const box = 'rounded-md bg-black/16 shadow-card'
/** The same while it waits for a decision. */
export const openBox = 'rounded-md bg-black/16 inset-ring inset-ring-line-strong'

export function Code({ children }: { readonly children: ReactNode }) {
  return (
    <code className="rounded-xs bg-selected px-1 py-px font-mono text-[11.5px]/none text-fg [font-variant-ligatures:none]">
      {children}
    </code>
  )
}

export function Warning({ children, className }: { readonly children: ReactNode; readonly className?: string }) {
  return (
    <p className={cn('flex gap-[7px] text-sm text-waiting', className)}>
      <TriangleAlert className="mt-[1.5px] flex-none" aria-hidden />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </p>
  )
}

/** Why the last press came to nothing. */
export function ActionError({ children, className }: { readonly children: string; readonly className?: string }) {
  if (children === '') return null
  return (
    <p role="alert" className={cn('text-sm wrap-anywhere text-failed select-text', className)}>
      {children}
    </p>
  )
}
