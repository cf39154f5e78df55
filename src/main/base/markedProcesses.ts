import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { setImmediate as turn, setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { processTableArgs } from './processTable.ts'

/**
 * Processes inherit this variable from whoever starts them. It finds what a program has left running even where that has
 * a group and a session of its own: agent programs give one to each command.
 */
export const MARK_VARIABLE = 'KIVO_RUN_MARK'

const LOOK_AGAIN_MS = 50
const KILL_LIMIT_MS = 1000
const READ_AT_ONCE = 50
const PS_OPTIONS = { timeout: 5000, killSignal: 'SIGKILL', maxBuffer: 64 * 1024 * 1024 } as const

/**
 * Ends everything that carries the mark: SIGTERM, and SIGKILL after the grace period. On macOS also what is in the group,
 * for there the mark of the system's own programs can't be seen. Never rejects.
 */
export async function endMarkedProcesses(mark: string, graceMs = 1000, group?: number): Promise<void> {
  try {
    await endAll(`${MARK_VARIABLE}=${mark}`, group, graceMs)
  } catch (error) {
    console.warn('Could not look for what an agent left running', error)
  }
}

async function endAll(entry: string, group: number | undefined, graceMs: number): Promise<void> {
  const asked = new Set<number>()
  const killFrom = Date.now() + graceMs
  const giveUpAt = killFrom + KILL_LIMIT_MS
  while (Date.now() < giveUpAt) {
    const found = await findMarked(entry, group)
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

async function findMarked(entry: string, group: number | undefined): Promise<readonly number[]> {
  if (process.platform === 'linux') return findInProc(entry)
  const args = ['-E', ...processTableArgs('pid', 'ppid', 'pgid', 'command')]
  const { stdout } = await promisify(execFile)('ps', args, PS_OPTIONS)
  return markedInTable(stdout, entry, group)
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

/**
 * macOS hides the environment of its own programs, such as the shell: they are found in the group, and as children of one
 * that shows it.
 */
export function markedInTable(table: string, entry: string, group?: number): readonly number[] {
  const rows = table.split('\n').flatMap((line) => {
    const [, pid, parent, leader, command = ''] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? []
    const marked = command.includes(entry) || Number(leader) === group
    return pid === undefined ? [] : [{ pid: Number(pid), parent: Number(parent), marked }]
  })
  const found = new Set(rows.filter(({ marked }) => marked).map(({ pid }) => pid))
  for (let before = 0; found.size > before;) {
    before = found.size
    for (const { pid, parent } of rows) if (found.has(parent)) found.add(pid)
  }
  return [...found]
}
