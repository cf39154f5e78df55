import { spawn } from 'node:child_process'

/** How the system, or a terminal that closes, asks a program to end. */
const END_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

let cleanUp: () => Promise<void> = () => Promise.resolve()
let quitting = false
let restarting = false

/** Names what has to be done before the application may end, and makes the system's requests to end go through it. */
export function onQuit(before: () => Promise<void>): void {
  cleanUp = before
  for (const signal of END_SIGNALS) process.on(signal, quit)
}

/** Ends the application once everything is cleaned up. Further requests are absorbed meanwhile. */
export function quit(): void {
  if (quitting) return
  quitting = true
  cleanUp()
    .catch((error: unknown) => console.error('Quit cleanup failed', error))
    .finally(() => (restarting ? startSuccessor() : process.exit()))
}

/** Makes the next quit start the application anew. */
export function relaunch(): void {
  restarting = true
}

/**
 * The successor runs below this process, which by now only waits: whoever started the application,
 * such as a terminal, goes on to see and stop it.
 */
function startSuccessor(): void {
  const [, ...command] = process.argv
  const successor = spawn(process.execPath, [...process.execArgv, ...command], { stdio: 'inherit' })
  for (const signal of END_SIGNALS) {
    process.removeAllListeners(signal)
    process.on(signal, () => successor.kill(signal))
  }
  successor.once('error', (error) => {
    console.error('The application could not be started again', error)
    process.exit(1)
  })
  successor.once('exit', (code) => process.exit(code ?? 1))
}
