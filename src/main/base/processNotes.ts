import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { privateTempRoot } from './privateTemp.ts'

// One small file for each live process group, so that the next start can end what a killed core left running.

export interface ProcessNote {
  readonly group: number
  readonly startedAt: number
}

export function noteProcess(pid: number): void {
  try {
    mkdirSync(notesFolder(), { recursive: true, mode: 0o700 })
    writeFileSync(join(notesFolder(), String(pid)), String(Date.now()), { mode: 0o600 })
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
    return readdirSync(notesFolder()).map((name) => ({
      group: Number(name),
      startedAt: Number(readFileSync(join(notesFolder(), name), 'utf8')),
    }))
  } catch {
    return []
  }
}

function notesFolder(): string {
  return join(privateTempRoot(), 'processes')
}
