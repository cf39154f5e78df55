import { openRouterIssues, type OpenRouterRequirements } from './openrouterIssues.ts'
import { inferredModelTier, standIn, SUBSCRIPTION_ORDER } from './programs/index.ts'
import { TIERS } from './settings.ts'
import type { AgentConfig, AgentRole, ModelOption, SubscriptionProvider, Tier } from './types.ts'

type ModelChoice = Pick<AgentConfig, 'provider' | 'model'>

/** Antigravity serves Claude models too, on a quota of their own. */
function isAgyClaudeModel({ provider, model }: ModelChoice): boolean {
  return provider === 'gemini' && model.toLowerCase().includes('claude')
}

// Chains

export interface ChainOptions {
  /** The worker roster, in its order of priority. */
  readonly workers?: readonly AgentConfig[]
  readonly canUseOpenRouter?: (model: string) => boolean
  /** The user insists on this hosted model: it goes before the subscriptions. */
  readonly pinned?: boolean
}

/** The hosted models that may serve a tier, best first. */
type OpenRouterSource = (tier: Tier) => readonly AgentConfig[]

function roleFallbackOpenRouterTier(agent: AgentConfig, role: AgentRole): Tier {
  if (role === 'orchestrator') return 'hard'
  if (role === 'reviewer') return 'standard'
  return agent.tier ?? 'standard'
}

export function roleFallbackPoolTier(agent: AgentConfig, role: AgentRole): Tier {
  if (role === 'reviewer') return inferredModelTier(agent) ?? 'standard'
  return roleFallbackOpenRouterTier(agent, role)
}

/** The agents that one run may use, in order: subscriptions first wherever the user did not insist otherwise. */
export function fallbackChain(
  agent: AgentConfig,
  role: AgentRole,
  openRouterSource: OpenRouterSource,
  { workers = [], canUseOpenRouter = () => true, pinned = false }: ChainOptions = {},
): readonly AgentConfig[] {
  const openRouterTier = roleFallbackOpenRouterTier(agent, role)
  const capabilityTier = inferredModelTier(agent) ?? openRouterTier
  const poolTier = roleFallbackPoolTier(agent, role)

  const pool = role === 'imageGenerator' ? [] : workers.filter((entry) => (entry.tier ?? 'standard') === poolTier)
  const subscriptionPool = pool.filter((entry) => entry.provider !== 'openrouter')
  const openRouterPool = pool.filter((entry) => entry.provider === 'openrouter' && canUseOpenRouter(entry.model))
  const configured = SUBSCRIPTION_ORDER.filter((provider) => workers.some((entry) => entry.provider === provider))

  const target = (provider: SubscriptionProvider, tier: Tier): AgentConfig => {
    const entry = standIn(provider, tier)
    return agent.tier ? { ...entry, tier: agent.tier } : entry
  }
  const targets = (providers: readonly SubscriptionProvider[], tier: Tier): readonly AgentConfig[] =>
    providers.map((provider) => target(provider, tier))
  const uncovered = (
    providers: readonly SubscriptionProvider[],
    chain: readonly AgentConfig[],
  ): readonly SubscriptionProvider[] =>
    providers.filter((provider) => !chain.some((entry) => entry.provider === provider && !isAgyClaudeModel(entry)))

  // In every chain they come last.
  const enabled = role === 'imageGenerator' ? [] : openRouterSource(openRouterTier)

  if (agent.provider !== 'openrouter') {
    const own = [agent, ...subscriptionPool]
    return withoutRepeats([
      ...own,
      ...targets(uncovered(SUBSCRIPTION_ORDER, own), capabilityTier),
      ...targets(SUBSCRIPTION_ORDER, 'hard'),
      // A limit can be that of a top model alone.
      ...targets(SUBSCRIPTION_ORDER, 'standard'),
      ...openRouterPool,
      ...enabled,
    ])
  }
  if (!pinned && configured.length > 0) {
    return withoutRepeats([
      ...subscriptionPool,
      ...targets(uncovered(configured, subscriptionPool), capabilityTier),
      ...targets(configured, 'hard'),
      agent,
      ...openRouterPool,
      ...enabled,
    ])
  }
  return withoutRepeats([
    agent,
    ...subscriptionPool,
    ...openRouterPool,
    ...targets(SUBSCRIPTION_ORDER, 'hard'),
    ...enabled,
  ])
}

