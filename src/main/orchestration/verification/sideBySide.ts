import { withLock } from '../../base/locks.ts'

// Tasks of one repository are checked side by side, though its tests may share a port or a database. Nobody can tell such a failure
// from one of the task's, so what fails beside others runs once more, alone.

interface Run {
  readonly end: Promise<unknown>
  isDisturbed: boolean
}

/** By repository. */
const running = new Map<string, Set<Run>>()

function runsIn(repo: string): Set<Run> {
  const runs = running.get(repo) ?? new Set<Run>()
  running.set(repo, runs)
  return runs
}

/** Runs the work as soon as nobody runs alone. Tells whether others ran meanwhile. */
export async function besideOthers<T>(
  repo: string,
  signal: AbortSignal | undefined,
  work: () => Promise<T>,
): Promise<readonly [result: T, isDisturbed: boolean]> {
  const runs = runsIn(repo)
  const { run, end } = await inTurn(repo, signal, [], () => {
    for (const other of runs) other.isDisturbed = true
    const begun = work()
    const own: Run = { end: begun, isDisturbed: runs.size > 0 }
    runs.add(own)
    return { run: own, end: begun }
  })
  try {
    return [await end, run.isDisturbed]
  } finally {
    runs.delete(run)
  }
}

/** Runs the work while all others of the repository wait. */
export function alone<T>(repo: string, signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
  return inTurn(repo, signal, runsIn(repo), work)
}

/** Whoever is stopped before their turn has nothing to end, and waits no longer. */
async function inTurn<T>(
  repo: string,
  signal: AbortSignal | undefined,
  others: Iterable<Run>,
  work: () => T | Promise<T>,
): Promise<T> {
  signal?.throwIfAborted()
  let hasBegun = false
  const stopped = new Promise<never>((_, reject) => {
    signal?.addEventListener('abort', () => hasBegun || reject(signal.reason as Error), { once: true })
  })
  const turn = withLock(`checks:${repo}`, async () => {
    await Promise.allSettled(Array.from(others, ({ end }) => end))
    signal?.throwIfAborted()
    hasBegun = true
    return work()
  })
  return Promise.race([turn, stopped])
}
