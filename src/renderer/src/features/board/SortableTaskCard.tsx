import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { memo, startTransition, useCallback, useEffect, useRef, useState, type ComponentProps } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { focusDetails } from '../../lib/details.ts'
import { getReviewAction } from '../../components/task/reviewAction.ts'
import { useTaskDiffSummary } from '../../components/task/useTaskDiffSummary.ts'
import { useStore } from '../../store/useStore.ts'
import { TaskCardView, type CardAction } from './TaskCard.tsx'

const ROLE = { role: 'article', roleDescription: 'task' }

/** How far out of sight a card gets ready to be carried. */
const NEAR = '600px 0px'
/** How far it can go until it is put aside again. */
const FAR = '1500px 0px'
/** Of what stands in a card, and of the padding around it. */
const USUAL_HEIGHT = 70
const PADDING = 20

type Place = 'far' | 'near' | 'focused'

interface SortableTaskCardProps {
  readonly id: string
  /** Surely in sight, or nearly. */
  readonly inFront: boolean
}

/**
 * A card that can be opened and carried around. Each one that can be carried takes part in every step of every drag, so
 * that a card far out of sight only shows what it is: until it comes near, and again when it has been scrolled away.
 */
export const SortableTaskCard = memo(function SortableTaskCard({ id, inFront }: SortableTaskCardProps) {
  const task = useStore(({ tasks }) => tasks[id])
  return task && <PlacedCard task={task} inFront={inFront} />
})

function PlacedCard({ task, inFront }: { readonly task: Task; readonly inFront: boolean }) {
  // Asked for here, so that a card knows its changes when it comes back into sight.
  const card = useCard(task)
  const [place, setPlace] = useState<Place>(inFront ? 'near' : 'far')
  const [height, setHeight] = useState(USUAL_HEIGHT)
  const putAside = useCallback((shown: number) => {
    startTransition(() => {
      setHeight(shown)
      setPlace('far')
    })
  }, [])
  return place === 'far' ? (
    <FarCard card={card} height={height} onNear={setPlace} />
  ) : (
    <Card card={card} focused={place === 'focused'} onFar={putAside} />
  )
}

interface FarCardProps {
  readonly card: ShownCard
  /** Of its content, while it is not drawn. */
  readonly height: number
  readonly onNear: (place: Place) => void
}

function FarCard({ card, height, onNear }: FarCardProps) {
  const selectTask = useStore((state) => state.selectTask)
  const openPressed = ({ button, target }: PointerEvent): void => {
    const pressed = button === 0 && target instanceof Element && target.closest('article, button')
    if (pressed && pressed.id === card.id) selectTask(card.task.id)
  }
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
      style={{ contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}px` }}
      onFocus={() => onNear('focused')}
      // By the end of a press another element has taken this one's place, and the browser tells of no click.
      onPointerDown={() => addEventListener('pointerup', openPressed, { once: true })}
    />
  )
}

interface CardProps {
  readonly card: ShownCard
  readonly focused: boolean
  readonly onFar: (height: number) => void
}

function Card({ card, focused, onFar }: CardProps) {
  const { id } = card.task
  const shown = useRef<HTMLElement>(null)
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
      shown.current = element
      // It takes the place of the one that had the focus.
      if (focused) element?.focus({ preventScroll: true })
    },
    [setNodeRef, setActivatorNodeRef, focused],
  )
  useEffect(() => {
    if (isDragging || !shown.current) return
    const watcher = new IntersectionObserver(
      ([entry]) => {
        if (!entry || entry.isIntersecting || entry.target.contains(document.activeElement)) return
        onFar(entry.boundingClientRect.height - PADDING)
      },
      { root: shown.current.closest('[data-cards]'), rootMargin: FAR },
    )
    watcher.observe(shown.current)
    return () => watcher.disconnect()
  }, [isDragging, onFar])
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
interface ShownCard extends Pick<ComponentProps<typeof TaskCardView>, 'id' | 'task' | 'aria-label'> {
  readonly action: CardAction
  readonly selected: boolean
}

function useCard(task: Task): ShownCard {
  const { id } = task
  const selected = useStore(({ selectedTaskId }) => selectedTaskId === id)
  return { id: `task-${id}`, task, action: useCardAction(task), selected, 'aria-label': task.title }
}

function useCardAction(task: Task): CardAction {
  const summary = useTaskDiffSummary(task, { enabled: task.column === 'review' && task.runState !== 'running' })
  return summary.status === 'loading' ? 'loading' : getReviewAction(task, summary)
}
