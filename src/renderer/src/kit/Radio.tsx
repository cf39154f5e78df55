import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface RadioProps {
  /** The same for all choices of one question. */
  readonly name: string
  readonly checked: boolean
  readonly onSelect: () => void
  readonly children: ReactNode
  /** What choosing it does, where the text beside it only names it. */
  readonly label?: string
  readonly title?: string
  readonly disabled?: boolean
  readonly className?: string
}

export function Radio({ name, checked, onSelect, children, label, title, disabled, className }: RadioProps) {
  return (
    <label title={title} className={cn('inline-flex items-center gap-2', disabled && 'opacity-45', className)}>
      <input
        type="radio"
        aria-label={label}
        name={name}
        checked={checked}
        disabled={disabled}
        onChange={onSelect}
        className="size-3.5 flex-none appearance-none rounded-full border border-line-hover bg-well transition-[border] duration-(--t-press) checked:border-4 checked:border-accent checked:bg-transparent"
      />
      {children}
    </label>
  )
}
