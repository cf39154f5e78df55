import { cn } from '../lib/cn.ts'

export interface SwitchProps {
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
      className={cn(
        'block h-4 w-7 flex-none rounded-full bg-line-strong p-0.5 transition-colors duration-(--t-base)',
        'aria-checked:bg-accent disabled:opacity-45',
        className,
      )}
    >
      <i
        className={cn(
          'block size-3 rounded-full bg-soft transition duration-(--t-base) ease-snap',
          checked && 'translate-x-3 bg-ink',
        )}
      />
    </button>
  )
}
