import { cn } from '../lib/cn.ts'

/** Stands where a picture is on its way. */
export function Skeleton({ className }: { readonly className?: string }) {
  return (
    <i
      aria-hidden
      className={cn(
        'block animate-shimmer rounded-xs bg-size-[300%_100%]',
        'bg-[linear-gradient(90deg,rgb(255_255_255/0.045)_25%,rgb(255_255_255/0.09)_50%,rgb(255_255_255/0.045)_75%)]',
        className,
      )}
    />
  )
}
