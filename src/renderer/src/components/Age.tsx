import { useSyncExternalStore } from 'react'
import { timeAgo } from '../lib/format.ts'

export interface AgeProps {
  readonly since: number
  readonly className?: string
}

/** Tells how long ago something was, and keeps to the truth without anything around it being drawn again. */
export function Age({ since, className }: AgeProps) {
  const text = useSyncExternalStore(everyMinute, () => timeAgo(since))
  return <time className={className}>{text}</time>
}

function everyMinute(look: () => void): () => void {
  const timer = setInterval(look, 60_000)
  return () => clearInterval(timer)
}
