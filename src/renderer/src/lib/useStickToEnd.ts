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
  const read = useRef(new WeakSet<Element>())
  const last = useRef<Place>({ top: 0, range: 0 })

  const toEnd = useLatest((element: HTMLElement): void => {
    element.scrollTop = element.scrollHeight
    const cut = latestToRead.current().find((item) => item && !read.current.has(item) && isCut(item, element))
    if (cut) element.scrollTop -= topOf(element) - topOf(cut) + STOP_GAP
    last.current = { ...placeOf(element), stoppedAt: cut ?? undefined }
  })

  useLayoutEffect(() => {
    if (following.current && list.current) toEnd.current(list.current)
  }, [list, content, following, toEnd])

  useEffect(() => {
    const element = list.current
    if (!element) return
    const isNear = (): boolean => rangeOf(element) - element.scrollTop < nearPx
    const onScroll = (): void => {
      const { top, range, stoppedAt } = last.current
      // What grows or shrinks moves the list as well.
      const isUsers = rangeOf(element) === range
      const moved = element.scrollTop - top
      if (stoppedAt) {
        if (!isUsers || Math.abs(moved) <= 2) return
        read.current.add(stoppedAt)
      }
      if (isNear()) following.current = true
      else if (isUsers && (stoppedAt || moved < 0)) following.current = false
      last.current = placeOf(element)
    }
    // What a press has unfolded is there to be read. It is drawn by the next frame.
    const onClick = (): void => {
      requestAnimationFrame(() => {
        following.current = isNear() || last.current.stoppedAt !== undefined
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

/** Where the list stood, and how far it could be moved then. */
interface Place {
  readonly top: number
  readonly range: number
  /** It has stopped there by itself. */
  readonly stoppedAt?: Element | undefined
}

function placeOf(list: Element): Place {
  return { top: list.scrollTop, range: rangeOf(list) }
}

function rangeOf(list: Element): number {
  return list.scrollHeight - list.clientHeight
}

/** Whether the end of an item shows, but not its beginning. */
function isCut(item: Element, list: Element): boolean {
  return topOf(item) < topOf(list) && item.getBoundingClientRect().bottom > topOf(list)
}

function topOf(element: Element): number {
  return element.getBoundingClientRect().top
}
