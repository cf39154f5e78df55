import { accessSync, constants, statSync } from 'node:fs'
import { join } from 'node:path'

/** The file that a command would run, found as a shell does, or null. */
export function findProgram(command: string): string | null {
  if (command.startsWith('/')) return isProgram(command) ? command : null
  const folders = (process.env['PATH'] ?? '').split(':').filter((folder) => folder !== '')
  return folders.map((folder) => join(folder, command)).find(isProgram) ?? null
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
