import { DETAILS_ID, focusDetails } from './details.ts'
import { FOCUSABLE } from './focusable.ts'

/** Gives what hands the focus back to whoever has it now, unless the user has put it outside of what goes away. */
export function rememberFocus(): (leaving?: Element) => void {
  const before = document.activeElement
  // A card that moves to another column is drawn anew there, under the same id.
  const owner = before?.closest('[id]')?.id ?? ''
  const around = neighbours(before)
  return (leaving) => {
    const now = document.activeElement
    if (now !== document.body && !now?.matches(':disabled') && !leaving?.contains(now)) return
    const heir = before?.isConnected ? before : document.getElementById(owner)
    // A button of the drawer can be gone with its task's state: then the tab that shows what came of it goes on.
    if (heir?.id === DETAILS_ID) focusDetails()
    else if (heir instanceof HTMLElement) heir.focus({ preventScroll: true })
    if (document.activeElement === now) nearest(around)?.focus({ preventScroll: true })
  }
}

/** What stands after and before an element, then after and before what it stands in, and so on. */
function neighbours(element: Element | null): readonly Element[] {
  const found: Element[] = []
  for (let at = element; at && at !== document.body; at = at.parentElement) {
    for (const next of [at.nextElementSibling, at.previousElementSibling]) if (next) found.push(next)
  }
  return found
}

/** Whoever deletes one thing of a list goes on with the next. */
function nearest(around: readonly Element[]): HTMLElement | undefined {
  const stop = around
    .map((place) => (place.isConnected ? place : document.getElementById(place.id)))
    .flatMap((place) => (place ? [place, ...place.querySelectorAll('*')] : []))
    .find((stop): stop is HTMLElement => stop.matches(FOCUSABLE) && stop.checkVisibility({ visibilityProperty: true }))
  // Of a row of tabs the one that shows, whichever comes first.
  return stop?.closest('[role=tablist]')?.querySelector<HTMLElement>('[aria-selected=true]') ?? stop
}
