import type { ComponentProps, MouseEvent, MouseEventHandler, ReactNode } from 'react'
import { cn } from '../lib/cn.ts'
import { Spinner } from './Spinner.tsx'

export interface ButtonProps extends ComponentProps<'button'> {
  /** `danger` and `ghost-danger` take something away at once, or ask before they do. */
  readonly variant?: 'primary' | 'secondary' | 'ghost' | 'danger' | 'ghost-danger' | 'gradient'
  /** `icon` and `icon-sm` are squares that hold one icon and need a `title`. */
  readonly size?: 'md' | 'sm' | 'icon' | 'icon-sm'
  readonly icon?: ReactNode
  /** The work that the button started is under way: a spinner takes the icon's place and presses are ignored. */
  readonly busy?: boolean
}

const VARIANTS = {
  primary: 'bg-fg text-ink hover:bg-white disabled:bg-white/9 disabled:text-faint disabled:opacity-100',
  secondary: 'text-fg inset-ring inset-ring-line-strong hover:bg-selected aria-expanded:bg-selected',
  ghost: cn(
    'text-muted hover:bg-selected hover:text-fg',
    'aria-expanded:bg-selected aria-expanded:text-fg aria-pressed:bg-selected aria-pressed:text-fg',
  ),
  danger: 'text-failed inset-ring inset-ring-failed/26 hover:bg-failed/14',
  'ghost-danger': 'text-failed hover:bg-selected',
  gradient: cn(
    'bg-(image:--gradient) text-white hover:bg-(image:--gradient-hover)',
    'shadow-[inset_0_1px_0_rgb(255_255_255/0.18),0_1px_2px_rgb(0_0_0/0.4)]',
  ),
}

const SIZES = {
  md: 'h-(--h-md) px-3 text-base',
  sm: 'h-(--h-sm) gap-[5px] px-[9px] text-sm [&_svg]:size-3',
  icon: 'size-(--h-icon)',
  'icon-sm': 'size-(--h-sm) [&_svg]:size-3',
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon,
  busy = false,
  disabled = false,
  onClick,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      data-variant={variant}
      // A disabled button would lose the focus while its work is under way.
      disabled={disabled && !busy}
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? ignore : variant.endsWith('danger') ? firstPress(onClick) : onClick}
      aria-label={size.startsWith('icon') ? rest.title : undefined}
      className={cn(
        'inline-flex flex-none items-center justify-center gap-1.5 rounded-sm font-ui whitespace-nowrap select-none',
        'transition-[background-color,color,scale] duration-(--t-fast) not-aria-busy:active:scale-97',
        'disabled:pointer-events-none disabled:opacity-42 aria-busy:opacity-72',
        VARIANTS[variant],
        SIZES[size],
        'leading-none',
        className,
      )}
      {...rest}
    >
      {busy ? <Spinner /> : icon}
      {busy && size.startsWith('icon') ? null : children}
    </button>
  )
}

/** A double click takes one thing away, and not the next in the list as well. */
function firstPress(onClick: MouseEventHandler<HTMLButtonElement> | undefined): MouseEventHandler<HTMLButtonElement> {
  return (event) => {
    if (event.detail < 2) onClick?.(event)
  }
}

/** What lies around the button is not pressed either. */
function ignore(event: MouseEvent): void {
  event.stopPropagation()
}
