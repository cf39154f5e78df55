import { fileURLToPath } from 'node:url'
import { entryAt } from '../base/paths.ts'

/** The program of the guard hook. The build puts it beside the core; there is none when the core runs from its sources. */
export function agentGuardScript(): string | undefined {
  const path = fileURLToPath(new URL('agentGuard/hook.js', import.meta.url))
  return isProgram(path) ? path : undefined
}

export function isProgram(path: string): boolean {
  const found = entryAt(path)
  return found !== undefined && found.isFile() && found.size > 0
}
