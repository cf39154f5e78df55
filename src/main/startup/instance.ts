import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { listenForStarts, showRunning, takeInstance, type Instance } from '../../platform/shell.ts'
import { privateTempRoot } from '../base/privateTemp.ts'

/** Longer than the application that we follow takes to quit. */
const PATIENCE_MS = 20_000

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
  for (const deadline = Date.now() + PATIENCE_MS; Date.now() < deadline; await delay(100)) {
    const instance = takeInstance(userData)
    if (instance) return instance
    if (await showRunning(instanceSocket())) return undefined
  }
  throw new Error(`Another kIVO works on ${userData} and does not answer.`)
}

export function hearLaterStarts(showWindow: () => void): () => void {
  return listenForStarts(instanceSocket(), showWindow)
}
