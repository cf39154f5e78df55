import { setTimeout as delay } from 'node:timers/promises'
import { isDiskFull } from '../../shared/texts.ts'
import { operationsStopping } from './operationContext.ts'

const AGAIN_MS = 1000

/**
 * For what has happened and must be stored: while the disk is full, `fn` is tried again. The first try comes at once.
 * Quit doesn't wait for room. `onFull` is called when the first try has found none.
 */
export async function onceThereIsRoom<T>(fn: () => T | Promise<T>, onFull?: () => void): Promise<T> {
  for (let isTold = false; ; isTold = true) {
    try {
      return await fn()
    } catch (error) {
      if (!isDiskFull(error) || operationsStopping()) throw error
      if (!isTold) {
        console.warn('The disk is full; what has ended is stored once there is room', error)
        onFull?.()
      }
    }
    await delay(AGAIN_MS, undefined, { ref: false })
  }
}
