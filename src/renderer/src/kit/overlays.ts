import { useLayoutEffect } from 'react'
import { useLatest } from '../lib/useLatest.ts'

interface Overlay {
  readonly escape: () => void
}

/** What lies over the window, the topmost last. */
const overlays: Overlay[] = []

/** Whether a dialog, sheet, menu or anything else that takes the Escape key is open. */
export function hasOpenOverlay(): boolean {
  return overlays.length > 0
}

/**
 * While active, Escape belongs to this overlay and reaches nothing below it. Fields that use the key
 * themselves stop it on its way up. Without `onEscape` the key is only kept from the rest.
 */
export function useOverlay(active: boolean, onEscape?: () => void): void {
  const latest = useLatest(onEscape)
  useLayoutEffect(() => {
    if (!active) return
    const overlay: Overlay = { escape: () => latest.current?.() }
    overlays.push(overlay)
    return () => void overlays.splice(overlays.indexOf(overlay), 1)
  }, [active, latest])
}

// Registered before any other listener of the window, so that none of them sees a key that was used here.
globalThis.addEventListener?.('keydown', (event) => {
  if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
  const top = overlays.at(-1)
  if (!top) return
  event.preventDefault()
  event.stopImmediatePropagation()
  top.escape()
})
