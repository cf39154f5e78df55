import { useLayoutEffect, type RefObject } from 'react'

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
    const card = place && document.getElementById(`task-${place.card}`)
    if (card && element.contains(card)) element.scrollBy(0, distance(element, card) - place.below)
    return () => {
      const cards = [...element.querySelectorAll('article')]
      const first = element.scrollTop > 0 && cards.find((card) => distance(element, card) + card.offsetHeight > 0)
      if (!first) places.delete(name)
      else places.set(name, { card: first.id.slice(5), below: distance(element, first), shown: cards.length })
    }
  }, [list, name])
}

/** By the layout: a card that has just appeared is still on its way to its place. */
function distance(list: HTMLElement, card: HTMLElement): number {
  return card.offsetTop - list.offsetTop - list.scrollTop
}
