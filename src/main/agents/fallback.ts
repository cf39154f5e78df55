import { ExhaustionTracker, failureExhaustionKey, type FallbackFailure } from '../../shared/fallback.ts'
import type { AgentConfig } from '../../shared/types.ts'
import type { AgentResult } from './contract.ts'
import { type AgentFailure, failureOf } from './failure.ts'
import type { QuotaExhaustion } from './quota.ts'

/** What the user reads of each, behind the agent's name; null where another agent would be no help. */
const REASONS: Readonly<Record<AgentFailure['kind'], FallbackFailure['reason'] | null>> = {
  'not installed': 'is unavailable',
  'out of date': 'is unavailable',
  'no login': 'is unavailable',
  unavailable: 'is unavailable',
  'usage limit': 'hit its usage limit',
  busy: 'is busy',
  'unknown model': 'model is unavailable',
  'budget spent': 'OpenRouter budget is exhausted',
  'session full': null,
}

/** Why a failed run is a reason to go on with another agent; null when it failed in an ordinary way. */
export function classifyFallbackFailure(result: AgentResult): FallbackFailure | null {
  const failure = failureOf(result)
  const reason = failure && REASONS[failure.kind]
  if (!reason) return null
  if (failure.kind === 'budget spent') return { scope: 'openrouter', reason }
  return { scope: failure.ofModel ? 'model' : 'provider', reason }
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
  const known = failure.reason === 'is busy' ? undefined : quota.find((entry) => entry.key === key)
  const until = known?.resetsAt ?? failureOf(result)?.until ?? null
  tracker.mark(key, until, now, failure.reason)
  if (failure.reason === 'model is unavailable') unavailableModels.add(key)
  for (const entry of quota) tracker.noteFull(entry.key, entry.resetsAt, now)
  return until
}
