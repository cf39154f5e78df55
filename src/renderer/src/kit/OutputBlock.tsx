import type { ComponentProps } from 'react'
import { cn } from '../lib/cn.ts'

/** What a program has printed. Give it a height that cuts through a line, so that more shows. */
export function OutputBlock({ className, ...rest }: ComponentProps<'pre'>) {
  return (
    <pre
      // Nobody wants each new line read out.
      aria-live="off"
      className={cn(
        'machine overflow-auto rounded-sm bg-well px-3 py-[9px] wrap-anywhere whitespace-pre-wrap text-soft select-text',
        className,
      )}
      {...rest}
    />
  )
}
