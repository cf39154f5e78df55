import { useLayoutEffect, type RefObject } from 'react'
import { useStore } from '../../store/useStore.ts'

/** By then all cards near the place are drawn. */
const FRAMES = 12

/** Where a column was read last. Cards may have come and gone above since then. */
interface ColumnPlace {
  /** The first card in sight. */
  readonly card: string
  /** How far below the list's upper edge it began. */
  readonly below: number
  /** How many cards showed. */
  readonly shown: number
}

const places = new Map<string, ColumnPlace>()

/** As long as the window lives. The name says which column of which project it is. */
export function columnPlace(name: string): ColumnPlace | undefined {
  return places.get(name)
}

/** Shows a column where it was read last. */
export function useColumnPlace(list: RefObject<HTMLElement | null>, name: string): void {
  useLayoutEffect(() => {
    const element = list.current
    if (!element) return
    const place = places.get(name)
    const selected = document.getElementById(`task-${useStore.getState().selectedTaskId}`)
    let frames = 0
    let frame = 0
    // Cards that come near get their height, and move those below.
    const show = (): void => {
      const card = place && document.getElementById(`task-${place.card}`)
      if (!card || !element.contains(card)) return
      element.scrollBy(0, distance(element, card) - place.below)
      // The selected card is brought into sight after this.
      if (++frames < FRAMES && !element.contains(selected)) frame = requestAnimationFrame(show)
    }
    show()
    return () => {
      cancelAnimationFrame(frame)
      const cards = [...element.querySelectorAll('article')]
      const first = element.scrollTop > 0 && cards.find((card) => distance(element, card) + card.offsetHeight > 0)
      if (!first) places.delete(name)
      else places.set(name, { card: first.id.slice(5), below: distance(element, first), shown: cards.length })
    }
  }, [list, name])
}

function distance(list: Element, card: Element): number {
  return card.getBoundingClientRect().top - list.getBoundingClientRect().top
}
