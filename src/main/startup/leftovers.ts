import { uptime } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { removeLeftoverOverlays } from '../agents/codex/overlay.ts'
import { endMarkedProcesses } from '../base/markedProcesses.ts'
import { emptyPrivateTemp } from '../base/privateTemp.ts'
import { probe, signalGroup } from '../base/processes.ts'
import { readProcessNotes } from '../base/processNotes.ts'
import { processTableArgs } from '../base/processTable.ts'

/** From SIGTERM to SIGKILL. The user is waiting for the window. */
const GRACE_MS = 2000

/** Ends the agents that a killed core left running, and removes their private files. Only for the holder of the instance lock. */
export async function clearLeftovers(): Promise<void> {
  await endLeftoverProcesses()
  removeLeftoverOverlays()
  emptyPrivateTemp()
}

/**
 * A number may belong to another program by now: the group's leader must have started when the note was made. The
 * number of a group whose leader has ended is not given away while it has members.
 */
async function endLeftoverProcesses(): Promise<void> {
  const notes = readProcessNotes().filter(({ startedAt }) => startedAt > Date.now() - uptime() * 1000)
  if (notes.length === 0) return
  const { stdout } = await probe('ps', processTableArgs('pid', 'pgid', 'lstart'), {
    env: { ...process.env, LC_ALL: 'C' },
    timeoutMs: 5000,
  })
  const found = parseProcessTable(stdout)
  const ours = notes.flatMap(({ group, startedAt }) => {
    const members = found.filter((entry) => entry.group === group)
    const leader = members.find((entry) => entry.pid === group)
    return (leader ? Math.abs(leader.startedAt - startedAt) < 5000 : members.length > 0) ? [group] : []
  })
  // A git that is killed outright leaves its locks behind, and no other git can write there any more.
  for (const group of ours) signalGroup(group, 'SIGTERM')
  const end = Date.now() + GRACE_MS
  while (ours.some(isAlive) && Date.now() < end) await sleep(20)
  for (const group of ours.filter(isAlive)) signalGroup(group, 'SIGKILL')
  await Promise.all(notes.flatMap(({ mark }) => (mark ? [endMarkedProcesses(mark, 0)] : [])))
}

function isAlive(group: number): boolean {
  try {
    return process.kill(-group, 0)
  } catch {
    return false
  }
}

interface ProcessEntry {
  readonly pid: number
  readonly group: number
  readonly startedAt: number
}

function parseProcessTable(table: string): readonly ProcessEntry[] {
  return table.split('\n').flatMap((line) => {
    const [, pid, group, started] = /^\s*(\d+)\s+(\d+)\s+(.+)$/.exec(line) ?? []
    if (pid === undefined || group === undefined || started === undefined) return []
    return [{ pid: Number(pid), group: Number(group), startedAt: Date.parse(started) }]
  })
}
