import { useEffect, useState } from 'react'

const COMING_MS = 600

/** A question that has just come may lie where something else was about to be pressed. Nobody can have read it yet. */
export function useInPlace(since: number): boolean {
  const [inPlace, setInPlace] = useState(() => Date.now() - since > COMING_MS)
  useEffect(() => {
    if (inPlace) return
    const timer = setTimeout(() => setInPlace(true), COMING_MS)
    return () => clearTimeout(timer)
  }, [inPlace])
  return inPlace
}
