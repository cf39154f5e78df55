import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { privateTempRoot } from './privateTemp.ts'

// One small file for each live process group, so that the next start can end what a killed core left running.

export interface ProcessNote {
  readonly group: number
  readonly startedAt: number
  /** What it has started carries this mark. */
  readonly mark?: string
}

export function noteProcess(pid: number, mark = ''): void {
  try {
    mkdirSync(notesFolder(), { recursive: true, mode: 0o700 })
    writeFileSync(join(notesFolder(), String(pid)), `${Date.now()} ${mark}`, { mode: 0o600 })
  } catch (error) {
    console.warn('Could not note a process', error)
  }
}

export function forgetProcess(pid: number): void {
  try {
    rmSync(join(notesFolder(), String(pid)), { force: true })
  } catch (error) {
    console.warn('Could not forget a process', error)
  }
}

export function readProcessNotes(): readonly ProcessNote[] {
  try {
    return readdirSync(notesFolder()).map((name) => {
      const [startedAt, mark] = readFileSync(join(notesFolder(), name), 'utf8').split(' ')
      return { group: Number(name), startedAt: Number(startedAt), ...(mark ? { mark } : {}) }
    })
  } catch {
    return []
  }
}

function notesFolder(): string {
  return join(privateTempRoot(), 'processes')
}
