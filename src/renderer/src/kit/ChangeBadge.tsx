/*
 * Draws a change letter as a small square whose colour tells the kind of change.
 */
import { cn } from '../lib/cn.ts'

/**
 * Letters without an entry, such as M and R, take the waiting colour that ChangeBadge falls back
 * to, so an unknown letter still gets a readable badge.
 */
const TONES: Readonly<Record<string, string>> = {
  A: 'bg-success/13 text-success',
  U: 'bg-success/13 text-success',
  D: 'bg-failed/13 text-failed',
  C: 'bg-failed/13 text-failed',
}

interface ChangeBadgeProps {
  /** Git's letter: A added, M modified, D deleted, R renamed, U untracked, C conflict. */
  readonly letter: string
  readonly title?: string
  readonly className?: string
}

export function ChangeBadge({ letter, title, className }: ChangeBadgeProps) {
  return (
    <span
      title={title}
      className={cn(
        'inline-grid size-4 flex-none place-items-center rounded-[3px] font-mono text-[10.5px]/none font-[600]',
        TONES[letter] ?? 'bg-waiting/13 text-waiting',
        className,
      )}
    >
      {letter}
    </span>
  )
}
