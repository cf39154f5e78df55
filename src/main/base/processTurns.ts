import { AsyncLocalStorage } from 'node:async_hooks'

const background = new AsyncLocalStorage<true>()
const turns = { requests: [] as (() => void)[], background: [] as (() => void)[] }
let takingTurns = false

/** What one operation starts at once takes no longer than this. */
const STRETCH_MS = 30
/** How long starts have blocked the core since nobody waited. */
let blockedMs = 0

/** Runs work that nobody waits for at the screen: its processes let those of the user's requests go first. */
export function inBackground<T>(fn: () => T): T {
  return background.run(true, fn)
}

/**
 * Resolves when it is the caller's turn to start a process. Each start blocks the core for some milliseconds;
 * when many want to start at once, other work gets done between them.
 */
export function processTurn(): Promise<void> {
  if (!takingTurns) setImmediate(nextTurn)
  takingTurns = true
  return new Promise((resolve) => (background.getStore() ? turns.background : turns.requests).push(resolve))
}

function nextTurn(): void {
  const start = turns.requests.shift() ?? turns.background.shift()
  takingTurns = start !== undefined
  if (!start) {
    blockedMs = 0
    return
  }
  const startedAt = performance.now()
  start()
  // By then the process has been started.
  setImmediate(() => {
    const took = performance.now() - startedAt
    blockedMs += took
    // Where many wait, they leave as much time again to whatever is not a process.
    if (blockedMs < STRETCH_MS || turns.requests.length + turns.background.length === 0) nextTurn()
    else setTimeout(nextTurn, took)
  })
}
