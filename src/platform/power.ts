import { spawn } from 'node:child_process'
import { networkInterfaces, type NetworkInterfaceInfo } from 'node:os'
import { createInterface } from 'node:readline'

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

/** The computer goes to sleep, it has slept, or the user has unlocked the screen. */
type PowerEvent = 'sleep' | 'wake' | 'unlock'

/**
 * Every system lets us notice that it has slept: a beat then comes much too late. Of the rest only Linux tells programs
 * like ours. Gives back the function that ends it.
 */
export function onPower(listener: (event: PowerEvent) => void): () => void {
  let last = Date.now()
  let asleep = false
  const hear = (event: PowerEvent): void => {
    if (event !== 'unlock') {
      if (asleep === (event === 'sleep')) return
      asleep = !asleep
      // The beat needs not tell of it again.
      last = Date.now()
    }
    listener(event)
  }
  const timer = setInterval(() => {
    const slept = Date.now() - last > 3 * BEAT_MS
    last = Date.now()
    if (slept && !asleep) listener('wake')
  }, BEAT_MS)
  timer.unref()
  const stopHearing = process.platform === 'linux' ? followSessionManager(hear) : undefined
  return () => {
    clearInterval(timer)
    stopHearing?.()
  }
}

const SIGNALS: readonly (readonly [RegExp, PowerEvent])[] = [
  [/\.PrepareForSleep \(true,\)/, 'sleep'],
  [/\.PrepareForSleep \(false,\)/, 'wake'],
  [/'LockedHint': <false>/, 'unlock'],
]

function followSessionManager(hear: (event: PowerEvent) => void): () => void {
  // Ends with us, however we end.
  const command = ['--pdeathsig', 'TERM', 'gdbus', 'monitor', '--system', '--dest', 'org.freedesktop.login1']
  const monitor = spawn('setpriv', command, { stdio: ['ignore', 'pipe', 'ignore'] })
  monitor.unref()
  createInterface(monitor.stdout).on('line', (line) => {
    const event = SIGNALS.find(([signal]) => signal.test(line))?.[1]
    if (event) hear(event)
  })
  // Not every system has such a manager. One that has gone would not tell of the end of a sleep.
  monitor.on('error', () => undefined)
  monitor.on('close', () => hear('wake'))
  return () => {
    monitor.removeAllListeners('close')
    monitor.kill()
  }
}
