import { useEffect, useState } from 'react'
import { DETAILS_ID } from '../../lib/details.ts'

/**
 * Counts how often the user comes back from where they may have edited, merged or committed: to the window from another
 * program, or to the drawer after something was typed in a terminal.
 */
export function useReturns(): number {
  const [count, setCount] = useState(0)
  useEffect(() => {
    const drawer = document.getElementById(DETAILS_ID)
    const end = new AbortController()
    const { signal } = end
    const raise = (): void => setCount((before) => before + 1)
    let typed = false
    const onKey = ({ target }: KeyboardEvent): void => {
      typed ||= target instanceof Element && target.closest('.xterm') !== null
    }
    const onReturn = ({ relatedTarget: from }: MouseEvent | FocusEvent): void => {
      if (typed && !(from instanceof Node && drawer?.contains(from))) raise()
    }
    addEventListener('focus', raise, { signal })
    addEventListener('keydown', onKey, { capture: true, signal })
    drawer?.addEventListener('pointerenter', onReturn, { signal })
    drawer?.addEventListener('focusin', onReturn, { signal })
    return () => end.abort()
  }, [])
  return count
}
