import { standIn, SUBSCRIPTION_ORDER } from '../../../../shared/programs/index.ts'
import type { AgentConfig, ModelOption, Tier } from '../../../../shared/types.ts'

export type Roster = readonly AgentConfig[]

/** A model of a tier, and where it stands in the whole roster. */
export interface TierEntry {
  readonly agent: AgentConfig
  readonly index: number
  /** Taken over from older settings: it waits behind the subscriptions until the user gives it a place. */
  readonly migrated: boolean
}

/** The models of one tier, the first choice first. */
export function tierEntries(roster: Roster, tier: Tier, migratedModels: readonly string[]): readonly TierEntry[] {
  return roster
    .map((agent, index) => ({ agent, index, migrated: isMigrated(agent, migratedModels) }))
    .filter(({ agent }) => (agent.tier ?? 'standard') === tier)
}

export function isMigrated({ provider, model }: AgentConfig, migratedModels: readonly string[]): boolean {
  return provider === 'openrouter' && migratedModels.includes(model)
}

/** What lies between the two, of other tiers, stays where it is. */
export function swapped(roster: Roster, a: number, b: number): Roster {
  const first = roster[a]
  const second = roster[b]
  return first && second ? roster.with(a, second).with(b, first) : roster
}

/** A new model goes before those that wait behind the subscriptions. */
export function withAdded(roster: Roster, entries: readonly TierEntry[], agent: AgentConfig): Roster {
  const before = entries.find(({ migrated }) => migrated)?.index ?? roster.length
  return roster.toSpliced(before, 0, agent)
}

/** The next subscription's model for the tier, then a hosted one that can work, then the first again. */
export function nextModelForTier(
  tier: Tier,
  entries: readonly TierEntry[],
  models: readonly ModelOption[],
): AgentConfig {
  const isNew = ({ provider, model }: Pick<AgentConfig, 'provider' | 'model'>): boolean =>
    !entries.some(({ agent }) => agent.provider === provider && agent.model === model)
  const known = SUBSCRIPTION_ORDER.map((provider) => standIn(provider, tier))
  const hosted = models.find(
    (option) =>
      option.provider === 'openrouter' && option.openrouter?.supportedParameters.includes('tools') && isNew(option),
  )
  const next = known.find(isNew) ?? hosted ?? standIn('claude', tier)
  return { provider: next.provider, model: next.model, tier, ...(next.label && { label: next.label }) }
}
