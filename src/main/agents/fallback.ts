import { ExhaustionTracker, failureExhaustionKey, type FallbackFailure } from '../../shared/fallback.ts'
import type { AgentConfig } from '../../shared/types.ts'
import type { AgentResult } from './contract.ts'
import type { QuotaExhaustion } from './quota.ts'
import { parseResetTime } from './resetTime.ts'

const BUDGET_SPENT = /kivo_budget_exhausted|OpenRouter weekly budget/i

const USAGE_LIMIT = anyOf(
  /usage limit/,
  /rate[ _-]?limit/,
  /hit your limit/,
  /limit reached/,
  /limit will reset/,
  /out of (?:credits|tokens)/,
  /quota/,
  /resource[ _-]?exhausted/,
  /\b429\b/,
  /too many requests/,
)

/** Not installed, out of date, or not logged in. */
const UNAVAILABLE = anyOf(
  /\benoent\b/,
  /failed to start (?:claude|codex|agy|cursor-agent): /,
  /\b(?:claude|codex|agy|cursor-agent) (?:ended without an answer|is out of date)/,
  /execvp\(\) of '[^'"]+' failed:\s*no such file or directory/,
  /not logged in/,
  /not authenticated/,
  /authentication required/,
  /login required/,
  /please log ?in/,
  /unauthenticated/,
)

// One false match blocks the model in every task until the application is started again: hence the narrow gaps.
const MODEL_UNAVAILABLE = anyOf(
  /model (?:\S+ )?(?:(?:was|is) )?not found/,
  /model [^\n]{0,80}does not exist/,
  /(?:not supported|unsupported)[^\n]{0,60}\bmodel\b/,
  /model (?:\S+ )?is (?:currently )?(?:not available|unavailable|not supported|unsupported)/,
  /model unavailable/,
  /(?:do|does) not have access to[^\n]{0,60}\bmodel\b/,
  /unknown model/,
  /invalid model/,
  /model_not_found/,
  /switch to an included model/,
)

const BUSY: FallbackFailure = { scope: 'provider', reason: 'is busy' }
const BUSY_MODEL: FallbackFailure = { scope: 'model', reason: 'is busy' }
const NO_ACCESS: FallbackFailure = { scope: 'provider', reason: 'is unavailable' }

/**
 * What single programs say, where the general patterns would miss it or take it for something else. The first match counts.
 * Apostrophes may be typographic.
 */
const TOOL_TEXTS: readonly (readonly [RegExp, FallbackFailure])[] = [
  // Claude Code
  [/\(not your usage limit\)/i, BUSY],
  [/failed to authenticate/i, NO_ACCESS],
  [/can['’]t use your claude subscription/i, NO_ACCESS],
  [/credit balance is too low/i, NO_ACCESS],

  // Codex
  [/selected model is at capacity/i, BUSY_MODEL],
  [/currently experiencing high demand/i, BUSY_MODEL],
  [/unexpected status 401/i, NO_ACCESS],
  [/to use codex with your chatgpt plan/i, NO_ACCESS],
  [/^bwrap:/i, NO_ACCESS],
]

function anyOf(...patterns: readonly RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), 'i')
}

/** Why a failed run is a reason to go on with another agent; null when it failed in an ordinary way. */
export function classifyFallbackFailure(result: AgentResult): FallbackFailure | null {
  if (result.cancelled || !result.isError) return null
  if (result.budgetRefused || BUDGET_SPENT.test(result.errorMessage ?? '')) {
    return { scope: 'openrouter', reason: 'OpenRouter budget is exhausted' }
  }
  if (result.refusal) return result.refusal
  const text = failureText(result)
  const known = TOOL_TEXTS.find(([pattern]) => pattern.test(text))
  if (known) return known[1]
  if (result.rateLimited || USAGE_LIMIT.test(text)) return { scope: 'provider', reason: 'hit its usage limit' }
  if (UNAVAILABLE.test(text)) return { scope: 'provider', reason: 'is unavailable' }
  if (MODEL_UNAVAILABLE.test(text)) return { scope: 'model', reason: 'model is unavailable' }
  return null
}

/** The conversation has outgrown the model; each further message to it would fail in the same way. */
export function isSessionFull(result: AgentResult): boolean {
  if (!result.isError) return false
  return result.sessionRefused === true || /ran out of room in the model['’]s context window/i.test(failureText(result))
}

function failureText({ errorMessage, finalText }: AgentResult): string {
  return errorMessage || finalText
}

/** How long a provider that has too much to do is left alone. */
const BUSY_MS = 5 * 60_000

/** When the exhaustion ends, or null when nobody knows. */
function failureExpiry(
  failure: FallbackFailure,
  agent: AgentConfig,
  result: AgentResult,
  quota: readonly QuotaExhaustion[],
  now: number,
): number | null {
  if (failure.reason === 'is busy') return now + BUSY_MS
  if (failure.scope === 'model') return null
  const key = failureExhaustionKey(failure, agent)
  const known = quota.find((entry) => entry.key === key && entry.resetsAt !== null)
  return known?.resetsAt ?? parseResetTime(failureText(result), now)
}

/** Models that a provider does not know or does not offer; no task tries them again until the next start. */
const unavailableModels = new Set<string>()

export function createExhaustionTracker(now = Date.now()): ExhaustionTracker {
  return new ExhaustionTracker(unavailableModels, now)
}

/** Notes in the tracker what a failed run has used up, and gives back until when. */
export function recordFallbackFailure(
  tracker: ExhaustionTracker,
  failure: FallbackFailure,
  agent: AgentConfig,
  result: AgentResult,
  quota: readonly QuotaExhaustion[] = [],
  now = Date.now(),
): number | null {
  const key = failureExhaustionKey(failure, agent)
  const until = failureExpiry(failure, agent, result, quota, now)
  tracker.mark(key, until, now, /(?:unavailable|busy)$/.test(failure.reason))
  if (failure.reason === 'model is unavailable') unavailableModels.add(key)
  for (const entry of quota) tracker.mark(entry.key, entry.resetsAt, now)
  return until
}
