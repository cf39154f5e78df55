import { useCallback, useEffect, useRef } from 'react'

/** Tells a late answer whether the place that asked for it is still there. */
export function useIsShown(): () => boolean {
  const shown = useRef(false)
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])
  return useCallback(() => shown.current, [])
}
