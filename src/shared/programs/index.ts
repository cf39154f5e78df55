import { present } from '../json.ts'
import type { AgentConfig, AgentProvider, Tier } from '../settings.ts'
import type { ModelOption } from '../types.ts'
import { antigravity } from './antigravity.ts'
import { claude } from './claude.ts'
import { codex } from './codex.ts'
import { cursor } from './cursor.ts'
import { hosted } from './hosted.ts'
import type { AdapterCapabilities, AgentProgram, AgentRuntime } from './program.ts'

/** The agent programs under the names that stored data has for them, in the order in which fallback walks across them. */
const programs = { claude, codex, gemini: antigravity, cursor }

export type SubscriptionProvider = keyof typeof programs

export const PROGRAMS: Readonly<Record<SubscriptionProvider, AgentProgram>> = programs

export const SUBSCRIPTION_ORDER = Object.keys(programs) as readonly SubscriptionProvider[]

/** One value for each program. */
export function forEachProgram<Value>(
  valueOf: (provider: SubscriptionProvider) => Value,
): Readonly<Record<SubscriptionProvider, Value>> {
  return Object.fromEntries(SUBSCRIPTION_ORDER.map((provider) => [provider, valueOf(provider)])) as Readonly<
    Record<SubscriptionProvider, Value>
  >
}

export async function askEachProgram<Value>(
  ask: (provider: SubscriptionProvider) => Promise<Value>,
): Promise<Readonly<Record<SubscriptionProvider, Value>>> {
  const answers = await Promise.all(SUBSCRIPTION_ORDER.map(ask))
  return forEachProgram((provider) => answers[SUBSCRIPTION_ORDER.indexOf(provider)]!)
}

export const AGENT_RUNTIMES: Readonly<Record<AgentProvider, AgentRuntime>> = { ...programs, openrouter: hosted }

export function adapterCapabilities(provider: AgentProvider): AdapterCapabilities {
  return AGENT_RUNTIMES[provider].capabilities
}

/** The models that the user can choose without the program's help. */
export function builtInModels(provider: SubscriptionProvider): readonly ModelOption[] {
  return Object.entries(PROGRAMS[provider].models).map(([model, { label, description }]) => ({
    provider,
    model,
    label,
    ...present({ description }),
  }))
}

/** The program's model that stands in for another program's of the same tier. */
export function standIn(provider: SubscriptionProvider, tier: Tier): AgentConfig & { readonly label: string } {
  const { models, standIns } = PROGRAMS[provider]
  const model = standIns[tier]
  const { label, shortLabel = label } = models[model]!
  return { provider, model, label: shortLabel }
}

const MODEL_TIERS = new Map<string, Tier>(
  SUBSCRIPTION_ORDER.flatMap((provider) =>
    Object.entries(PROGRAMS[provider].models).map(([model, { tier }]) => [`${provider}:${model}`, tier]),
  ),
)

/** How capable a built-in model is; null for any other. */
export function inferredModelTier({ provider, model }: Pick<AgentConfig, 'provider' | 'model'>): Tier | null {
  return MODEL_TIERS.get(`${provider}:${model}`) ?? null
}
