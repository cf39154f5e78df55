import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../../shared/settings.ts'
import type { AgentConfig, RoleDefaults } from '../../../../shared/types.ts'
import { formatAgent, poolNote, roleFallbacks, type HostedModels } from './fallbackPreview.ts'

/**
 * The real defaults: a change to the default models or their order has to be followed in HARD and
 * STANDARD.
 */
const { workers, orchestrator } = DEFAULT_SETTINGS.agents
const SONNET: AgentConfig = { provider: 'claude', model: 'claude-sonnet-5-5', label: 'Sonnet 5.5' }
const MIXTURE: AgentConfig = { provider: 'openrouter', model: 'mixture', label: 'Mixture' }
const HARD = ['Opus 5.5', 'Sol 6.1', 'Gemini 4 Neon (High)', 'Composer 2.5']
const STANDARD = ['Sonnet 5.5', 'Terra 6.1', 'Gemini 4 Neon (Medium)', 'Grok 4.7 (High)']

/**
 * Just enough hosted details for the model to meet the role requirements.
 */
const limits = { contextLength: 1000, maxCompletionTokens: null, pricing: {} }
const abilities = {
  inputModalities: ['text'],
  outputModalities: ['text'],
  supportedParameters: ['tools', 'structured_outputs'],
}
const catalog = {
  models: [{ ...MIXTURE, label: 'Mixture', openrouter: { ...limits, ...abilities } }],
  enabled: ['mixture'],
  tiers: {},
  fallback: true,
  migratedModels: ['mixture'],
}
/**
 * The same catalog with and without a key, so only the key decides whether Mixture appears.
 */
const WITHOUT_KEY: HostedModels = { hasKey: false, catalog }
const WITH_KEY: HostedModels = { hasKey: true, catalog }

/**
 * Role, its agent, hosted models, tier note and expected chain. The slices leave out the model
 * that the role itself uses.
 */
const CASES: readonly (readonly [keyof RoleDefaults, AgentConfig, HostedModels, string, readonly string[]])[] = [
  ['orchestrator', orchestrator, WITHOUT_KEY, 'Hard', [...HARD.slice(1), ...STANDARD]],
  ['reviewer', orchestrator, WITHOUT_KEY, 'Hard (inferred from model)', [...HARD.slice(1), ...STANDARD]],
  ['reviewer', SONNET, WITHOUT_KEY, 'Standard (inferred from model)', [...STANDARD.slice(1), ...HARD]],
  ['reviewer', MIXTURE, WITHOUT_KEY, 'Standard (default)', ['Sonnet 5.5', ...HARD]],
  // Taken over from older settings, it waits behind all subscriptions.
  ['orchestrator', orchestrator, WITH_KEY, 'Hard', [...HARD.slice(1), ...STANDARD, 'Mixture (OpenRouter)']],
]

test.each(CASES)('who stands in for the %s', (role, agent, hosted, tier, fallbacks) => {
  expect(poolNote(agent, role)).toBe(`Fallback tier: ${tier}`)
  // MIXTURE carries no tier and is listed as migrated.
  expect(roleFallbacks(agent, role, [...workers, MIXTURE], hosted).map(formatAgent)).toEqual(fallbacks)
})
