import { type AgentFailure, ExhaustionTracker, failureExhaustionKey } from '../../shared/fallback.ts'
import type { AgentConfig } from '../../shared/types.ts'
import { onSubscriptionsChanged } from '../accounts/service.ts'
import type { AgentResult } from './contract.ts'
import { failureOf } from './failure.ts'
import type { QuotaExhaustion } from './quota.ts'

/** Why a failed run is a reason to go on with another agent; null when that would be no help. */
export function fallbackFailure(result: AgentResult): AgentFailure | null {
  const failure = failureOf(result)
  return failure && NOT_FOR_OTHERS.has(failure.kind) ? null : failure
}

const NOT_FOR_OTHERS: ReadonlySet<AgentFailure['kind']> = new Set(['session full', 'refused by hook'])

/** What the user reads behind the name of an agent that has failed. */
export function whatHappened({ kind }: AgentFailure): string {
  switch (kind) {
    case 'usage limit':
      return 'hit its usage limit'
    case 'busy':
      return 'is busy'
    case 'unknown model':
      return 'model is unavailable'
    case 'budget spent':
      return 'OpenRouter budget is exhausted'
    default:
      return 'is unavailable'
  }
}

/** Models that a provider does not know or does not offer to this login, and since when. No task tries them again. */
const unavailableModels = new Map<string, number>()

/** Another login may have them. That a plan was changed elsewhere nobody tells us, so they are forgotten after a while, too. */
const KEPT_MS = 3_600_000
onSubscriptionsChanged(() => unavailableModels.clear())

export function createExhaustionTracker(now = Date.now()): ExhaustionTracker {
  const known = [...unavailableModels].filter(([, since]) => now - since < KEPT_MS)
  return new ExhaustionTracker(
    known.map(([model]) => model),
    now,
  )
}

/** Notes in the tracker what a failed run has used up, and gives back until when. */
export function recordFallbackFailure(
  tracker: ExhaustionTracker,
  failure: AgentFailure,
  agent: AgentConfig,
  quota: readonly QuotaExhaustion[] = [],
  now = Date.now(),
): number | null {
  const key = failureExhaustionKey(failure, agent)
  const known = failure.kind === 'busy' ? undefined : quota.find((entry) => entry.key === key)
  const until = known?.resetsAt ?? failure.until ?? null
  tracker.mark(key, until, now, failure.kind)
  if (failure.kind === 'unknown model') unavailableModels.set(key, now)
  for (const entry of quota) tracker.noteFull(entry.key, entry.resetsAt, now)
  return until
}
