import { useEffect, type RefObject } from 'react'
import { FOCUSABLE } from '../lib/focusable.ts'
import { rememberFocus } from '../lib/rememberFocus.ts'

// A loss has no main action of these kinds, so that its way out comes first.
const FIRST = [
  '[data-autofocus]',
  'input:not(:disabled, [type=hidden]), textarea:not(:disabled), select:not(:disabled)',
  '[data-variant=gradient]:not(:disabled), [data-variant=primary]:not(:disabled)',
  '[data-variant=secondary]:not(:disabled)',
  FOCUSABLE,
]

/** A panel over the window takes the focus, keeps it and gives it back. */
export function useModalFocus(panel: RefObject<HTMLElement | null>, active: boolean): void {
  useEffect(() => {
    const element = panel.current
    if (!active || !element) return
    const giveFocusBack = rememberFocus()
    if (!element.contains(document.activeElement)) firstFocus(element).focus({ preventScroll: true })

    // What has the focus can go away, as when the answer to a press takes the place of its button.
    let around: readonly Element[] = []
    const onFocusIn = ({ target }: FocusEvent): void => {
      around = target instanceof Element ? surroundings(target) : []
    }
    const changed = new MutationObserver(() => {
      const now = document.activeElement
      if (now !== document.body && !now?.matches(':disabled')) return
      const heir = nearest(around) ?? firstFocus(element)
      heir.focus({ preventScroll: true })
    })
    changed.observe(element, { subtree: true, childList: true, attributeFilter: ['disabled'] })

    const onKeyDown = (event: KeyboardEvent): void => {
      // A key held down since before the panel opened must not confirm it.
      if (event.repeat && (event.key === 'Enter' || event.key === ' ') && event.target instanceof HTMLButtonElement) {
        event.preventDefault()
      }
      if (event.key === 'Tab') keepInside(element, event)
    }
    element.addEventListener('keydown', onKeyDown)
    element.addEventListener('focusin', onFocusIn)
    return () => {
      changed.disconnect()
      element.removeEventListener('keydown', onKeyDown)
      element.removeEventListener('focusin', onFocusIn)
      giveFocusBack(element)
    }
  }, [panel, active])
}

function firstFocus(panel: HTMLElement): HTMLElement {
  for (const selector of FIRST) {
    const found = panel.querySelector<HTMLElement>(selector)
    if (found) return found
  }
  return panel
}

/** What an element stands in, up to the tab's panel or the foot. In a long sheet the keyboard goes on near the place it was at. */
function surroundings(element: Element): readonly Element[] {
  const panel = element.closest('[role=tabpanel], [data-sheet-foot]')
  const path: Element[] = []
  for (let at = element.parentElement; at && panel?.contains(at); at = at.parentElement) path.push(at)
  return path
}

function nearest(around: readonly Element[]): HTMLElement | undefined {
  return around
    .filter((place) => place.isConnected)
    .flatMap((place) => [...place.querySelectorAll<HTMLElement>(FOCUSABLE)])
    .find((stop) => stop.checkVisibility({ visibilityProperty: true }))
}

function keepInside(panel: HTMLElement, event: KeyboardEvent): void {
  const stops = [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.checkVisibility())
  const edge = event.shiftKey ? stops[0] : stops.at(-1)
  if (event.target !== edge && event.target !== panel) return
  event.preventDefault()
  const next = event.shiftKey ? stops.at(-1) : stops[0]
  next?.focus()
}
