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

/** Single models that this login can't use, and until when no task tries them. The usage figures tell of subscriptions only. */
const refusedModels = new Map<string, { readonly kind: AgentFailure['kind']; readonly until: number }>()
onSubscriptionsChanged(() => refusedModels.clear())

/** That a plan was changed elsewhere nobody tells us, so an unknown model is asked for again after a while. */
const UNKNOWN_MS = 3_600_000

export function createExhaustionTracker(now = Date.now()): ExhaustionTracker {
  const tracker = new ExhaustionTracker()
  for (const [model, { kind, until }] of refusedModels) {
    if (until <= now) continue
    if (kind === 'unknown model') tracker.mark(model, null, now, kind)
    // The user may have bought more since.
    else tracker.noteFull(model, until, now)
  }
  return tracker
}

/** Notes in the tracker what a failed run has used up, and gives back until when. */
export function recordFallbackFailure(
  tracker: ExhaustionTracker,
  failure: AgentFailure,
  agent: AgentConfig,
  quota: readonly QuotaExhaustion[] = [],
  now = Date.now(),
): number | null {
  const { kind, ofModel } = failure
  const key = failureExhaustionKey(failure, agent)
  const known = kind === 'busy' ? undefined : quota.find((entry) => entry.key === key)
  const until = known?.resetsAt ?? failure.until ?? null
  tracker.mark(key, until, now, kind)
  const passedOverUntil = kind === 'unknown model' ? now + UNKNOWN_MS : kind === 'usage limit' && ofModel ? until : null
  if (passedOverUntil !== null) refusedModels.set(key, { kind, until: passedOverUntil })
  for (const entry of quota) tracker.noteFull(entry.key, entry.resetsAt, now)
  return until
}
