/**
 * Does something that takes a signal and gives up when the time is over, or when the caller's own signal says so.
 * `AbortSignal.any` can't stand here: it lets go of a time limit that nothing else holds, which then never comes.
 */
export async function withTimeLimit<T>(
  limitMs: number,
  signal: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<T>,
  lateMessage = 'The time is over.',
): Promise<T> {
  const abort = new AbortController()
  const follow = (): void => abort.abort(signal?.reason)
  const timer = setTimeout(() => abort.abort(new Error(lateMessage)), limitMs)
  signal?.addEventListener('abort', follow, { once: true })
  if (signal?.aborted) follow()
  try {
    return await work(abort.signal)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', follow)
  }
}
