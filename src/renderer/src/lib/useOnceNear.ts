import { useEffect, useState, type RefObject } from 'react'

/** How far from sight, so that a quick scroll finds there what is drawn then. */
const AHEAD = '1000px'

/** Becomes true when the element comes near what can be seen, and stays so. */
export function useOnceNear(element: RefObject<HTMLElement | null>, fromStart: boolean): boolean {
  const [near, setNear] = useState(fromStart)
  useEffect(() => {
    if (near || !element.current) return
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && setNear(true), {
      scrollMargin: AHEAD,
    })
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [element, near])
  return near
}
