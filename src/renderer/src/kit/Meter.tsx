import { cn } from '../lib/cn.ts'

/** How much of a limit is used: calm, then amber from 70 %, red from 90 %. */
export function Meter({ percent, className }: { readonly percent: number | null; readonly className?: string }) {
  const used = percent ?? 0
  return (
    <span className={cn('block h-[3px] overflow-hidden rounded-full bg-track', className)}>
      <i
        className={cn('block h-full rounded-full', used >= 90 ? 'bg-failed' : used >= 70 ? 'bg-waiting' : 'bg-accent')}
        style={{ width: `${Math.min(100, Math.max(0, used))}%` }}
      />
    </span>
  )
}
