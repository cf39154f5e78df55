import { useEffect, type RefObject } from 'react'
import { rememberFocus } from './rememberFocus.ts'
import { useLatest } from './useLatest.ts'

const places = new Set<Element>()

/**
 * A press can take away its own button, as Stop does, and leave the keyboard nowhere. `onLost` learns what had the focus
 * and can hand it back, should the same thing have been drawn anew. Of places within each other the innermost sees to it.
 */
export function useLostFocus(
  place: RefObject<HTMLElement | null>,
  onLost: (holder: Element, giveBack: () => void) => void,
): void {
  const latest = useLatest(onLost)
  useEffect(() => {
    const element = place.current
    if (!element) return
    let held: { readonly holder: Element; readonly giveBack: () => void } | null = null
    const isOurs = (holder: Element): boolean =>
      element.contains(holder) &&
      ![...places].some((other) => other !== element && element.contains(other) && other.contains(holder))
    const onFocus = (): void => {
      const holder = document.activeElement
      held = holder && isOurs(holder) ? { holder, giveBack: rememberFocus() } : null
    }
    places.add(element)
    onFocus()
    // Whoever presses beside everything wants no focus. What has it already gets no other.
    const onPress = ({ target }: PointerEvent): void => {
      if (!(target instanceof Node && held?.holder.contains(target))) held = null
    }
    const changed = new MutationObserver(() => {
      if (!held) return
      const { holder, giveBack } = held
      // The browser takes the focus from a disabled button only when it draws it.
      if (document.activeElement !== document.body && document.activeElement !== holder) return
      if (!holder.isConnected || holder.matches(':disabled')) latest.current(holder, giveBack)
    })
    changed.observe(element, { subtree: true, childList: true, attributeFilter: ['disabled'] })
    document.addEventListener('focusin', onFocus)
    addEventListener('pointerdown', onPress, true)
    return () => {
      places.delete(element)
      changed.disconnect()
      document.removeEventListener('focusin', onFocus)
      removeEventListener('pointerdown', onPress, true)
    }
  }, [place, latest])
}
