import { TIERS } from '../../shared/settings.ts'
import type { AgentConfig, Tier } from '../../shared/types.ts'
import { agentKey } from './agentNames.ts'

interface WorkerPick {
  readonly worker: AgentConfig
  /** Its place in the roster. */
  readonly index: number
}

export interface EscalationPick {
  readonly worker: AgentConfig
  readonly from: Tier
  readonly to: Tier
}

export interface FindingsLedgerEntry {
  readonly text: string
  readonly status: 'new' | 'repeated'
  /** The first review round, from 1, that raised it; only for repeated findings. */
  readonly firstSeenRound?: number
}

/** Least capable first. */
const ORDER: readonly Tier[] = TIERS.map((tier) => tier.id)

const SIMILAR_WORDS = 0.6

const MAX_RESUMED_FOLLOW_UP = 1_200
const MAX_RESUMED_FILES = 2
const REPLANNING_RE = new RegExp(
  `\\b(?:${[
    'start over',
    'from scratch',
    'different approach',
    'another approach',
    'instead of',
    'rewrite',
    'redesign',
    're-?architect',
    'architecture',
    're-?plan',
    'split (?:this|it) into',
    'new repo',
    'other repo',
    'another repo',
    'migrate',
  ].join('|')})\\b`,
  'i',
)

// Workers

/** The worker for a tier, else for the nearest more capable one, else for a less capable one. */
export function pickWorker(workers: readonly AgentConfig[], tier: Tier, suggestedIndex?: number): WorkerPick {
  const roster = workers.map((worker, index) => ({ worker, index }))
  const [first] = roster
  if (!first) throw new Error('No workers configured for this project')
  for (const wanted of tiersToTry(tier)) {
    const matching = roster.filter(({ worker }) => tierOf(worker) === wanted)
    // Hosted models cost money for every token; a subscription is paid already.
    const subscriptions = matching.filter(({ worker }) => worker.provider !== 'openrouter')
    const pool = subscriptions.length > 0 ? subscriptions : matching
    const pick = pool.find(({ index }) => index === suggestedIndex) ?? pool[0]
    if (pick) return pick
  }
  return first
}

function escalatedTier(tier: Tier): Tier | null {
  if (tier === 'hard') return null
  return tier === 'standard' ? 'hard' : 'standard'
}

/** Who takes over from a worker that does not get there; null when the roster has nobody more capable. */
export function pickEscalatedWorker(workers: readonly AgentConfig[], current: AgentConfig): EscalationPick | null {
  if (!workers.some((worker) => agentKey(worker) === agentKey(current))) return null
  const from = tierOf(current)
  const wanted = escalatedTier(from)
  if (!wanted) return null
  const { worker } = pickWorker(workers, wanted)
  const to = tierOf(worker)
  return rank(to) > rank(from) ? { worker, from, to } : null
}

export function shouldEscalate(state: {
  readonly enabled: boolean
  readonly fixesCompleted: number
  readonly manualWorker: boolean
  readonly orchestratorExecutor: boolean
}): boolean {
  return state.enabled && state.fixesCompleted >= 1 && !state.manualWorker && !state.orchestratorExecutor
}

// Reviewers

/** The configured reviewer, or a capable worker of another model family when reviewer and worker would share one. */
export function reviewerFor(
  reviewer: AgentConfig,
  worker: AgentConfig,
  workers: readonly AgentConfig[],
  crossFamily: boolean,
): AgentConfig {
  if (!crossFamily || !isNative(worker) || reviewer.provider !== worker.provider) return reviewer
  const others = workers.filter((other) => isNative(other) && other.provider !== worker.provider)
  return (
    others.find((other) => tierOf(other) === 'hard') ?? others.find((other) => tierOf(other) === 'standard') ?? reviewer
  )
}

// Findings of successive reviews

/** Whether two findings say the same in nearly the same words. */
export function similar(a: string, b: string): boolean {
  const [one, other] = [normalize(a), normalize(b)]
  if (one === other) return true
  if (one === '' || other === '') return false
  const words = new Set(one.split(' '))
  const otherWords = new Set(other.split(' '))
  const shared = [...words].filter((word) => otherWords.has(word)).length
  return shared / (words.size + otherWords.size - shared) >= SIMILAR_WORDS
}

export function findingsLedger(
  earlier: readonly (readonly string[])[],
  current: readonly string[],
): readonly FindingsLedgerEntry[] {
  return current.map((text) => {
    const round = earlier.findIndex((findings) => findings.some((finding) => similar(finding, text)))
    return round < 0 ? { text, status: 'new' } : { text, status: 'repeated', firstSeenRound: round + 1 }
  })
}

/** Findings of the latest earlier round that are no longer raised. */
export function resolvedFindings(
  earlier: readonly (readonly string[])[],
  current: readonly string[],
): readonly string[] {
  return (earlier.at(-1) ?? []).filter((finding) => !current.some((text) => similar(finding, text)))
}

// Follow-ups

/** Whether a follow-up is small enough for the worker who did the task, or needs a new plan. */
export function followUpRoute(text: string, files: number): 'resume' | 'orchestrate' {
  const request = text.trim()
  const large = request.length > MAX_RESUMED_FOLLOW_UP || files > MAX_RESUMED_FILES
  return large || /^\/plan/i.test(request) || REPLANNING_RE.test(request) ? 'orchestrate' : 'resume'
}

function tiersToTry(tier: Tier): readonly Tier[] {
  // A tier that a saved plan got wrong has rank -1, which makes this the list from "hard" down.
  const from = rank(tier)
  return [...ORDER.slice(from), ...ORDER.slice(0, from).toReversed()]
}

function rank(tier: Tier): number {
  return ORDER.indexOf(tier)
}

function tierOf(agent: AgentConfig): Tier {
  return agent.tier ?? 'standard'
}

/** Such providers have models of their own: each is blind to other things. */
function isNative(agent: AgentConfig): boolean {
  return agent.provider !== 'openrouter'
}

function normalize(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}
