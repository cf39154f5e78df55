import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { setImmediate as turn, setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { findOnMac, forgetGroups } from './macProcesses.ts'
import { processTableArgs } from './processTable.ts'

/**
 * Processes inherit this variable from whoever starts them. It finds what a program has left running even where that has
 * a group and a session of its own: agent programs give one to each command.
 */
export const MARK_VARIABLE = 'KIVO_RUN_MARK'

/** What is left for somebody in particular ends by itself when that is gone, such as the tool servers of an agent. */
const PATIENCE_MS = 3000
const LOOK_AGAIN_MS = 50
const KILL_LIMIT_MS = 1000
const READ_AT_ONCE = 50
const MAX_TABLE = 64 * 1024 * 1024

/**
 * Ends everything that carries the mark: SIGTERM, and SIGKILL after the grace period. `onLeft` is told before which commands would
 * have gone on. Never rejects.
 */
export async function endMarkedProcesses(
  mark: string,
  graceMs = 1000,
  onLeft?: (commands: readonly string[]) => void,
): Promise<void> {
  try {
    const left = onLeft && (await leftRunning(mark).catch(() => undefined))
    if (left?.length === 0) return
    if (left) onLeft?.(left)
    await endAll(mark, graceMs)
  } catch (error) {
    console.warn('Could not look for what an agent left running', error)
  } finally {
    forgetGroups(mark)
  }
}

/** The commands with this mark that don't end by themselves, without what these have started. */
export async function leftRunning(mark: string): Promise<readonly string[]> {
  const until = Date.now() + PATIENCE_MS
  let left = await findMarked(mark)
  while (left.length > 0 && Date.now() < until) {
    await wait(LOOK_AGAIN_MS)
    left = await findMarked(mark)
  }
  if (left.length === 0) return []
  const { stdout } = await promisify(execFile)('ps', processTableArgs('pid', 'ppid', 'args'), { maxBuffer: MAX_TABLE })
  return Array.from(stdout.matchAll(/^ *(\d+) +(\d+) (.*)$/gm)).flatMap(([, pid, parent, command = '']) =>
    left.includes(Number(pid)) && !left.includes(Number(parent)) ? [command] : [],
  )
}

async function endAll(mark: string, graceMs: number): Promise<void> {
  const asked = new Set<number>()
  const killFrom = Date.now() + graceMs
  const giveUpAt = killFrom + KILL_LIMIT_MS
  while (Date.now() < giveUpAt) {
    const found = await findMarked(mark)
    if (found.length === 0) return
    const time = Date.now() < killFrom
    for (const pid of found.filter((each) => !time || !asked.has(each))) {
      asked.add(pid)
      signal(pid, time ? 'SIGTERM' : 'SIGKILL')
    }
    await wait(LOOK_AGAIN_MS)
  }
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name)
  } catch {
    // It has ended meanwhile.
  }
}

function findMarked(mark: string): Promise<readonly number[]> {
  const entry = `${MARK_VARIABLE}=${mark}`
  return process.platform === 'linux' ? findInProc(entry) : findOnMac(mark, entry)
}

/**
 * Reads one after the other, for many reads beside each other take ten times as long. On a full computer all of them take
 * longer than anybody should wait: others get their turn in between.
 */
async function findInProc(entry: string): Promise<readonly number[]> {
  const found: number[] = []
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  for (const [index, pid] of pids.entries()) {
    if (index % READ_AT_ONCE === 0) await turn()
    if (environmentHolds(pid, entry)) found.push(Number(pid))
  }
  return found
}

function environmentHolds(pid: string, entry: string): boolean {
  try {
    return readFileSync(`/proc/${pid}/environ`).includes(entry)
  } catch {
    // Other users' processes can't be read, and any may end meanwhile.
    return false
  }
}
