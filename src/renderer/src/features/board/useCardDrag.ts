import {
  closestCorners,
  KeyboardSensor,
  PointerSensor,
  useSensor,
  useSensors,
  type Announcements,
  type CollisionDetection,
  type DndContextProps,
  type UniqueIdentifier,
} from '@dnd-kit/core'
import { sortableKeyboardCoordinates } from '@dnd-kit/sortable'
import { useEffect, useRef, useState, type RefObject } from 'react'
import { COLUMNS } from '../../../../shared/settings.ts'
import type { TaskColumn } from '../../../../shared/types.ts'
import { useStore } from '../../store/useStore.ts'
import { catchUp, columnOf, drop, hold, type Columns } from './columns.ts'
import { moveCard } from '../../components/task/moveCard.ts'
import type { CardAction } from './TaskCard.tsx'

interface Held {
  readonly card: string
  readonly origin: TaskColumn
  /** As the board shows them during the drag. */
  readonly columns: Columns
  readonly action: CardAction
}

interface CardDrag {
  readonly held: Held | null
  readonly context: DndContextProps
}

// The same objects every time, or each drawing of the board would give every card new listeners.
/** A press that wobbles still opens the card. */
const MOUSE = { activationConstraint: { distance: 6 } }
const KEYS = {
  coordinateGetter: sortableKeyboardCoordinates,
  keyboardCodes: { start: ['Space'], cancel: ['Escape'], end: ['Space', 'Enter'] },
}

/** Picking up a card, carrying it over the board and putting it down. */
export function useCardDrag(columns: Columns, board: RefObject<HTMLElement | null>): CardDrag {
  const [held, setHeld] = useState<Held | null>(null)
  const sensors = useSensors(useSensor(PointerSensor, MOUSE), useSensor(KeyboardSensor, KEYS))
  useOwnEscape(held !== null)
  const announcements = useAnnouncements(columns, held)

  return {
    held,
    context: {
      sensors,
      collisionDetection: held ? targetIn(held) : closestCorners,
      // The board hands the focus on itself, and not out of a question that the drop has raised.
      accessibility: { announcements, restoreFocus: false },
      onDragStart: ({ active, activatorEvent }) => {
        // From here on the press is none of the card's, which would open when it ends after Escape.
        if (activatorEvent instanceof PointerEvent) board.current?.setPointerCapture(activatorEvent.pointerId)
        const card = String(active.id)
        const origin = columnOf(columns, card)
        const action = (active.data.current?.['action'] ?? null) as CardAction
        if (origin) setHeld({ card, origin, columns, action })
      },
      onDragOver: ({ over }) => {
        if (over) setHeld((now) => now && { ...now, columns: hold(now.columns, now.card, String(over.id)) })
      },
      onDragCancel: () => setHeld(null),
      onDragEnd: ({ over }) => {
        setHeld(null)
        const column = held && columnOf(held.columns, held.card)
        if (!column || !over) return
        const order = drop(held.columns, held.card, String(over.id), held.origin)
        if (column === held.origin) {
          // Its agents may have finished meanwhile. Who only sorts a column does not start them again.
          const left = !columns[column].includes(held.card)
          if (left || order.every((id, index) => id === held.columns[column][index])) return
        }
        moveCard(held.card, column, catchUp(order, columns[column], held.card)).catch(console.error)
      },
    },
  }
}

/** Escape puts a card back and does nothing else. By the time the window hears the key, the drag is over. */
function useOwnEscape(dragging: boolean): void {
  useEffect(() => {
    if (!dragging) return
    const claim = (event: KeyboardEvent): void => {
      if (event.key === 'Escape') event.preventDefault()
    }
    addEventListener('keydown', claim, true)
    return () => removeEventListener('keydown', claim, true)
  }, [dragging])
}

/**
 * First the column is found, then the card in it. The cards make room for the held one, so that by distance
 * alone a card between two columns would jump back and forth, and one over an empty column land beside it.
 */
function targetIn({ card, origin, columns }: Held): CollisionDetection {
  return (args) => {
    const { collisionRect, droppableRects, droppableContainers, pointerCoordinates } = args
    const x = pointerCoordinates?.x ?? collisionRect.left + collisionRect.width / 2
    const distance = (id: UniqueIdentifier): number => {
      const rect = droppableRects.get(id)
      return rect ? Math.max(rect.left - x, x - rect.right, 0) : Infinity
    }
    const [column] = COLUMNS.map(({ id }) => id).toSorted((a, b) => distance(a) - distance(b))
    if (!column) return []
    const ids = columns[column]
    const top = column === 'done' && origin !== 'done' && ids.includes(card)
    const targets = top ? [card] : ids.length > 0 ? ids : [column]
    return closestCorners({
      ...args,
      droppableContainers: droppableContainers.filter(({ id }) => targets.includes(String(id))),
    })
  }
}

/** Tells those who can't see the board where the card is: one column further its agents may start. */
function useAnnouncements(columns: Columns, held: Held | null): Announcements {
  const told = useRef('')
  const placeOver = (card: string, over: string): string => {
    const shown = hold(held?.columns ?? columns, card, over)
    const column = COLUMNS.find(({ id }) => shown[id].includes(card))
    if (!column) return ''
    const order = drop(shown, card, over, held?.origin ?? column.id)
    return `${column.title}, ${order.indexOf(card) + 1} of ${order.length}`
  }
  const title = (id: UniqueIdentifier): string => `“${useStore.getState().tasks[id]?.title ?? ''}”`
  return {
    onDragStart: ({ active }) => {
      told.current = placeOver(String(active.id), String(active.id))
      return `Picked up ${title(active.id)}. ${told.current}.`
    },
    onDragOver: ({ active, over }) => {
      const place = over ? placeOver(String(active.id), String(over.id)) : told.current
      if (place === told.current) return undefined
      told.current = place
      return `${place}.`
    },
    onDragEnd: ({ active }) => `Put down ${title(active.id)}. ${told.current}.`,
    onDragCancel: ({ active }) => `${title(active.id)} stays where it was.`,
  }
}