function withoutRepeats(agents: readonly AgentConfig[]): readonly AgentConfig[] {
  const first = new Map<string, AgentConfig>()
  for (const agent of agents) {
    const key = modelExhaustionKey(agent)
    if (!first.has(key)) first.set(key, agent)
  }
  return [...first.values()]
}

/** The enabled hosted models of the roster that fit: the tier itself, then more capable ones, then less capable ones. */
export function selectOpenRouterFallbacks(
  tier: Tier,
  requirements: OpenRouterRequirements,
  roster: readonly AgentConfig[],
  catalog: readonly ModelOption[],
  enabledIds: readonly string[],
): readonly AgentConfig[] {
  const ids = TIERS.map((entry) => entry.id)
  const at = ids.indexOf(tier)
  const order = [...ids.slice(at), ...ids.slice(0, at).reverse()]
  const candidates = order.flatMap((wanted) =>
    roster
      .filter((entry) => entry.provider === 'openrouter' && (entry.tier ?? 'standard') === wanted)
      .flatMap((entry): readonly AgentConfig[] => {
        const option = catalog.find((known) => known.model === entry.model)
        if (!option || !enabledIds.includes(entry.model)) return []
        if (openRouterIssues(option.openrouter, requirements).length > 0) return []
        const label = option.label || entry.label || entry.model
        return [{ provider: 'openrouter', model: entry.model, label, tier: wanted }]
      }),
  )
  return withoutRepeats(candidates)
}

// Exhaustion

/** Why a run has failed, as far as it decides what comes next. */
export interface AgentFailure {
  readonly kind:
    | 'not installed'
    | 'out of date'
    | 'no login'
    | 'usage limit'
    /** For some minutes: the provider has too much to do. */
    | 'busy'
    | 'unknown model'
    /** The weekly budget for hosted models. */
    | 'budget spent'
    /** The conversation has outgrown the model; each further message to it would fail in the same way. */
    | 'session full'
    /** A hook of the user's has refused the prompt or ended the work. Other programs lack that hook, but not its reason. */
    | 'refused by hook'
    /** The program can't work here, for a reason of its own. */
    | 'unavailable'
  /** Other models of the same subscription may still work. */
  readonly ofModel?: boolean
  /** When it is over, or null when nobody knows. */
  readonly until?: number | null
}

type FailureKind = AgentFailure['kind']

/** Everything was in order, but for the amount. */
export function isUsedUp(kind: FailureKind | undefined): boolean {
  return kind === 'usage limit' || kind === 'budget spent'
}

/** The quota that an agent draws on. */
export function exhaustionKey(agent: ModelChoice): string {
  if (agent.provider === 'openrouter') return modelExhaustionKey(agent)
  return isAgyClaudeModel(agent) ? 'gemini/claude' : agent.provider
}

function modelExhaustionKey({ provider, model }: ModelChoice): string {
  return `${provider}:${model}`
}

/** Every key that blocks an agent. */
function agentExhaustionKeys(agent: ModelChoice): readonly string[] {
  const keys = [exhaustionKey(agent), modelExhaustionKey(agent)]
  if (agent.provider === 'openrouter') keys.push('openrouter')
  return [...new Set(keys)]
}

/** What a failure of the agent blocks. */
export function failureExhaustionKey({ kind, ofModel }: AgentFailure, agent: ModelChoice): string {
  if (kind === 'budget spent') return 'openrouter'
  return ofModel ? modelExhaustionKey(agent) : exhaustionKey(agent)
}

interface Exhaustion {
  /** Null: for as long as the tracker lives. */
  readonly until: number | null
  readonly at: number
  readonly kind: FailureKind
  /** Only the usage figures say so, or what an earlier task was told; here the agent itself has not. */
  readonly fromFigures: boolean
}

/** What one task, chat turn or title run has found to be used up. */
export class ExhaustionTracker {
  readonly #entries = new Map<string, Exhaustion>()
  readonly #usedResets = new Set<string>()

  /** An exhaustion that still holds is only ever extended. */
  mark(key: string, until: number | null, now = Date.now(), kind: FailureKind = 'usage limit'): void {
    const known = this.#entries.get(key)
    if (known && !known.fromFigures && isActive(known, now)) {
      if (known.until === null || (until !== null && until <= known.until)) return
    }
    this.#entries.set(key, { until, at: now, kind, fromFigures: false })
  }

