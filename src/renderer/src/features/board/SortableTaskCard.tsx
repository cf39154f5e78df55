import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { memo, startTransition, useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { focusDetails } from '../../lib/details.ts'
import { getReviewAction } from '../../components/task/reviewAction.ts'
import { useTaskDiffSummary } from '../../components/task/useTaskDiffSummary.ts'
import { useStore } from '../../store/useStore.ts'
import { TaskCardView, type CardAction } from './TaskCard.tsx'

/** How far out of sight a card gets ready to be carried. */
const NEAR = '600px 0px'
/** How far it can go until it is put aside again. */
const FAR = '1500px 0px'

interface SortableTaskCardProps {
  readonly id: string
  /** Surely in sight, or nearly. */
  readonly inFront: boolean
  /** It is being dragged. */
  readonly carried: boolean
}

/** A card that can be opened and carried around. */
export const SortableTaskCard = memo(function SortableTaskCard({ id, ...place }: SortableTaskCardProps) {
  const task = useStore(({ tasks }) => tasks[id])
  return task && <Card task={task} {...place} />
})

interface CardProps extends Omit<SortableTaskCardProps, 'id'> {
  readonly task: Task
}

function Card({ task, inFront, carried }: CardProps) {
  const { id } = task
  const element = useRef<HTMLElement>(null)
  const [near, setNear] = useState(inFront)
  const [grip, setGrip] = useState<Grip>()
  const action = useCardAction(task)
  const selected = useStore(({ selectedTaskId }) => selectedTaskId === id)
  const selectTask = useStore((state) => state.selectTask)
  useEffect(() => {
    if (carried || !element.current) return
    const watcher = new IntersectionObserver(
      (entries) => {
        const entry = entries.at(-1)
        if (entry?.isIntersecting) setNear(true)
        else if (!entry?.target.contains(document.activeElement)) startTransition(() => setNear(false))
      },
      { root: element.current.closest('[data-cards]'), rootMargin: near ? FAR : NEAR },
    )
    watcher.observe(element.current)
    return () => watcher.disconnect()
  }, [near, carried])
  return (
    <>
      <TaskCardView
        ref={element}
        id={`task-${id}`}
        task={task}
        action={action}
        selected={selected}
        dragging={carried}
        aria-roledescription="task"
        aria-label={task.title}
        aria-describedby={grip?.attributes['aria-describedby']}
        tabIndex={0}
        onFocus={() => setNear(true)}
        onPointerDown={(event) => {
          // The press stays with this card, also where the column moves under it.
          if (event.button === 0) event.currentTarget.setPointerCapture(event.pointerId)
          grip?.listeners?.['onPointerDown']?.(event)
        }}
        onClick={() => selectTask(id)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.target !== event.currentTarget || carried) {
            grip?.listeners?.['onKeyDown']?.(event)
            return
          }
          // The drawer can take the focus while the key is still on its way, and would have a line break typed into it.
          event.preventDefault()
          if (event.repeat) return
          if (selected) focusDetails()
          else selectTask(id)
        }}
      />
      {near && <InDrags id={id} action={action} element={element} onGrip={setGrip} />}
    </>
  )
}

/** What a card needs to be picked up. */
type Grip = Pick<ReturnType<typeof useSortable>, 'attributes' | 'listeners'>

interface InDragsProps {
  readonly id: string
  readonly action: CardAction
  readonly element: RefObject<HTMLElement | null>
  readonly onGrip: (grip: Grip | undefined) => void
}

/**
 * Lets a card take part in every step of every drag, which is too much for hundreds of them: those far out of sight do
 * without. It draws nothing, so that the card stays the same element, whatever is pressed or read meanwhile.
 */
function InDrags({ id, action, element, onGrip }: InDragsProps) {
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition } = useSortable({
    id,
    data: { action },
  })
  const moved = CSS.Translate.toString(transform)
  useLayoutEffect(() => {
    const card = element.current
    setNodeRef(card)
    setActivatorNodeRef(card)
    return () => card?.removeAttribute('style')
  }, [element, setNodeRef, setActivatorNodeRef])
  useLayoutEffect(() => {
    onGrip({ attributes, listeners })
    return () => onGrip(undefined)
  }, [attributes, listeners, onGrip])
  useLayoutEffect(() => {
    if (element.current) Object.assign(element.current.style, { transform: moved ?? '', transition: transition ?? '' })
  }, [element, moved, transition])
  return null
}

function useCardAction(task: Task): CardAction {
  const summary = useTaskDiffSummary(task, { enabled: task.column === 'review' && task.runState !== 'running' })
  return summary.status === 'loading' ? 'loading' : getReviewAction(task, summary)
}
