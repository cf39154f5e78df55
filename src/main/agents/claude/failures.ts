import type { AgentFailure } from '../../../shared/fallback.ts'
import type { FailureWords } from '../failure.ts'

/** Apostrophes may be typographic. */
export const claudeFailures: FailureWords = [
  [/\(not your usage limit\)/i, { kind: 'busy' }],
  [/failed to authenticate/i, { kind: 'no login' }],
  [/can['’]t use your claude subscription/i, { kind: 'unavailable' }],
  [/credit balance is too low/i, { kind: 'unavailable' }],
]

/** Failures by the program's own names, as far as another agent could do better. */
export const CLAUDE_REFUSALS: Readonly<Record<string, AgentFailure>> = {
  authentication_failed: { kind: 'no login' },
  oauth_org_not_allowed: { kind: 'unavailable' },
  // A region that is not served, or a company's network: no new login would help.
  request_forbidden: { kind: 'unavailable' },
  billing_error: { kind: 'unavailable' },
  sandbox_required_unavailable: { kind: 'unavailable' },
  model_not_found: { kind: 'unknown model' },
  usage_limit_reached: { kind: 'usage limit' },
  // It has tried to shorten the conversation by itself.
  prompt_too_long: { kind: 'session full' },
  blocking_limit: { kind: 'session full' },
  rapid_refill_breaker: { kind: 'session full' },
  // Pictures that are too many, too large or unreadable go out again with each message.
  image_error: { kind: 'session full' },
  // So does a tool's call whose answer was lost.
  tool_history_mismatch: { kind: 'session full' },
}
