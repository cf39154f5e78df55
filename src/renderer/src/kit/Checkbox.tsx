/*
 * Draws a checkbox with its text and an optional hint. It keeps no state: a press reports the
 * wanted value through onChange, and the box changes only when the parent passes it back as
 * checked.
 */
import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

interface CheckboxProps {
  readonly checked: boolean
  readonly onChange: (checked: boolean) => void
  readonly children: ReactNode
  /** A second line that tells what it does. */
  readonly hint?: ReactNode
  readonly disabled?: boolean
  readonly title?: string
  readonly className?: string
}

/** Saved together with its form. */
export function Checkbox({ checked, onChange, children, hint, disabled, title, className }: CheckboxProps) {
  // The label encloses everything, so a press on the text or the hint toggles the box too. The
  // native look is switched off, which is why the tick is an icon laid over the input; it ignores
  // the pointer so that presses reach the input below.
  return (
    <label
      title={title}
      className={cn('inline-grid grid-cols-[14px_auto] items-center gap-x-2', disabled && 'opacity-45', className)}
    >
      <span className="relative grid place-items-center">
        <input
          type="checkbox"
          checked={checked}
          disabled={disabled}
          onChange={(event) => onChange(event.target.checked)}
          className="size-3.5 appearance-none rounded-xs border border-line-hover bg-well transition-colors duration-(--t-press) checked:border-accent checked:bg-accent"
        />
        {checked && <Check className="pointer-events-none absolute size-2.5 stroke-2 text-ink" aria-hidden />}
      </span>
      <span>{children}</span>
      {hint !== undefined && <small className="col-start-2 text-cap/[15px] text-faint">{hint}</small>}
    </label>
  )
}
