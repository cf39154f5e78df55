import { cn } from '../lib/cn.ts'
import { Spinner } from './Spinner.tsx'

/** A place that fills soon. Most do before anybody could read it, so that it shows a little later. */
export function Loading({ text = 'Loading…', className }: { readonly text?: string; readonly className?: string }) {
  return (
    <p
      role="status"
      className={cn('flex animate-[appear_150ms_150ms_backwards] items-center gap-2 text-sm text-faint', className)}
    >
      <Spinner />
      {text}
    </p>
  )
}
