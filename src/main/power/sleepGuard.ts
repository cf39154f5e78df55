import { spawn, type ChildProcess } from 'node:child_process'

let caffeinate: ChildProcess | undefined

/**
 * While any task runs, a Mac must not fall asleep for lack of input, whatever the user's own switches say (`power/keepAwake`).
 * Elsewhere this does nothing.
 */
export function holdOffSleep(): void {
  if (process.platform !== 'darwin' || caffeinate) return
  const child = spawn('caffeinate', ['-i', '-w', String(process.pid)], { stdio: 'ignore' })
  caffeinate = child
  const forget = (): void => {
    if (caffeinate === child) caffeinate = undefined
  }
  child.once('exit', forget)
  child.once('error', (error) => {
    console.warn('Failed to start caffeinate:', error)
    forget()
  })
}

export function letSleep(): void {
  const child = caffeinate
  caffeinate = undefined
  child?.kill()
}
