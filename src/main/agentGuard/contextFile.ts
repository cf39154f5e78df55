import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { GUARD_INPUT_LIMIT, validateGuardContext, type GuardContext } from './context.ts'

/** Reads the context that a run was prepared with, and forbids its file to the run. Takes only what no one else can change. */
export function readContextFile(path: string): Required<GuardContext> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants
  const file = openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const found = fstatSync(file)
    const isOurs = (found.mode & 0o077) === 0 && (process.getuid === undefined || found.uid === process.getuid())
    if (!found.isFile() || !isOurs || found.size > GUARD_INPUT_LIMIT) {
      throw new Error('Invalid or non-private guard context file.')
    }
    const context = validateGuardContext(JSON.parse(readFileSync(file, 'utf8')))
    return { ...context, forbiddenRoots: [...context.forbiddenRoots, resolve(path)] }
  } finally {
    closeSync(file)
  }
}
