import { cn } from '../lib/cn.ts'
import { SwitchMark } from './SwitchMark.tsx'

interface SwitchProps {
  readonly checked: boolean
  readonly onChange: (checked: boolean) => void
  /** What it switches, for those who can't see the text beside it. */
  readonly label: string
  readonly disabled?: boolean
  readonly className?: string
}

/** Acts at once. */
export function Switch({ checked, onChange, label, disabled, className }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      onClick={() => onChange(!checked)}
      className={cn('flex-none rounded-full disabled:opacity-45', className)}
    >
      <SwitchMark checked={checked} />
    </button>
  )
}
