/*
 * Draws a spinner beside a text, in a paragraph whose status role lets screen readers announce it.
 */
import { cn } from '../lib/cn.ts'
import { Spinner } from './Spinner.tsx'

/** A place that fills soon. */
export function Loading({ text = 'Loading…', className }: { readonly text?: string; readonly className?: string }) {
  return (
    <p role="status" className={cn('flex items-center gap-2 text-sm text-faint', className)}>
      <Spinner />
      {text}
    </p>
  )
}
