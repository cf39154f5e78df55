import { useEffect, useRef, type RefObject } from 'react'

/** Scrolls to what has been chosen, which can be done elsewhere, or change the place of everything around it. */
export function useInSight<Shown extends HTMLElement>(chosen: boolean): RefObject<Shown | null> {
  const element = useRef<Shown>(null)
  useEffect(() => {
    if (chosen) element.current?.scrollIntoView({ block: 'nearest' })
  }, [chosen])
  return element
}
