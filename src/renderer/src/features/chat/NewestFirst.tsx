import { startTransition, useEffect, useState, type ReactNode } from 'react'

const AT_ONCE = 30

/**
 * Draws the end of a long list at once, and what lies above it piece by piece, while the page has time. Another list
 * needs another key.
 */
export function NewestFirst({ children }: { readonly children: readonly ReactNode[] }) {
  const [missing, setMissing] = useState(() => Math.max(0, children.length - AT_ONCE))
  useEffect(() => {
    if (missing === 0) return
    const draw = (): void => startTransition(() => setMissing(Math.max(0, missing - AT_ONCE)))
    const idle = requestIdleCallback(draw, { timeout: 200 })
    return () => cancelIdleCallback(idle)
  }, [missing])
  return children.slice(missing)
}
