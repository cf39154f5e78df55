import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { processTableArgs } from './processTable.ts'

// macOS hides the environment of its own programs, such as the shell, and with it their mark. They are known by their
// group: each process that we mark leads one, and what it starts is in there or in a new one. Whose the new ones are can
// only be seen while a parent lives, so we look from time to time. What both begins and loses its parent between two looks
// is missed.

const LOOK_EVERY_MS = 2000
const PS_OPTIONS = { timeout: 5000, killSignal: 'SIGKILL', maxBuffer: 64 * 1024 * 1024 } as const

/** When the leader of each group has started: the number of a group that has ended is given to others. */
type Groups = Map<number, string>
const NOT_SEEN_YET = 'not seen yet'
const ENDED = 'ended'

const groupsOfMarks = new Map<string, Groups>()
let looking = false

/** The process leads a group of its own and carries the mark. */
export function watchGroup(mark: string, leader: number): void {
  if (process.platform !== 'darwin') return
  const groups = groupsOfMarks.get(mark) ?? new Map<number, string>()
  groupsOfMarks.set(mark, groups.set(leader, NOT_SEEN_YET))
  if (looking) return
  looking = true
  lookOn().catch((error: unknown) => console.error('Could not look for what agents have started', error))
}

export function forgetGroups(mark: string): void {
  groupsOfMarks.delete(mark)
}

/** Many agents share one look. */
async function lookOn(): Promise<void> {
  while (groupsOfMarks.size > 0) {
    await wait(LOOK_EVERY_MS, undefined, { ref: false })
    const noted = [...groupsOfMarks].map(([mark, groups]) => ({ mark, groups, before: [...groups.keys()] }))
    // On a full computer there may be no answer in time: the next look goes on from what is known.
    const table = await readTable().catch(() => undefined)
    if (table === undefined) continue
    for (const { mark, groups, before } of noted) {
      const { groups: found } = familyInTable(table, undefined, groups)
      for (const group of before) if (!found.has(group)) groups.delete(group)
      for (const [group, started] of found) groups.set(group, started)
      if (groups.size === 0) forgetGroups(mark)
    }
  }
  looking = false
}

/** All processes whose environment holds the entry, what is in the groups of the mark, and what these have started. */
export async function findOnMac(mark: string, entry: string): Promise<readonly number[]> {
  const groups = groupsOfMarks.get(mark)
  const { pids, groups: found } = familyInTable(await readTable('command'), entry, groups)
  for (const [group, started] of found) groups?.set(group, started)
  return pids
}

async function readTable(...more: readonly 'command'[]): Promise<string> {
  const args = [...(more.length > 0 ? ['-E'] : []), ...processTableArgs('pid', 'ppid', 'pgid', 'lstart', ...more)]
  const { stdout } = await promisify(execFile)('ps', args, { ...PS_OPTIONS, env: { ...process.env, LC_ALL: 'C' } })
  return stdout
}

const ROW = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\w+\s+\w+\s+\d+\s+[\d:]+\s+\d+)(.*)$/

interface Family {
  readonly pids: readonly number[]
  readonly groups: Groups
}

/** Without known groups none is taken whole: a process can share one with whoever has started it. */
export function familyInTable(table: string, entry?: string, known: Groups = new Map()): Family {
  const rows = table.split('\n').flatMap((line) => {
    const [, pid, parent, group, started = '', command = ''] = ROW.exec(line) ?? []
    if (pid === undefined) return []
    const marked = entry !== undefined && command.includes(entry)
    return [{ pid: Number(pid), parent: Number(parent), group: Number(group), started, marked }]
  })
  const leaders = new Map(rows.filter(({ pid, group }) => pid === group).map(({ group, started }) => [group, started]))
  const isSame = ([group, started]: readonly [number, string]): boolean =>
    started === NOT_SEEN_YET || !leaders.has(group) || leaders.get(group) === started
  const groups = new Set([...known].filter(isSame).map(([group]) => group))
  const pids = new Set<number>()
  for (let before = -1; pids.size > before;) {
    before = pids.size
    for (const { pid, parent, group, marked } of rows) {
      if (!marked && !groups.has(group) && !pids.has(parent)) continue
      pids.add(pid)
      if (known.size > 0) groups.add(group)
    }
  }
  const found = rows.filter(({ pid }) => pids.has(pid)).map(({ group }) => group)
  return { pids: [...pids], groups: new Map(found.map((group) => [group, leaders.get(group) ?? ENDED])) }
}
