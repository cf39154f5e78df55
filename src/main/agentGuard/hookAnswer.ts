import { readContextFile } from './contextFile.ts'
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
    return hookOutput(checkGuardTool(JSON.parse(input), readContextFile(contextFile)))
  } catch {
    // The cause would tell the agent about the guard's own files.
    return hookOutput(deny('Guard context or hook input validation failed'))
  }
}
