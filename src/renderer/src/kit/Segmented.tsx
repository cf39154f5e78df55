import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface Segment<Value extends string> {
  readonly value: Value
  readonly label: string
  readonly icon?: ReactNode
}

interface SegmentedProps<Value extends string> {
  readonly label: string
  readonly segments: readonly Segment<Value>[]
  readonly value: Value
  readonly onChange: (value: Value) => void
  readonly disabled?: boolean
  readonly className?: string
}

/** Two or three modes, one of which holds. */
export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  return (
    <div
      role="group"
      aria-label={props.label}
      className={cn('inline-flex rounded-[8px] bg-well p-0.5 inset-ring inset-ring-line-strong', props.className)}
    >
      {props.segments.map(({ value, label, icon }) => (
        <button
          key={value}
          type="button"
          disabled={props.disabled}
          aria-pressed={value === props.value}
          onClick={() => props.onChange(value)}
          className="inline-flex h-6 items-center gap-1.5 rounded-sm px-2.5 text-sm font-ui text-muted transition-colors duration-(--t-fast) hover:text-fg disabled:pointer-events-none disabled:opacity-55 aria-pressed:bg-track aria-pressed:text-fg"
        >
          {icon}
          {label}
        </button>
      ))}
    </div>
  )
}