  /** A quota that was full before anybody asked. What the agents themselves say of it counts more. */
  noteFull(key: string, until: number | null, now = Date.now()): void {
    if (this.#entries.get(key)?.fromFigures === false) return
    this.#entries.set(key, { until, at: now, kind: 'usage limit', fromFigures: true })
  }

  has(key: string, now = Date.now()): boolean {
    const entry = this.#entries.get(key)
    return entry !== undefined && isActive(entry, now)
  }

  isExhausted(agent: ModelChoice, now = Date.now()): boolean {
    return agentExhaustionKeys(agent).some((key) => this.has(key, now))
  }

  /** Nothing that the agent itself has said speaks against it. Figures know nothing of usage that was bought beyond the limits. */
  mayHaveMore(agent: ModelChoice, now = Date.now()): boolean {
    const obstacles = agentExhaustionKeys(agent).flatMap((key) => this.#entries.get(key) ?? [])
    const active = obstacles.filter((entry) => isActive(entry, now))
    return active.length > 0 && active.every(({ fromFigures }) => fromFigures)
  }

  /** What keeps an agent from being tried, or has kept it last. */
  obstacle(agent: ModelChoice, now = Date.now()): Exhaustion | undefined {
    const known = agentExhaustionKeys(agent).flatMap((key) => this.#entries.get(key) ?? [])
    return known.find((entry) => isActive(entry, now)) ?? known[0]
  }

  /** One token for each limit of the agent that lay ahead when it was noted and has been reset since. */
  resetTokens(agent: ModelChoice, now = Date.now()): readonly string[] {
    return agentExhaustionKeys(agent).flatMap((key) => {
      const entry = this.#entries.get(key)
      if (!entry || entry.until === null || entry.until <= entry.at || entry.until > now) return []
      return [`${key}@${entry.until}`]
    })
  }

  wrappedFor(token: string): boolean {
    return this.#usedResets.has(token)
  }

  useResets(tokens: Iterable<string>): void {
    for (const token of tokens) this.#usedResets.add(token)
  }
}

function isActive({ until }: Exhaustion, now: number): boolean {
  return until === null || until > now
}

// Walking a chain

interface FallbackPick {
  readonly index: number
  /** The pick goes back to an earlier entry whose usage limit has been reset. */
  readonly wrapped: boolean
}

/** Where to begin. When nobody is free, one tries all the same: first of all one that may have more usage than the figures say. */
export function firstFallbackIndex(
  chain: readonly AgentConfig[],
  tracker: ExhaustionTracker,
  now = Date.now(),
): number {
  const free = chain.findIndex((agent) => !tracker.isExhausted(agent, now))
  return free === -1
    ? Math.max(
        0,
        chain.findIndex((agent) => tracker.mayHaveMore(agent, now)),
      )
    : free
}

/**
 * Where to go on after the entry at `current` has failed; its failure must be in the tracker already.
 * A subscription ahead wins; before a paid hosted model, or another model of a subscription that was tried already, one
 * behind that has been reset gets one more turn. Before nobody is left, those try that were passed over for their usage
 * figures alone.
 */
export function nextFallbackIndex(
  chain: readonly AgentConfig[],
  tracker: ExhaustionTracker,
  current: number,
  now = Date.now(),
  skip: (agent: AgentConfig) => boolean = () => false,
): FallbackPick | null {
  const usable = (agent: AgentConfig): boolean => !skip(agent) && !tracker.isExhausted(agent, now)
  const ahead = chain.findIndex((agent, index) => index > current && usable(agent))
  const forward = chain[ahead]
  const behind = chain.slice(0, Math.max(0, current))
  const isBehind = behind.some((agent) => agent.provider === forward?.provider && usable(agent))
  if (forward && forward.provider !== 'openrouter' && !isBehind) return { index: ahead, wrapped: false }

  for (const [index, agent] of behind.entries()) {
    if (!usable(agent) || (forward && agent.provider === 'openrouter')) continue
    const tokens = tracker.resetTokens(agent, now)
    if (tokens.length === 0 || tokens.some((token) => tracker.wrappedFor(token))) continue
    tracker.useResets(tokens)
    return { index, wrapped: true }
  }
  const index = forward ? ahead : chain.findIndex((agent) => !skip(agent) && tracker.mayHaveMore(agent, now))
  return index === -1 ? null : { index, wrapped: false }
}
