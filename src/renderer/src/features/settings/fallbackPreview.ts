/*
 * Previews which models would take over for a role and words this for the settings page. The order
 * comes from the shared fallback logic; this code supplies the roster, the hosted candidates and
 * the rule for using OpenRouter.
 */
import { fallbackChain, roleFallbackPoolTier, selectOpenRouterFallbacks } from '../../../../shared/fallback.ts'
import { openRouterIssues } from '../../../../shared/openrouterIssues.ts'
import type { OpenRouterCatalog } from '../../../../shared/openrouterViews.ts'
import { inferredModelTier } from '../../../../shared/programs/index.ts'
import { TIERS } from '../../../../shared/settings.ts'
import type { AgentConfig, RoleDefaults, Tier } from '../../../../shared/types.ts'
import { isMigrated, type Roster } from './rosterEdits.ts'

/** What both roles need of a hosted model. */
export const ROLE_REQUIREMENTS = { structuredOutput: true }

export interface HostedModels {
  readonly hasKey: boolean
  readonly catalog: OpenRouterCatalog
}

/** Who stands in for a role's model, in the order in which a run would ask them. */
export function roleFallbacks(
  agent: AgentConfig,
  role: keyof RoleDefaults,
  workers: Roster,
  { hasKey, catalog }: HostedModels,
): readonly AgentConfig[] {
  const { models, enabled, migratedModels } = catalog
  // Takes both the catalog's fallback switch and a key; otherwise no hosted candidates are
  // offered.
  const paid = catalog.fallback && hasKey
  const candidates = (tier: Tier): readonly AgentConfig[] =>
    paid ? selectOpenRouterFallbacks(tier, ROLE_REQUIREMENTS, workers, models, enabled) : []
  // Migrated workers are taken out of the ordinary roster here and can come in only as hosted
  // candidates, behind the subscriptions.
  const chain = fallbackChain(agent, role, candidates, {
    workers: workers.filter((worker) => !isMigrated(worker, migratedModels)),
    // A single hosted model must also be enabled and meet the role requirements.
    canUseOpenRouter: (id) =>
      paid &&
      enabled.includes(id) &&
      openRouterIssues(models.find(({ model }) => model === id)?.openrouter, ROLE_REQUIREMENTS).length === 0,
    pinned: true,
  })
  // The first is the role's own model, which doesn't stand in for itself.
  return chain.slice(1)
}

/** From which tier of the roster they come. */
export function poolNote(agent: AgentConfig, role: keyof RoleDefaults): string {
  const tier = roleFallbackPoolTier(agent, role)
  const note = `Fallback tier: ${TIERS.find(({ id }) => id === tier)?.title ?? tier}`
  if (role === 'orchestrator') return note
  // A reviewer on Sonnet 5.5 reads "Standard (inferred from model)"; one whose model tells no tier
  // reads "(default)".
  return `${note} (${inferredModelTier(agent) ? 'inferred from model' : 'default'})`
}

/**
 * An empty label falls back to the model name too.
 */
export function formatAgent({ provider, model, label }: AgentConfig): string {
  return `${label || model}${provider === 'openrouter' ? ' (OpenRouter)' : ''}`
}
