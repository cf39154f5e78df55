import { AsyncLocalStorage } from 'node:async_hooks'
import { withLock } from '../../base/locks.ts'
import { canonicalPath } from '../../base/paths.ts'
import { resolveGitDir } from '../run.ts'

interface Hold {
  readonly key: string
  readonly outer: Hold | undefined
  /** Work that was started and never awaited outlives its hold. */
  released: boolean
}

const holds = new AsyncLocalStorage<Hold>()

/** Runs `fn` alone in the worktree. Whoever holds the lock may take it again; no agent runs inside it. */
export async function withWorktreeLock<T>(worktree: string, fn: () => T | Promise<T>): Promise<T> {
  const key = lockKey(worktree)
  if (holdsLock(key)) return fn()
  return withLock(`worktree:${key}`, async () => {
    const hold: Hold = { key, outer: holds.getStore(), released: false }
    try {
      return await holds.run(hold, async () => fn())
    } finally {
      hold.released = true
    }
  })
}

export function holdsWorktreeLock(worktree: string): boolean {
  return holdsLock(lockKey(worktree))
}

function holdsLock(key: string): boolean {
  for (let hold = holds.getStore(); hold; hold = hold.outer) if (hold.key === key && !hold.released) return true
  return false
}

function lockKey(worktree: string): string {
  try {
    return resolveGitDir(worktree)
  } catch {
    return canonicalPath(worktree)
  }
}
