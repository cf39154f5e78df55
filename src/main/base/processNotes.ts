import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { privateTempRoot } from './privateTemp.ts'

// One small file for each live process group, and one for the mark of each run whose commands come and go, so that the
// next start can end what a killed core left running.

interface ProcessNote {
  /** `NaN` for a mark alone. */
  readonly group: number
  readonly startedAt: number
  /** What it has started carries this mark. */
  readonly mark?: string
}

export function noteProcess(pid: number, mark = ''): void {
  note(String(pid), mark)
}

export function noteMark(mark: string): void {
  note(mark, mark)
}

export function forgetProcess(pid: number): void {
  forget(String(pid))
}

export function forgetMark(mark: string): void {
  forget(mark)
}

function note(name: string, mark: string): void {
  try {
    const folder = notesFolder()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(join(folder, name), `${Date.now()} ${mark}`, { mode: 0o600 })
  } catch (error) {
    console.warn('Could not note a process', error)
  }
}

function forget(name: string): void {
  try {
    rmSync(join(notesFolder(), name), { force: true })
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
