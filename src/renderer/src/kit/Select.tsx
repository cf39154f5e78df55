import { ChevronsUpDown } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from '../lib/cn.ts'

interface SelectProps extends Omit<ComponentProps<'select'>, 'onChange' | 'size'> {
  readonly value: string
  readonly onChange: (value: string) => void
  readonly size?: 'md' | 'sm'
}

/** The native list of `option` elements, in a field of ours. */
export function Select({ onChange, size = 'md', className, children, ...rest }: SelectProps) {
  return (
    <span className={cn('relative block w-full min-w-0', className)}>
      <select
        className={cn(
          'block w-full appearance-none truncate rounded-sm border border-line-strong pr-7 pl-2.5 outline-none',
          'transition-[border-color] duration-(--t-fast) hover:border-line-hover focus:border-accent disabled:opacity-45',
          '[&_option]:bg-pop [&_optgroup]:bg-pop',
          size === 'md' ? 'h-(--h-md)' : 'h-(--h-sm) text-sm',
        )}
        onChange={(event) => onChange(event.target.value)}
        {...rest}
      >
        {children}
      </select>
      <ChevronsUpDown
        size={12}
        className="pointer-events-none absolute top-1/2 right-2 -translate-y-1/2 text-faint"
        aria-hidden
      />
    </span>
  )
}
