import { useDroppable } from '@dnd-kit/core'
import { SortableContext, verticalListSortingStrategy } from '@dnd-kit/sortable'
import { Plus } from 'lucide-react'
import { memo, useMemo, useRef, useState } from 'react'
import { COLUMNS } from '../../../../shared/settings.ts'
import type { TaskColumn } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { cn } from '../../lib/cn.ts'
import { useStore } from '../../store/useStore.ts'
import { columnPlace, useColumnPlace } from './columnPlace.ts'
import { SortableTaskCard } from './SortableTaskCard.tsx'

/** How many finished tasks show, and how many more at a press. */
const DONE_STEP = 20

/** More cards than the tallest window shows. */
export const IN_FRONT = 25

const COLUMN_EMPTY: Readonly<Record<TaskColumn, string>> = {
  backlog: 'Add a task to get started',
  in_progress: 'Drop a task here to start agents',
  review: 'Finished tasks wait here for you',
  done: 'Applied and closed tasks',
}

const COLUMN_ACCENT: Readonly<Record<TaskColumn, string>> = {
  backlog: 'bg-faint',
  in_progress: 'bg-running',
  review: 'bg-waiting',
  done: 'bg-success',
}

interface BoardColumnProps {
  readonly id: TaskColumn
  readonly ids: readonly string[]
  /** Under this name its place is kept. */
  readonly name: string
  /** How many cards are drawn so far. */
  readonly drawn: number
  /** A dragged card would land here. */
  readonly target: boolean
  /** The card that is being dragged, from here or elsewhere. */
  readonly carried: string | undefined
}

export const BoardColumn = memo(function BoardColumn({ id, ids, name, drawn, target, carried }: BoardColumnProps) {
  const title = COLUMNS.find((column) => column.id === id)?.title
  const [limit, setLimit] = useState(() =>
    id === 'done' ? Math.max(DONE_STEP, columnPlace(name)?.shown ?? 0) : Infinity,
  )
  const list = useRef<HTMLDivElement>(null)
  useColumnPlace(list, name)
  const { setNodeRef } = useDroppable({ id })
  // The same list while more and more of it is drawn: each card that can be carried is drawn anew with it.
  const shown = useMemo(() => ids.slice(0, limit), [ids, limit])
  return (
    <section
      aria-label={title}
      className={cn(
        '@container flex min-w-0 flex-[1_0_var(--column)] flex-col border-l border-line px-3 first:border-l-0',
        // Where a sliver of the next column would show, those before it share its room.
        '@min-[520px]/board:@max-[560px]/board:basis-1/2 @min-[780px]/board:@max-[820px]/board:basis-1/3',
        'transition-colors duration-(--t-fast)',
        target && 'bg-white/2',
      )}
    >
      <header className="flex h-10 flex-none items-center gap-2">
        <i className={cn('size-[7px] rounded-full', COLUMN_ACCENT[id])} />
        <h2 className="caption text-muted">{title}</h2>
        <span className="text-sm text-faint tabular-nums">{ids.length}</span>
        {id !== 'in_progress' && <Running ids={ids} />}
        {id === 'backlog' && <NewTaskButton />}
      </header>
      {/*
        The scroll bar lies beside the cards, which are as wide with it as without. It takes the place of a padding:
        with both there would be something to scroll to the side, and a card carried by keys would do that first.
        The browser keeps what is read in its place when a card comes above it. Once a card is dropped it would follow
        that one, and all others would jump.
      */}
      <div
        ref={list}
        data-cards
        className={cn(
          '-mx-3 -mt-[3px] min-h-0 flex-1 overflow-x-hidden overflow-y-auto pb-3 pl-3',
          'transition-[overflow-anchor] duration-500 [transition-behavior:allow-discrete]',
          carried !== undefined && '[overflow-anchor:none]',
        )}
      >
        <div ref={setNodeRef} className="grid w-[100cqw] gap-2 pt-[3px]">
          <SortableContext items={shown} strategy={verticalListSortingStrategy}>
            {shown.slice(0, drawn).map((card, at) => (
              <SortableTaskCard
                key={card}
                id={card}
                inFront={at < IN_FRONT || card === carried}
                carried={card === carried}
              />
            ))}
          </SortableContext>
          {ids.length === 0 && (
            <p className="rounded-md border border-dashed border-line-strong px-3 py-[18px] text-center text-sm text-faint">
              {COLUMN_EMPTY[id]}
            </p>
          )}
          {ids.length > limit && (
            <Button variant="ghost" size="sm" onClick={() => setLimit(limit + DONE_STEP)}>
              load more....
            </Button>
          )}
        </div>
      </div>
    </section>
  )
})

function Running({ ids }: { readonly ids: readonly string[] }) {
  const count = useStore(({ tasks }) => ids.filter((id) => tasks[id]?.runState === 'running').length)
  return count > 0 && <span className="text-sm text-running tabular-nums">{count} running</span>
}

function NewTaskButton() {
  const set = useStore((state) => state.set)
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      title="New task"
      icon={<Plus />}
      className="-mr-[7px] ml-auto"
      onClick={() => set({ newTaskOpen: true })}
    />
  )
}
