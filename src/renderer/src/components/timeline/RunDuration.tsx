/*
 * Shows the time of a run and draws it anew every second while the run goes on.
 */
import { useEffect, useReducer } from 'react'
import type { Run } from '../../../../shared/types.ts'
import { duration } from '../../lib/format.ts'

/** How long a run took, or has taken so far. */
export function RunDuration({ run: { startedAt, endedAt, status } }: { readonly run: Run }) {
  // The count is never read; raising it just makes the component render again.
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const running = status === 'running' && endedAt === null
  useEffect(() => {
    if (!running) return
    const timer = setInterval(redraw, 1000)
    return () => clearInterval(timer)
  }, [running])
  return <span className="tabular-nums">{duration(startedAt, endedAt ?? undefined)}</span>
}
