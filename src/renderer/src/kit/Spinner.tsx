import { cn } from '../lib/cn.ts'

interface SpinnerProps {
  readonly size?: 12 | 16
  readonly className?: string | undefined
}

export function Spinner({ size = 12, className }: SpinnerProps) {
  return (
    <i
      aria-hidden
      className={cn(
        'inline-block flex-none animate-spin rounded-full border-[1.5px] border-current/25 border-t-current',
        size === 16 ? 'size-4' : 'size-3',
        className,
      )}
    />
  )
}
