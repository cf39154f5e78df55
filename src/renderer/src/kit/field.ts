import { cn } from '../lib/cn.ts'

/** The frame that all text fields share. */
export const fieldFrame = cn(
  'block w-full rounded-sm border border-line-strong bg-well text-fg outline-none',
  'transition-[border-color] duration-(--t-fast) placeholder:text-faint placeholder:opacity-100',
  'hover:border-line-hover focus:border-accent aria-invalid:border-failed disabled:opacity-45',
)
