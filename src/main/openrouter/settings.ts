import * as z from 'zod'
import { selectOpenRouterFallbacks } from '../../shared/fallback.ts'
import type { NO_HOSTED_MODEL } from '../../shared/noAgentTool.ts'
import { openRouterIssues, type OpenRouterRequirements } from '../../shared/openrouterIssues.ts'
import type { AgentConfig, ModelOption, Tier } from '../../shared/types.ts'
import { setting, writeSetting } from '../db/settings.ts'
import { getGlobalWorkers } from '../db/workers.ts'
import { cachedModels } from './catalog.ts'
import { MODEL_ID } from './catalogParsing.ts'
import { changed, credentials } from './connection.ts'

const ENABLED = 'openrouter.enabledModels'
const FALLBACK = 'openrouter.fallbackEnabled'
const MAX_ENABLED = 500

const selection = z.strictObject({ models: z.array(z.string().regex(MODEL_ID)).max(MAX_ENABLED) })
const fallbackSwitch = z.strictObject({ enabled: z.boolean() })

/** The models that the user has chosen, in the user's order. Some may have left the catalog. */
export function enabledModelIds(): readonly string[] {
  const stored = readable<unknown>(ENABLED, [])
  const ids = Array.isArray(stored) ? (stored as readonly unknown[]) : []
  return [...new Set(ids.filter((id): id is string => typeof id === 'string' && MODEL_ID.test(id)))]
}

export function enabledCatalogModels(): readonly ModelOption[] {
  const models = new Map(cachedModels().map((entry) => [entry.model, entry]))
  return enabledModelIds().flatMap((id) => models.get(id) ?? [])
}

export function setEnabledModels(input: unknown): { readonly enabled: readonly string[] } {
  const parsed = selection.safeParse(input)
  if (!parsed.success) throw new Error('Invalid OpenRouter model selection.')
  const enabled = [...new Set(parsed.data.models)]
  writeSetting(ENABLED, enabled)
  changed()
  return { enabled }
}

/** Whether paid models may step in for subscriptions. */
export function fallbackEnabled(): boolean {
  return readable<unknown>(FALLBACK, true) !== false
}

export function setFallbackEnabled(input: unknown): { readonly fallback: boolean } {
  const parsed = fallbackSwitch.safeParse(input)
  if (!parsed.success) throw new Error('Invalid OpenRouter fallback setting.')
  writeSetting(FALLBACK, parsed.data.enabled)
  changed()
  return { fallback: parsed.data.enabled }
}

/** The tier of each enabled model that stands in the worker roster. */
export function modelTiers(): Readonly<Record<string, Tier>> {
  const roster = getGlobalWorkers().filter((entry) => entry.provider === 'openrouter')
  return Object.fromEntries(
    enabledModelIds().flatMap((id) => {
      const entry = roster.find(({ model }) => model === id)
      return entry ? [[id, entry.tier ?? 'standard']] : []
    }),
  )
}

export function canUseOpenRouterModel(model: string, requirements: OpenRouterRequirements): boolean {
  if (!mayStepIn() || !enabledModelIds().includes(model)) return false
  const entry = cachedModels().find((known) => known.model === model)
  return entry !== undefined && openRouterIssues(entry.openrouter, requirements).length === 0
}

/** Whether enabled models could do it if there were no pictures to look at. */
export function onlyImagesAreTooMuch(requirements: OpenRouterRequirements): boolean {
  const lesser = { ...requirements, imageInput: false }
  return requirements.imageInput === true && enabledModelIds().some((model) => canUseOpenRouterModel(model, lesser))
}

/** Why none of the enabled models has stepped in. */
export function whyUnusable(): keyof typeof NO_HOSTED_MODEL {
  if (!hasKey()) return 'key'
  if (!fallbackEnabled()) return 'permission'
  return Object.keys(modelTiers()).length === 0 ? 'tier' : 'ability'
}

export function openRouterFallbacks(tier: Tier, requirements: OpenRouterRequirements): readonly AgentConfig[] {
  if (!mayStepIn()) return []
  return selectOpenRouterFallbacks(tier, requirements, getGlobalWorkers(), cachedModels(), enabledModelIds())
}

function mayStepIn(): boolean {
  return fallbackEnabled() && hasKey()
}

/** Asks no keychain: this is looked up for every run. */
function hasKey(): boolean {
  try {
    return credentials().active !== null
  } catch {
    return false
  }
}

/** A value that can't be read must not keep agents from running. */
function readable<T>(key: string, fallback: T): T {
  try {
    return setting(key, fallback)
  } catch {
    return fallback
  }
}
