import { useSyncExternalStore } from 'react'
import { timeAgo } from '../lib/format.ts'

interface AgeProps {
  readonly since: number
  readonly className?: string
}

/** Tells how long ago something was, and keeps to the truth without anything around it being drawn again. */
export function Age({ since, className }: AgeProps) {
  const text = useSyncExternalStore(everyMinute, () => timeAgo(since))
  return <time className={className}>{text}</time>
}

const looks = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

/** A board shows a thousand ages, and the browser takes its time to start a clock for each. */
function everyMinute(look: () => void): () => void {
  timer ??= setInterval(() => {
    for (const look of looks) look()
  }, 60_000)
  looks.add(look)
  return () => {
    looks.delete(look)
    if (looks.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}
