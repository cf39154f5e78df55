import { networkInterfaces } from 'node:os'

const BEAT_MS = 5000

/** Whether any network but the computer's own loopback is up. */
export function isOnline(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some((address) => !address.internal))
}

/** Tells when the computer has slept: a beat then comes much too late. Gives back the function that ends it. */
export function onWake(listener: () => void): () => void {
  let last = Date.now()
  const timer = setInterval(() => {
    const slept = Date.now() - last > 3 * BEAT_MS
    last = Date.now()
    if (slept) listener()
  }, BEAT_MS)
  timer.unref()
  return () => clearInterval(timer)
}
