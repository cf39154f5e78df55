import { type ChildProcess, spawn } from 'node:child_process'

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

export const isQuitting = (): boolean => quitting

/** Makes the next quit start the application anew. */
export function relaunch(): void {
  restarting = true
}

/** Set for a process whose starter waits to start the next one. */
const AWAITED = 'KIVO_RT_AWAITED'
const isAwaited = process.env[AWAITED] !== undefined
// It is not meant for what this process starts.
delete process.env[AWAITED]
/** With this exit code such a process asks for it. No other end of Node has it. */
const START_NEXT = 120

/**
 * Successors run below the first process, which by then only waits: whoever started the application, such as a terminal,
 * goes on to see and stop it.
 */
function startSuccessor(): void {
  if (isAwaited) process.exit(START_NEXT)
  const [, ...command] = process.argv
  const env = { ...process.env, [AWAITED]: '1' }
  const start = (): ChildProcess => {
    const child = spawn(process.execPath, [...process.execArgv, ...command], { stdio: 'inherit', env })
    child.once('error', (error) => {
      console.error('The application could not be started again', error)
      process.exit(1)
    })
    child.once('exit', (code) => {
      if (code === START_NEXT) successor = start()
      else process.exit(code ?? 1)
    })
    return child
  }
  let successor = start()
  for (const signal of END_SIGNALS) {
    process.removeAllListeners(signal)
    process.on(signal, () => successor.kill(signal))
  }
}
