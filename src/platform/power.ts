import { networkInterfaces, type NetworkInterfaceInfo } from 'node:os'

const BEAT_MS = 5000

type Interfaces = Readonly<Record<string, readonly Pick<NetworkInterfaceInfo, 'address' | 'internal'>[] | undefined>>

/**
 * Whether any network but the computer's own loopback is up. An address that a computer gives itself says nothing: a Mac
 * has some without any network, for its tunnels and for devices nearby.
 */
export function isOnline(interfaces: Interfaces = networkInterfaces()): boolean {
  return Object.values(interfaces).some((addresses) =>
    addresses?.some(({ address, internal }) => !internal && !/^(fe80:|169\.254\.)/i.test(address)),
  )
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
