import {
  type ExhaustionTracker,
  type AgentFailure,
  firstFallbackIndex,
  nextFallbackIndex,
} from '../../shared/fallback.ts'
import { CHOOSE_ANOTHER_MODEL } from '../../shared/noAgentTool.ts'
import type { AgentConfig } from '../../shared/types.ts'
import type { AgentResult } from '../agents/contract.ts'
import { fallbackFailure, recordFallbackFailure } from '../agents/fallback.ts'
import { cachedQuotaExhausted } from '../agents/quota.ts'

interface FallbackAttempt {
  readonly res: AgentResult
  /** The entry that has answered, when the attempt went on to another one by itself. */
  readonly index?: number
}

/** A change to another agent after a failure that the other one needn't share. */
export interface AgentSwitch {
  readonly from: AgentConfig
  readonly to: AgentConfig
  readonly failure: AgentFailure
  /** It goes back to an earlier agent, whose usage limit has been reset. */
  readonly wrapped: boolean
}

export interface FallbackWalk<Attempt extends FallbackAttempt> {
  /** Never empty. */
  readonly chain: readonly AgentConfig[]
  readonly exhausted: ExhaustionTracker
  /** Where to begin; else with the first entry that is not used up. */
  readonly start?: number
  readonly attempt: (agent: AgentConfig, index: number) => Promise<Attempt>
  /** Called before the next agent's attempt. */
  readonly onSwitch?: (change: AgentSwitch, failed: Attempt) => void
  /** Entries that nobody should go on with. */
  readonly skip?: (agent: AgentConfig) => boolean
  /** Called after each wait. Throws when nobody wants the answer any more, which ends the walk. */
  readonly assertWanted?: () => void
  /** For a small job: does without the usage figures, and goes back to an earlier agent only once. */
  readonly brief?: boolean
}

interface FallbackEnd<Attempt extends FallbackAttempt> {
  /** The last attempt, whether it went well or not. */
  readonly attempt: Attempt
  readonly agent: AgentConfig
  /** Set when another agent might have done it, but none is left. */
  readonly failure?: AgentFailure
  /** Of the agent that comes first in the chain. Its usage figures may have made it try last. */
  readonly bestFailure?: AgentAnswer
  /** Why an agent was left out, when those that were tried are only not installed or not logged in. */
  readonly skipped?: string | undefined
}

export interface AgentAnswer {
  readonly res: AgentResult
  readonly agent: AgentConfig
}

/** Has the agents of a chain try, one after the other, until one answers or fails in a way that the others would share. */
export async function walkFallbacks<Attempt extends FallbackAttempt>(
  walk: FallbackWalk<Attempt>,
): Promise<FallbackEnd<Attempt>> {
  const { chain, exhausted, brief = false } = walk
  let index = walk.start ?? firstFallbackIndex(chain, exhausted)
  let wentBack = false
  let bestFailure: (AgentAnswer & { readonly at: number }) | undefined
  let nobodyReady = true
  for (let switches = 1; ; switches += 1) {
    const attempt = await walk.attempt(chain[index]!, index)
    walk.assertWanted?.()
    const at = attempt.index ?? index
    const agent = chain[at]!
    const failure = fallbackFailure(attempt.res)
    if (!failure) return { attempt, agent }

    const quota = brief ? [] : await cachedQuotaExhausted()
    walk.assertWanted?.()
    // One moment for both: a limit that ends between them would count as reset, and the agent be tried again at once.
    const now = Date.now()
    recordFallbackFailure(exhausted, failure, agent, quota, now)
    const next = switches <= 3 * chain.length ? nextFallbackIndex(chain, exhausted, at, now, walk.skip) : null
    nobodyReady &&= NOT_READY.has(failure.kind)
    if (!bestFailure || at <= bestFailure.at) bestFailure = { res: attempt.res, agent, at }
    if (!next || (brief && wentBack && next.wrapped)) {
      return { attempt, agent, failure, bestFailure, skipped: nobodyReady ? whySkipped(chain, exhausted) : undefined }
    }
    wentBack ||= next.wrapped
    walk.onSwitch?.({ from: agent, to: chain[next.index]!, failure, wrapped: next.wrapped }, attempt)
    index = next.index
  }
}

const NOT_READY: ReadonlySet<AgentFailure['kind']> = new Set(['not installed', 'no login'])

function whySkipped(chain: readonly AgentConfig[], exhausted: ExhaustionTracker): string | undefined {
  const reasons = chain.map((agent) => {
    const { kind, until = null } = exhausted.obstacle(agent) ?? {}
    const name = agent.label || agent.model
    if (kind === 'usage limit') return `${name} is out of usage${until === null ? '' : ` (resets ${shortTime(until)})`}`
    if (kind !== 'unknown model') return undefined
    return `${name} is not available to this login. ${CHOOSE_ANOTHER_MODEL}`
  })
  return reasons.find((reason) => reason !== undefined)
}

/** The time of day, with the date unless it is today. */
function shortTime(at: number): string {
  const date = new Date(at)
  const time = date.toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
  if (date.toDateString() === new Date().toDateString()) return time
  return `${date.toLocaleDateString([], { month: 'short', day: 'numeric' })}, ${time}`
}

/** The answer that counts: when nobody could do it, the user can do most about the agent that was to do it first. */
export function finalAnswer({
  attempt: { res },
  agent,
  failure,
  bestFailure,
  skipped,
}: FallbackEnd<FallbackAttempt>): AgentAnswer {
  if (skipped !== undefined) throw new Error(skipped)
  return (failure && bestFailure) ?? { res, agent }
}
