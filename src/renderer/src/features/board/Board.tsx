import { DndContext, DragOverlay, type DropAnimation } from '@dnd-kit/core'
import { useDeferredValue, useEffect, useMemo, useRef, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { COLUMNS } from '../../../../shared/settings.ts'
import { useActiveProject, useStore } from '../../store/useStore.ts'
import { BoardColumn } from './BoardColumn.tsx'
import { columnOf, followColumns, type Columns } from './columns.ts'
import { TaskCardView, type CardAction } from './TaskCard.tsx'
import { useCardDrag } from './useCardDrag.ts'

const DROP: Partial<DropAnimation> = { duration: 180, easing: 'cubic-bezier(.2,.8,.2,1)' }

/** The active project's tasks in their four columns. */
export function Board() {
  const project = useActiveProject()
  return project && <ProjectBoard key={project.id} projectId={project.id} />
}

function ProjectBoard({ projectId }: { readonly projectId: string }) {
  const columns = useColumns(projectId)
  const { held, context } = useCardDrag(columns)
  const shown = held?.columns ?? columns
  const target = held && columnOf(held.columns, held.card)
  const board = useRef<HTMLDivElement>(null)
  // The first picture shows the cards in front. Hundreds of others follow at once, and a press gets in between.
  const whole = useDeferredValue(true, false)
  return (
    <DndContext {...context}>
      <div ref={board} className="flex h-full overflow-x-auto">
        {COLUMNS.map(({ id }) => (
          <BoardColumn key={id} id={id} ids={shown[id]} whole={whole} target={target === id} carried={held?.card} />
        ))}
      </div>
      <SelectedInSight board={board} whole={whole} />
      {createPortal(
        <DragOverlay dropAnimation={DROP} style={{ zIndex: 'var(--z-drawer)' }}>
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

/** Agents change their tasks all the time. The lists stay the same until a card changes its place. */
function useColumns(projectId: string): Columns {
  const columns = useMemo(() => followColumns(projectId), [projectId])
  return useStore(({ tasks }) => columns(tasks))
}

interface SelectedInSightProps {
  readonly board: RefObject<HTMLElement | null>
  /** All cards are drawn. */
  readonly whole: boolean
}

/**
 * The drawer takes room from the board, and a task can be chosen or moved elsewhere: its card stays in sight.
 * Draws nothing, and is a component of its own so that a choice doesn't draw the whole board.
 */
function SelectedInSight({ board, whole }: SelectedInSightProps) {
  const id = useStore((state) => state.selectedTaskId)
  const column = useStore(({ tasks, selectedTaskId }) => tasks[selectedTaskId ?? '']?.column)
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
  }, [id, column, whole, board])
  return null
}
