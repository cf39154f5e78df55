import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { GUARD_INPUT_LIMIT, validateGuardContext, type GuardContext } from './context.ts'
import { checkGuardTool } from './tools.ts'
import { deny, type GuardVerdict } from './verdict.ts'

/** What the hook prints: nothing lets the call through. */
export function hookOutput(verdict: GuardVerdict): string {
  if (verdict.allow) return ''
  const decision = {
    hookEventName: 'PreToolUse',
    permissionDecision: 'deny',
    permissionDecisionReason: verdict.reason,
  }
  return `${JSON.stringify({ hookSpecificOutput: decision })}\n`
}

/** Answers one announced tool call. Never throws. */
export function runHook(contextFile: string | undefined, input: string): string {
  try {
    if (!contextFile) throw new Error('No context file')
    const context = readContext(contextFile)
    const forbiddenRoots = [...context.forbiddenRoots, resolve(contextFile)]
    return hookOutput(checkGuardTool(JSON.parse(input), { ...context, forbiddenRoots }))
  } catch {
    // The cause would tell the agent about the guard's own files.
    return hookOutput(deny('Guard context or hook input validation failed'))
  }
}

/** Takes only a small plain file that no one else can write or read. */
function readContext(path: string): GuardContext {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants
  const file = openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const found = fstatSync(file)
    const isOurs = (found.mode & 0o077) === 0 && (process.getuid === undefined || found.uid === process.getuid())
    if (!found.isFile() || !isOurs || found.size > GUARD_INPUT_LIMIT) throw new Error('Not a private context file')
    return validateGuardContext(JSON.parse(readFileSync(file, 'utf8')))
  } finally {
    closeSync(file)
  }
}
