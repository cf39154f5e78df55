import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { listenForStarts, showRunning, takeInstance, type Instance } from '../../platform/shell.ts'
import { privateTempRoot } from '../base/privateTemp.ts'
import { QUIT_LIMIT_MS } from './lifecycle.ts'

/** The application that we follow may need all its time to quit, and then some to end. */
const PATIENCE_MS = QUIT_LIMIT_MS + 5000

/** Whoever waits longer wonders why. */
const TELL_AFTER_MS = 1000

const LOOK_AGAIN_MS = 30_000

/** Where the running application hears of later starts. */
export function instanceSocket(): string {
  return join(privateTempRoot(), 'instance')
}

/**
 * Makes this process the only one that works on the user-data folder.
 * Another application that runs there shows its window instead, and the answer is undefined;
 * one that is quitting is waited for.
 */
export async function becomeInstance(userData: string): Promise<Instance | undefined> {
  const giveUpAt = Date.now() + PATIENCE_MS
  // It may be quitting, be suspended, or belong to another user: no more than this is known.
  const tell = (): void => console.log(`Another kIVO holds ${userData}. Waiting until it answers or ends.`)
  const timer = setTimeout(tell, TELL_AFTER_MS)
  try {
    while (Date.now() < giveUpAt) {
      const instance = takeInstance(userData)
      if (instance) return instance
      if (await showRunning(instanceSocket())) return undefined
      await delay(100)
    }
  } finally {
    clearTimeout(timer)
  }
  throw new Error(
    `Another kIVO works on ${userData} and does not answer. End it, or restart the computer, and try again.`,
  )
}

/** Systems delete from the temporary folder what has lain there for some days, macOS after three. */
export function hearLaterStarts(onShow: () => boolean, lookAgainMs = LOOK_AGAIN_MS): () => void {
  let stop = listenForStarts(instanceSocket(), onShow)
  const timer = setInterval(() => {
    if (existsSync(instanceSocket())) return
    stop()
    stop = listenForStarts(instanceSocket(), onShow)
  }, lookAgainMs).unref()
  return () => {
    clearInterval(timer)
    stop()
  }
}
