import { vi } from 'vitest'
import { PATIENCE } from './patience.ts'

const HOUR_MS = 3_600_000

/**
 * Runs work of the core with a time limit of an hour, which is up as soon as the work has begun. One short enough to wait
 * for would be up before that on a busy machine.
 */
export async function runPastLimit<Result>(
  hasBegun: () => boolean,
  run: (limitMs: number) => Promise<Result>,
): Promise<Result> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  try {
    const result = run(HOUR_MS)
    await vi.waitUntil(hasBegun, PATIENCE)
    vi.advanceTimersByTime(HOUR_MS)
    return await result
  } finally {
    vi.useRealTimers()
  }
}
