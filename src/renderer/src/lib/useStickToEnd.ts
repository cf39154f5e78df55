import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'
import { useLatest } from './useLatest.ts'

interface StickOptions {
  /** How far from its end the list still follows. */
  readonly nearPx?: number
  /** For whoever moves the list elsewhere, and would be pulled back by what comes. */
  readonly following?: RefObject<boolean>
  /** What has to be read from its beginning: the list stops there, until the user goes on. */
  readonly toRead?: () => readonly (Element | null)[]
}

const NOTHING = (): readonly Element[] => []
/** Between the list's edge and what it has stopped at. */
const STOP_GAP = 8

/**
 * Keeps a growing list at its end, unless the user has scrolled up to read. `content` changes whenever the list does.
 * Moves this list only: `scrollIntoView` would also move whatever scrolls around it.
 */
export function useStickToEnd(
  list: RefObject<HTMLElement | null>,
  content: unknown,
  { nearPx = 60, following: given, toRead = NOTHING }: StickOptions = {},
): void {
  const own = useRef(true)
  const following = given ?? own
  const latestToRead = useLatest(toRead)
  const stop = useRef<Stop>(null)
  const read = useRef(new WeakSet<Element>())

  const toEnd = useLatest((element: HTMLElement): void => {
    element.scrollTop = element.scrollHeight
    const cut = latestToRead.current().find((item) => item && !read.current.has(item) && isCut(item, element))
    if (cut) element.scrollTop -= topOf(element) - topOf(cut) + STOP_GAP
    stop.current = cut ? { at: cut, top: element.scrollTop } : null
  })

  useLayoutEffect(() => {
    if (following.current && list.current) toEnd.current(list.current)
  }, [list, content, following, toEnd])

  useEffect(() => {
    const element = list.current
    if (!element) return
    const isNear = (): boolean => element.scrollHeight - element.scrollTop - element.clientHeight < nearPx
    let top = element.scrollTop
    // The list may have grown since it was moved to its end: only a move upwards is the user's.
    const onScroll = (): void => {
      const hasLeft = stop.current !== null && Math.abs(element.scrollTop - stop.current.top) > 2
      if (hasLeft) {
        read.current.add(stop.current!.at)
        stop.current = null
      }
      if (isNear()) following.current = true
      else if (hasLeft || element.scrollTop < top) following.current = false
      top = element.scrollTop
    }
    // What a press has unfolded is there to be read. It is drawn by the next frame.
    const onClick = (): void => {
      requestAnimationFrame(() => {
        following.current = isNear() || stop.current !== null
      })
    }
    element.addEventListener('scroll', onScroll, { passive: true })
    element.addEventListener('click', onClick)
    const resized = new ResizeObserver(() => {
      if (following.current) toEnd.current(element)
    })
    resized.observe(element)
    // Its content can also grow by itself.
    if (element.firstElementChild) resized.observe(element.firstElementChild)
    return () => {
      element.removeEventListener('scroll', onScroll)
      element.removeEventListener('click', onClick)
      resized.disconnect()
    }
  }, [list, nearPx, following, toEnd])
}

interface Stop {
  readonly at: Element
  /** Where the list stood then. */
  readonly top: number
}

/** Whether the end of an item shows, but not its beginning. */
function isCut(item: Element, list: Element): boolean {
  return topOf(item) < topOf(list) && item.getBoundingClientRect().bottom > topOf(list)
}

function topOf(element: Element): number {
  return element.getBoundingClientRect().top
}
