import { DndContext, DragOverlay, type DropAnimation } from '@dnd-kit/core'
import { useDeferredValue, useEffect, useMemo, useRef } from 'react'
import { createPortal } from 'react-dom'
import { COLUMNS } from '../../../../shared/settings.ts'
import { useLostFocus } from '../../lib/useLostFocus.ts'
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
  useLostFocus(board, (_, giveBack) => giveBack())
  // The first picture shows the cards in front. Hundreds of others follow at once, and a press gets in between.
  const whole = useDeferredValue(true, false)
  return (
    <DndContext {...context}>
      <div ref={board} className="flex h-full overflow-x-auto">
        {COLUMNS.map(({ id }) => (
          <BoardColumn key={id} id={id} ids={shown[id]} whole={whole} target={target === id} carried={held?.card} />
        ))}
      </div>
      <SelectedInSight whole={whole} />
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

/**
 * The drawer takes room from the board, and a task can be chosen or moved elsewhere: its card stays in sight.
 * Draws nothing, and is a component of its own so that a choice doesn't draw the whole board.
 */
function SelectedInSight({ whole }: { readonly whole: boolean }) {
  const id = useStore((state) => state.selectedTaskId)
  const column = useStore(({ tasks, selectedTaskId }) => tasks[selectedTaskId ?? '']?.column)
  useEffect(() => {
    const card = document.getElementById(`task-${id}`)
    // The column first, which has room around its cards.
    for (const part of [card?.closest('section'), card]) part?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [id, column, whole])
  return null
}
