import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'
import { Count } from './Count.tsx'

export interface TabItem<Id extends string> {
  readonly id: Id
  readonly label: string
  readonly icon?: ReactNode
  /** Shown while above 0. */
  readonly count?: number
  /** A short fact after the label. */
  readonly note?: string
  /** It asks the user something. */
  readonly ask?: boolean
  readonly title?: string
}

interface TabsProps<Id extends string> {
  readonly label: string
  readonly tabs: readonly TabItem<Id>[]
  readonly value: Id
  readonly onChange: (id: Id) => void
  /** Ties tabs to their panels: the tab is "<prefix>-tab-<id>", its panel "<prefix>-panel-<id>". */
  readonly idPrefix?: string
  /** The chosen tab has the focus when the dialog around it opens, and when the focus is lost there. */
  readonly autoFocus?: boolean
  readonly className?: string
}

/** A row of tabs over a hairline. The first icon stands 12 px from the row's left edge. */
export function Tabs<Id extends string>({
  label,
  tabs,
  value,
  onChange,
  idPrefix,
  autoFocus = false,
  className,
}: TabsProps<Id>) {
  return (
    <div
      role="tablist"
      aria-label={label}
      className={cn('flex h-(--tabbar) flex-none items-stretch gap-0.5 border-b border-line px-0.5', className)}
    >
      {tabs.map(({ id, ...tab }) => (
        <button
          key={id}
          type="button"
          role="tab"
          id={idPrefix && `${idPrefix}-tab-${id}`}
          aria-controls={idPrefix && `${idPrefix}-panel-${id}`}
          title={tab.title}
          aria-selected={id === value}
          data-autofocus={(autoFocus && id === value) || undefined}
          data-ask={tab.ask || undefined}
          onClick={() => onChange(id)}
          className={cn(
            'group relative inline-flex items-center gap-1.5 rounded-sm px-2.5 font-ui whitespace-nowrap text-muted transition-colors duration-(--t-fast) hover:text-fg',
            'focus-visible:-outline-offset-2 aria-selected:text-fg data-ask:text-waiting',
            'aria-selected:after:absolute aria-selected:after:inset-x-2.5 aria-selected:after:-bottom-px aria-selected:after:h-0.5',
            'aria-selected:after:rounded-t-[2px] aria-selected:after:bg-accent data-ask:aria-selected:after:bg-waiting',
          )}
        >
          <span className="text-faint group-aria-selected:text-accent group-data-ask:text-waiting empty:hidden">
            {tab.icon}
          </span>
          {tab.label}
          {tab.note !== undefined && <span className="text-cap font-text text-faint">{tab.note}</span>}
          {tab.count !== undefined && tab.count > 0 && <Count value={tab.count} ask={tab.ask ?? false} />}
        </button>
      ))}
    </div>
  )
}
