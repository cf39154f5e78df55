/*
 * Draws a pill-shaped track with a round thumb from `checked` alone; it is hidden from assistive
 * technology, so the control around it must supply role, state and input.
 */
import { cn } from '../lib/cn.ts'

/** What a switch looks like. It does nothing by itself. */
export function SwitchMark({ checked }: { readonly checked: boolean }) {
  // Seven units of width less half a unit of padding on each side leave six: the thumb takes
  // three, so a shift of three ends flush right.
  return (
    <span
      aria-hidden
      className={cn(
        'block h-4 w-7 rounded-full p-0.5 transition-colors duration-(--t-base)',
        checked ? 'bg-accent' : 'bg-line-strong',
      )}
    >
      <i
        className={cn(
          'block size-3 rounded-full bg-soft transition duration-(--t-base) ease-snap',
          checked && 'translate-x-3 bg-ink',
        )}
      />
    </span>
  )
}
