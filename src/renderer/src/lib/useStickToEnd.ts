import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'

const NEAR_PX = 60

/**
 * Keeps a growing list at its end, unless the user has scrolled up to read. `content` changes whenever the list does.
 * Moves this list only: `scrollIntoView` would also move whatever scrolls around it.
 */
export function useStickToEnd(list: RefObject<HTMLElement | null>, content: unknown): void {
  const following = useRef(true)

  useLayoutEffect(() => {
    if (following.current) toEnd(list.current)
  }, [list, content])

  useEffect(() => {
    const element = list.current
    if (!element) return
    const check = (): void => {
      following.current = element.scrollHeight - element.scrollTop - element.clientHeight < NEAR_PX
    }
    // What a press has unfolded is there to be read. It is drawn by the next frame.
    const onClick = (): number => requestAnimationFrame(check)
    element.addEventListener('scroll', check, { passive: true })
    element.addEventListener('click', onClick)
    const resized = new ResizeObserver(() => {
      if (following.current) toEnd(element)
    })
    resized.observe(element)
    return () => {
      element.removeEventListener('scroll', check)
      element.removeEventListener('click', onClick)
      resized.disconnect()
    }
  }, [list])
}

function toEnd(element: HTMLElement | null): void {
  if (element) element.scrollTop = element.scrollHeight
}
