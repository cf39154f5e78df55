import { DndContext, DragOverlay, type DropAnimation } from '@dnd-kit/core'
import { startTransition, useEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { COLUMNS } from '../../../../shared/settings.ts'
import type { TaskColumn } from '../../../../shared/types.ts'
import { cn } from '../../lib/cn.ts'
import { useActiveProject, useStore } from '../../store/useStore.ts'
import { BoardColumn, IN_FRONT } from './BoardColumn.tsx'
import { columnPlace } from './columnPlace.ts'
import { columnOf, followColumns, type Columns } from './columns.ts'
import { TaskCardView, type CardAction } from './TaskCard.tsx'
import { useCardDrag } from './useCardDrag.ts'

const DROP: Partial<DropAnimation> = { duration: 180, easing: 'cubic-bezier(.2,.8,.2,1)' }

/** How many more cards of each column are drawn in one go. */
const AT_ONCE = 50

/** The active project's tasks in their four columns. */
export function Board() {
  const project = useActiveProject()
  return project && <ProjectBoard key={project.id} projectId={project.id} />
}

function ProjectBoard({ projectId }: { readonly projectId: string }) {
  const columns = useColumns(projectId)
  const board = useRef<HTMLDivElement>(null)
  const { held, context } = useCardDrag(columns, board)
  const shown = held?.columns ?? columns
  const target = held && columnOf(held.columns, held.card)
  const name = (id: TaskColumn): string => `${projectId} ${id}`
  const drawn = useDrawnCards(Math.max(...COLUMNS.map(({ id }) => columns[id].length)), () =>
    Math.max(...COLUMNS.map(({ id }) => columns[id].indexOf(columnPlace(name(id))?.card ?? ''))),
  )
  return (
    <DndContext {...context}>
      <div ref={board} className={cn('@container/board flex h-full overflow-x-auto', held && 'cursor-grabbing')}>
        {COLUMNS.map(({ id }) => (
          <BoardColumn
            key={id}
            id={id}
            name={name(id)}
            ids={shown[id]}
            drawn={drawn}
            target={target === id}
            carried={held?.card}
          />
        ))}
      </div>
      <SelectedInSight board={board} columns={columns} drawn={drawn} />
      {createPortal(
        <DragOverlay dropAnimation={DROP} style={{ zIndex: 'var(--z-drawer)', pointerEvents: 'none' }}>
          {held && <DragCopy id={held.card} action={held.action} />}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  )
}

function DragCopy({ id, action }: { readonly id: string; readonly action: CardAction }) {
  const task = useStore(({ tasks }) => tasks[id])
  if (!task) return null
  // The arrow keys go by the place of this element, which its tilted card would blur.
  return (
    <div>
      <TaskCardView task={task} action={action} overlay />
    </div>
  )
}

/**
 * How many cards of each column are drawn. The first picture shows those in front. Hundreds of others follow at once, a
 * few at a time, so that a press gets in between. `first` gives the card furthest down that a column begins with.
 */
function useDrawnCards(most: number, first: () => number): number {
  const [drawn, setDrawn] = useState(() => first() + 1 + IN_FRONT)
  useEffect(() => {
    if (drawn >= most) return
    const timer = setTimeout(() => startTransition(() => setDrawn(drawn + AT_ONCE)))
    return () => clearTimeout(timer)
  }, [drawn, most])
  return drawn
}

/** Agents change their tasks all the time. The lists stay the same until a card changes its place. */
function useColumns(projectId: string): Columns {
  const columns = useMemo(() => followColumns(projectId), [projectId])
  return useStore(({ tasks }) => columns(tasks))
}

interface SelectedInSightProps {
  readonly board: RefObject<HTMLElement | null>
  readonly columns: Columns
  /** How many cards of each column are drawn so far. */
  readonly drawn: number
}

/**
 * The drawer takes room from the board, and a task can be chosen or moved elsewhere: its card stays in sight.
 * Draws nothing, and is a component of its own so that a choice doesn't draw the whole board.
 */
function SelectedInSight({ board, columns, drawn }: SelectedInSightProps) {
  const id = useStore((state) => state.selectedTaskId)
  const column = useStore(({ tasks, selectedTaskId }) => tasks[selectedTaskId ?? '']?.column)
  const isDrawn = id !== null && column !== undefined && columns[column].indexOf(id) < drawn
  useEffect(() => {
    const card = document.getElementById(`task-${id}`)
    const shown = board.current
    if (!card || !shown) return
    const show = (): void => {
      // The column first, which has room around its cards.
      for (const part of [card.closest('section'), card]) part?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    }
    show()
    // Right after the start the drawer comes later than the choice.
    let width = shown.clientWidth
    const resized = new ResizeObserver(() => {
      if (shown.clientWidth < width) show()
      width = shown.clientWidth
    })
    resized.observe(shown)
    return () => resized.disconnect()
  }, [id, column, isDrawn, board])
  return null
}
