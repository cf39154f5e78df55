import { readlinkSync } from 'node:fs'

/** Names a process to others, who may look for it long after it has ended. */
export interface ProcessIdentity {
  readonly pid: number
  /** On Linux a sandbox can count its processes by itself: their numbers mean nothing outside of it. */
  readonly space?: string
}

export function thisProcess(): ProcessIdentity {
  const { pid } = process
  try {
    return { pid, space: readlinkSync('/proc/self/ns/pid') }
  } catch {
    return { pid }
  }
}

/** False also for a process that can't be seen from here. */
export function hasEnded({ pid, space }: ProcessIdentity): boolean {
  if (space !== undefined && space !== thisProcess().space) return false
  try {
    return !(pid > 0 && process.kill(pid, 0))
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'EPERM'
  }
}
