import { useRef, useState } from 'react'
import { errorToast } from './toast.tsx'

/** Starts some work unless the last is still under way. If it fails, the user reads the title and the reason. */
export type RunOne = (failure: string, work: () => Promise<unknown>) => void

/** Keeps a second press from doing a thing twice. */
export function useOneAtATime(): readonly [busy: boolean, run: RunOne] {
  const [busy, setBusy] = useState(false)
  // A second press can come before the first has been drawn.
  const running = useRef(false)
  const run: RunOne = (failure, work) => {
    if (running.current) return
    running.current = true
    setBusy(true)
    work()
      .catch(errorToast(failure))
      .finally(() => {
        running.current = false
        setBusy(false)
      })
  }
  return [busy, run]
}
