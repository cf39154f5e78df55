import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'
import { TONE_TEXT, type Tone } from './tone.ts'

interface ChipProps {
  readonly children: ReactNode
  /** Makes it a badge that asks for attention, such as "5 uncommitted". */
  readonly tone?: Tone
  readonly icon?: ReactNode
  /** For what machines say: repositories, branches, commits. */
  readonly mono?: boolean
  /** The one thing in its row that gives way. */
  readonly shrink?: boolean
  readonly title?: string
  readonly className?: string
}

/** A fact about a thing. */
export function Chip({ children, tone, icon, mono = false, shrink = false, title, className }: ChipProps) {
  return (
    <span
      title={title}
      className={cn(
        'inline-flex h-[18px] items-center gap-1 rounded-xs px-1.5 whitespace-nowrap [&>svg]:size-3 [&>svg]:flex-none',
        mono ? 'font-mono text-[10.5px]/none [font-variant-ligatures:none]' : 'text-cap/none',
        shrink ? 'min-w-0 shrink' : 'flex-none',
        tone ? `${TONE_TEXT[tone]} bg-current/11` : 'bg-hover text-muted',
        className,
      )}
    >
      {icon}
      <span className="truncate leading-4">{children}</span>
    </span>
  )
}
