import { cn } from '../lib/cn.ts'

interface DiffCountsProps {
  readonly insertions: number
  readonly deletions: number
  /** In a list: the deletions of all rows stand in one column, as wide as `--deletions` says. */
  readonly aligned?: boolean
  readonly className?: string
}

export function DiffCounts({ insertions, deletions, aligned = false, className }: DiffCountsProps) {
  return (
    <span
      className={cn(
        'whitespace-nowrap tabular-nums',
        aligned
          ? 'inline-grid grid-cols-[auto_minmax(var(--deletions,4ch),auto)] gap-x-1 text-right'
          : 'inline-flex gap-1',
        className,
      )}
    >
      <span className="font-ui text-success">+{insertions}</span>
      <span className="text-failed">−{deletions}</span>
    </span>
  )
}
