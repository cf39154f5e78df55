import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

/** A key hint such as `${mod}K`. */
export function Kbd({ children, className }: { readonly children: ReactNode; readonly className?: string }) {
  return (
    <kbd
      className={cn(
        'inline-flex h-[18px] flex-none items-center rounded-xs bg-hover px-[5px] font-mono text-[10.5px]/none font-ui text-muted inset-ring inset-ring-line',
        'in-data-[variant=primary]:bg-black/8 in-data-[variant=primary]:text-current/72 in-data-[variant=primary]:inset-ring-transparent',
        className,
      )}
    >
      {children}
    </kbd>
  )
}
