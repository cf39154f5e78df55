import { memo, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'

/** What closes stays until the transition of its element has ended. Tells whether there is anything to draw. */
export function useWayOut<T extends HTMLElement>(
  open: boolean,
): readonly [drawn: boolean, element: RefObject<T | null>] {
  const element = useRef<T>(null)
  const [drawn, setDrawn] = useState(open)
  if (open && !drawn) setDrawn(true)
  useLayoutEffect(() => {
    if (open || !element.current) return
    let closing = true
    const transitions = element.current.getAnimations().map(({ finished }) => finished)
    Promise.allSettled(transitions).then(() => closing && setDrawn(false), console.error)
    return () => {
      closing = false
    }
  }, [open])
  return [open || drawn, element]
}

/** Keeps its content as it was drawn last, when what that told of has gone already. */
export const Unchanged = memo(
  ({ children }: { readonly when: boolean; readonly children: ReactNode }) => children,
  (_, { when }) => when,
)
