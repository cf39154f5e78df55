/*
 * Turns a prepared guard into what the tools of a run need, and throws before reading the context
 * file if a path in it is unfit.
 */
import { isAbsolute, resolve } from 'node:path'
import type { GuardContext } from '../../agentGuard/context.ts'
import { readContextFile } from '../../agentGuard/contextFile.ts'
import type { PreparedGuard } from '../../agentGuard/prepare.ts'
import { canonicalPath } from '../../base/paths.ts'

/** What the guard of a run means for its tools. */
export interface GuardSpec {
  readonly context: GuardContext
  /** Git folders that no command may write. */
  readonly sandboxDenyWrite: readonly string[]
}

export function loadGuardSpec(guard: PreparedGuard): GuardSpec {
  const { contextFile, sandboxDenyWrite, sandboxAllowWrite } = guard
  if (!isPath(contextFile)) refuse('contextFile')
  if (!sandboxDenyWrite.every(isPath)) refuse('sandboxDenyWrite')
  // The second test catches a path that becomes the root only once it is canonical.
  const opensAll = (path: string): boolean => resolve(path) === '/' || canonicalPath(path) === '/'
  // These paths are only checked here; they are not part of the result.
  if (!sandboxAllowWrite.every(isPath) || sandboxAllowWrite.some(opensAll)) refuse('sandboxAllowWrite')
  return {
    context: readContextFile(contextFile),
    sandboxDenyWrite: sandboxDenyWrite.map(canonicalPath),
  }
}

function refuse(field: keyof PreparedGuard): never {
  throw new Error(`Invalid OpenRouter agent guard ${field}.`)
}

/**
 * Node's file functions refuse a path with a zero character.
 */
function isPath(path: string): boolean {
  return isAbsolute(path) && !path.includes('\0')
}
