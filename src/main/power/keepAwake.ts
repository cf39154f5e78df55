import { spawn, type ChildProcess } from 'node:child_process'
import type { KeepAwakeState } from '../../shared/types.ts'
import { emit } from '../events.ts'
import { findProgram } from '../base/findProgram.ts'

const UNSUPPORTED = 'Keeping the computer awake is not supported on this system.'

/** The program that keeps computer and display awake for as long as it runs. It ends with the core. */
interface Waker {
  readonly command: string
  readonly args: readonly string[]
  /** It prints something as soon as the computer stays awake, and ends when it can't do that. */
  readonly tells?: true
}

function systemWaker(): Waker {
  const core = String(process.pid)
  if (process.platform === 'darwin') return { command: 'caffeinate', args: ['-dis', '-w', core] }
  const why = ['--what=idle:sleep', '--who=kIVO', '--why=Agents are working']
  const hold = `echo held; exec tail --pid=${core} -f /dev/null`
  return { command: 'systemd-inhibit', args: [...why, 'sh', '-c', hold], tells: true }
}

let findWaker = systemWaker
let enabled = false
let untilFinished = false
let tasksRunning = false
let held: Hold | undefined

interface Hold {
  readonly process: ChildProcess
  /** False when it has ended before it held anything. */
  readonly works: Promise<boolean>
}

export function getKeepAwake(): KeepAwakeState {
  return { enabled, supported: true, untilFinished }
}

/** The user's switch: keep the computer awake. */
export function setKeepAwake(next: boolean): Promise<KeepAwakeState> {
  return flip(next, enabled, (value) => (enabled = value))
}

/** The user's other switch: keep it awake until the running agents have finished. */
export function setKeepAwakeUntilFinished(next: boolean): Promise<KeepAwakeState> {
  return flip(next, untilFinished, (value) => (untilFinished = value))
}

/** Told by the task pipelines whenever the first one starts or the last one ends. Never fails: they must go on. */
export function setTasksRunning(running: boolean): void {
  if (running === tasksRunning) return
  tasksRunning = running
  try {
    if (!sync()) console.warn('Failed to keep the computer awake while tasks are running.')
  } catch (error) {
    console.warn('Failed to sync keep-awake:', error)
  }
}

/** For quit: releases everything without a word. */
export function stopKeepAwake(): void {
  enabled = untilFinished = tasksRunning = false
  release()
}

/** Lets a test put a program of its own in the system's place. */
export function useWaker(find: () => Waker): void {
  findWaker = find
}

async function flip(next: boolean, current: boolean, write: (value: boolean) => void): Promise<KeepAwakeState> {
  if (next === current) return getKeepAwake()
  write(next)
  // Tried also when nothing runs yet: a refusal later on would reach nobody.
  if (!(next ? hold() : sync())) {
    write(current)
    throw new Error(UNSUPPORTED)
  }
  if (held && !(await held.works)) {
    if (next) write(false)
    throw new Error(UNSUPPORTED)
  }
  sync()
  emit.keepAwakeChanged(getKeepAwake())
  return getKeepAwake()
}

function wanted(): boolean {
  return enabled || (untilFinished && tasksRunning)
}

function sync(): boolean {
  if (!wanted()) {
    release()
    return true
  }
  return hold()
}

function hold(): boolean {
  return held !== undefined || acquire()
}

function acquire(): boolean {
  const { command, args, tells } = findWaker()
  if (findProgram(command) === null) return false
  const child = spawn(command, args, { stdio: ['ignore', tells ? 'pipe' : 'ignore', 'ignore'] })
  const works = new Promise<boolean>((resolve) => {
    if (!tells) resolve(true)
    child.stdout?.once('data', () => resolve(true))
    // One that was released has not failed.
    child.once('exit', () => resolve(held?.process !== child))
    child.once('error', () => resolve(held?.process !== child))
  })
  held = { process: child, works }
  const lost = (error?: Error): void => {
    if (error) console.warn('Failed to keep the computer awake:', error)
    if (held?.process !== child) return
    held = undefined
    if (!wanted()) return
    enabled = untilFinished = false
    emit.keepAwakeChanged(getKeepAwake())
  }
  child.once('error', lost)
  child.once('exit', () => lost())
  return true
}

function release(): void {
  const hold = held
  held = undefined
  hold?.process.kill()
}
