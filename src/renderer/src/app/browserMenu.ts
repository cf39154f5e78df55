import { useEffect } from 'react'

/**
 * The menu of the browser that draws the window can reload it, and what was typed is gone. It stays away where it has
 * nothing to copy or paste.
 */
export function useBrowserMenu(): void {
  useEffect(() => {
    const onMenu = (event: MouseEvent): void => {
      if (!takesPaste(event.target) && !isOverSelection(event)) event.preventDefault()
    }
    addEventListener('contextmenu', onMenu)
    return () => removeEventListener('contextmenu', onMenu)
  }, [])
}

function takesPaste(place: EventTarget | null): boolean {
  return place instanceof Element && place.closest(':read-write, .xterm') !== null
}

function isOverSelection({ clientX: x, clientY: y }: MouseEvent): boolean {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return false
  return [...selection.getRangeAt(0).getClientRects()].some(
    ({ left, right, top, bottom }) => left <= x && x <= right && top <= y && y <= bottom,
  )
}
