import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { memo, useCallback, useState, type ComponentProps } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { focusDetails } from '../../lib/details.ts'
import { getReviewAction } from '../../components/task/reviewAction.ts'
import { useTaskDiffSummary } from '../../components/task/useTaskDiffSummary.ts'
import { useStore } from '../../store/useStore.ts'
import { TaskCardView, type CardAction } from './TaskCard.tsx'

const ROLE = { role: 'article', roleDescription: 'task' }

/** How far out of sight a card gets ready to be carried. */
const NEAR = '600px 0px'

type Place = 'far' | 'near' | 'focused'

export interface SortableTaskCardProps {
  readonly id: string
  /** Surely in sight, or nearly. */
  readonly inFront: boolean
}

/**
 * A card that can be opened and carried around. Each one that can be carried takes part in every step of every drag, so
 * that a card far out of sight only shows what it is until it comes near.
 */
export const SortableTaskCard = memo(function SortableTaskCard({ id, inFront }: SortableTaskCardProps) {
  const task = useStore(({ tasks }) => tasks[id])
  const [place, setPlace] = useState<Place>(inFront ? 'near' : 'far')
  if (!task) return null
  return place === 'far' ? (
    <FarCard task={task} onNear={setPlace} />
  ) : (
    <Card task={task} focused={place === 'focused'} />
  )
})

function FarCard({ task, onNear }: { readonly task: Task; readonly onNear: (place: Place) => void }) {
  const card = useCard(task)
  const watch = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return
      const watcher = new IntersectionObserver(([entry]) => entry?.isIntersecting && onNear('near'), {
        root: element.closest('[data-cards]'),
        rootMargin: NEAR,
      })
      watcher.observe(element)
      return () => watcher.disconnect()
    },
    [onNear],
  )
  return (
    <TaskCardView
      ref={watch}
      {...card}
      role={ROLE.role}
      aria-roledescription={ROLE.roleDescription}
      tabIndex={0}
      className="[contain-intrinsic-size:auto_90px] [content-visibility:auto]"
      onFocus={() => onNear('focused')}
    />
  )
}

function Card({ task, focused }: { readonly task: Task; readonly focused: boolean }) {
  const { id } = task
  const card = useCard(task)
  const selectTask = useStore((state) => state.selectTask)
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({
    id,
    data: { action: card.action },
    attributes: ROLE,
  })
  const attach = useCallback(
    (element: HTMLElement | null) => {
      setNodeRef(element)
      setActivatorNodeRef(element)
      // It takes the place of the one that had the focus.
      if (focused) element?.focus({ preventScroll: true })
    },
    [setNodeRef, setActivatorNodeRef, focused],
  )
  return (
    <TaskCardView
      ref={attach}
      {...card}
      dragging={isDragging}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      {...attributes}
      {...listeners}
      onClick={() => selectTask(id)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.target !== event.currentTarget || isDragging) {
          listeners?.['onKeyDown']?.(event)
          return
        }
        // The drawer can take the focus while the key is still on its way, and would have a line break typed into it.
        event.preventDefault()
        if (event.repeat) return
        if (card.selected) focusDetails()
        else selectTask(id)
      }}
    />
  )
}

/** What a card shows wherever it is. */
function useCard(task: Task): Pick<ComponentProps<typeof TaskCardView>, 'id' | 'task' | 'aria-label'> & {
  readonly action: CardAction
  readonly selected: boolean
} {
  const { id } = task
  const selected = useStore(({ selectedTaskId }) => selectedTaskId === id)
  return { id: `task-${id}`, task, action: useCardAction(task), selected, 'aria-label': task.title }
}

function useCardAction(task: Task): CardAction {
  const summary = useTaskDiffSummary(task, task.column === 'review' && task.runState !== 'running')
  return summary.status === 'loading' ? 'loading' : getReviewAction(task, summary)
}
