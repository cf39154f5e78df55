import type { OpenRouterRequirements } from '../../shared/openrouterIssues.ts'
import type { AgentConfig, ModelOption, Tier } from '../../shared/types.ts'

// Hosted models can't be used yet: there is no place for a key, and so no model is enabled.

export function enabledCatalogModels(): readonly ModelOption[] {
  return []
}

export function openRouterFallbacks(_tier: Tier, _requirements: OpenRouterRequirements): readonly AgentConfig[] {
  return []
}

export function canUseOpenRouterModel(_model: string, _requirements: OpenRouterRequirements): boolean {
  return false
}
