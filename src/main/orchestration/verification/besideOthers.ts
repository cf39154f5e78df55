import { setTimeout as delay } from 'node:timers/promises'

// Worktrees keep the files of tasks apart, but not the databases, ports and caches that their tests use, nor the processor. So
// what fails beside other checks may only fail because of them.

const POLL_MS = 100

/** How many checks of a repository run, and how many run alone or wait for that. */
const turns = new Map<string, { running: number; alone: number }>()

/** Runs checks beside others of the repository, or once these have ended and before any new ones. */
export async function besideOthers<T>(
  repo: string,
  isAlone: boolean,
  signal: AbortSignal,
  work: () => Promise<T>,
): Promise<T> {
  const turn = turns.get(repo) ?? { running: 0, alone: 0 }
  turns.set(repo, turn)
  if (isAlone) turn.alone++
  try {
    while (isAlone ? turn.running > 0 : turn.alone > 0) await delay(POLL_MS, undefined, { signal })
    turn.running++
    try {
      return await work()
    } finally {
      turn.running--
    }
  } finally {
    if (isAlone) turn.alone--
  }
}
