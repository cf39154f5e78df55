import { readdirSync, readFileSync, readlinkSync } from 'node:fs'

export interface FoundProcess {
  readonly pid: number
  readonly parent: number
  readonly command: string
}

/** All that carry one of these folders in their environment or work in it. */
export function processesOf(...folders: readonly string[]): readonly FoundProcess[] {
  return readdirSync('/proc').flatMap((name) => {
    if (!/^\d+$/.test(name)) return []
    try {
      const read = (file: string): string => readFileSync(`/proc/${name}/${file}`, 'latin1')
      const place = [read('environ'), readlinkSync(`/proc/${name}/cwd`)].join('\0')
      if (!folders.some((folder) => place.includes(folder))) return []
      const parent = Number(/\) \S (\d+)/.exec(read('stat'))![1])
      return [{ pid: Number(name), parent, command: read('cmdline').replaceAll('\0', ' ').trim() }]
    } catch {
      // It has ended meanwhile.
      return []
    }
  })
}

/** Those that don't come from this process. */
export function strangersTo(root: number, found: readonly FoundProcess[]): readonly FoundProcess[] {
  const parents = new Map(found.map(({ pid, parent }) => [pid, parent]))
  const comesFrom = (pid: number | undefined): boolean =>
    pid !== undefined && (pid === root || comesFrom(parents.get(pid)))
  return found.filter(({ pid }) => !comesFrom(pid))
}
