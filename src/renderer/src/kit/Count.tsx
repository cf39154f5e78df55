import { cn } from '../lib/cn.ts'

/** The number of a tab or a list; `ask` when its things wait for the user. */
export function Count({ value, ask = false }: { readonly value: number; readonly ask?: boolean }) {
  return (
    <span
      className={cn(
        'inline-grid h-4 min-w-4 place-items-center rounded-full px-1 text-[10.5px]/none font-[600] tabular-nums',
        ask ? 'bg-waiting text-ink' : 'bg-track text-soft',
      )}
    >
      {value}
    </span>
  )
}
