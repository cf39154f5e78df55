import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'

interface StickOptions {
  /** How far from its end the list still follows. */
  readonly nearPx?: number
  /** For whoever moves the list elsewhere, and would be pulled back by what comes. */
  readonly following?: RefObject<boolean>
}

/**
 * Keeps a growing list at its end, unless the user has scrolled up to read. `content` changes whenever the list does.
 * Moves this list only: `scrollIntoView` would also move whatever scrolls around it.
 */
export function useStickToEnd(
  list: RefObject<HTMLElement | null>,
  content: unknown,
  { nearPx = 60, following: given }: StickOptions = {},
): void {
  const own = useRef(true)
  const following = given ?? own

  useLayoutEffect(() => {
    if (following.current) toEnd(list.current)
  }, [list, content, following])

  useEffect(() => {
    const element = list.current
    if (!element) return
    const isNear = (): boolean => element.scrollHeight - element.scrollTop - element.clientHeight < nearPx
    let top = element.scrollTop
    // The list may have grown since it was moved to its end: only a move upwards is the user's.
    const onScroll = (): void => {
      if (isNear()) following.current = true
      else if (element.scrollTop < top) following.current = false
      top = element.scrollTop
    }
    // What a press has unfolded is there to be read. It is drawn by the next frame.
    const onClick = (): void => {
      requestAnimationFrame(() => {
        following.current = isNear()
      })
    }
    element.addEventListener('scroll', onScroll, { passive: true })
    element.addEventListener('click', onClick)
    const resized = new ResizeObserver(() => {
      if (following.current) toEnd(element)
    })
    resized.observe(element)
    // Its content can also grow by itself.
    if (element.firstElementChild) resized.observe(element.firstElementChild)
    return () => {
      element.removeEventListener('scroll', onScroll)
      element.removeEventListener('click', onClick)
      resized.disconnect()
    }
  }, [list, nearPx, following])
}

function toEnd(element: HTMLElement | null): void {
  if (element) element.scrollTop = element.scrollHeight
}
