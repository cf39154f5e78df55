import { readFileSync } from 'node:fs'
import { asRecord } from '../../shared/json.ts'
import { readContextFile } from './contextFile.ts'
import { checkGuardTool } from './tools.ts'
import { deny, type GuardVerdict, withoutAsking } from './verdict.ts'

/** What the hook prints: nothing lets the call through. */
function hookOutput(verdict: GuardVerdict): string {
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
    return refusal(contextFile, 'Guard context or hook input validation failed')
  }
}

/** What the hook prints when it could not judge the call. */
export function refusal(contextFile: string | undefined, reason: string): string {
  const verdict = deny(reason)
  return hookOutput(canAsk(contextFile) ? verdict : withoutAsking(verdict))
}

/** Only the choice of the hint hangs on it, so the context needs no check; and without one, nobody is promised a tool. */
function canAsk(contextFile = ''): boolean {
  try {
    return asRecord(JSON.parse(readFileSync(contextFile, 'utf8')))['canAsk'] === true
  } catch {
    return false
  }
}
