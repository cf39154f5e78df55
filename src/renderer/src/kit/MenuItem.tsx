import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../lib/cn.ts'
import { Kbd } from './Kbd.tsx'

interface MenuItemProps extends ComponentProps<'button'> {
  readonly icon?: ReactNode
  /** The key that does the same. */
  readonly hotkey?: string | undefined
  /** A short fact at the right end. */
  readonly detail?: ReactNode
  /** Chosen by the arrow keys of a field. */
  readonly highlighted?: boolean
}

/** One row of a `Popup`. */
export function MenuItem({ icon, hotkey, detail, highlighted = false, className, children, ...rest }: MenuItemProps) {
  return (
    <button
      type="button"
      role="menuitem"
      className={cn(
        'flex h-7 w-full items-center gap-[9px] rounded-[5px] px-2 whitespace-nowrap hover:bg-selected focus-visible:bg-selected focus-visible:-outline-offset-2 disabled:opacity-42',
        highlighted && 'bg-selected',
        className,
      )}
      {...rest}
    >
      {icon !== undefined && <span className="grid w-3.5 flex-none place-items-center text-faint">{icon}</span>}
      <span className="truncate">{children}</span>
      {detail !== undefined && <span className="ml-auto pl-3 text-cap text-faint">{detail}</span>}
      {hotkey !== undefined && <Kbd className="ml-auto">{hotkey}</Kbd>}
    </button>
  )
}
