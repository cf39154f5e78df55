import { canonicalPath } from './paths.ts'

const tails = new Map<string, Promise<unknown>>()

/**
 * Runs `fn` once everything queued earlier under the key has ended, however it ended.
 * Not re-entrant: a holder that asks for its own key again waits for ever.
 */
export async function withLock<T>(key: string, fn: () => T | Promise<T>): Promise<T> {
  const before = tails.get(key) ?? Promise.resolve()
  // An async function of its own, so that `fn` keeps the context of its caller and not of the previous holder.
  const turn = (async () => {
    await before.catch(() => undefined)
    return await fn()
  })()
  tails.set(key, turn)
  try {
    return await turn
  } finally {
    if (tails.get(key) === turn) tails.delete(key)
  }
}

export function withTaskLock<T>(taskId: string, fn: () => T | Promise<T>): Promise<T> {
  return withLock(`task:${taskId}`, fn)
}

/** Every way to name one checkout shares one lock. */
export async function withRepositoryLock<T>(path: string, fn: () => T | Promise<T>): Promise<T> {
  return withLock(`repo:${canonicalPath(path)}`, fn)
}

/** Holds the locks of several checkouts. All who need more than one take them in the same order. */
export function withSortedRepositoryLocks<T>(paths: readonly string[], fn: () => T | Promise<T>): Promise<T> {
  const sorted = [...new Set(paths.map(canonicalPath))].sort()
  const take = async (position: number): Promise<T> => {
    const path = sorted[position]
    return path === undefined ? await fn() : await withRepositoryLock(path, () => take(position + 1))
  }
  return take(0)
}
