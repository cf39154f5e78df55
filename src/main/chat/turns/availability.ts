import { fallbackChain } from '../../../shared/fallback.ts'
import type { OpenRouterRequirements } from '../../../shared/openrouterIssues.ts'
import { errorText } from '../../../shared/texts.ts'
import type { AgentConfig, AgentProvider, Project } from '../../../shared/types.ts'
import {
  type DetectedRuntime,
  detectCliVersion,
  guardCompatibility,
  guardUnavailableMessage,
} from '../../agentGuard/admission.ts'
import { resolveWorkers } from '../../db/workers.ts'
import { canUseOpenRouterModel, openRouterFallbacks } from '../../openrouter/settings.ts'

export type AgentModeAvailability =
  { readonly available: true } | { readonly available: false; readonly reason: string }

/** Probing starts every installed tool once. */
const KEPT_MS = 300_000

interface KnownAnswer {
  /** Those whom it is about. */
  readonly chain: string
  readonly at: number
  readonly answer: Promise<AgentModeAvailability>
}

const answers = new Map<string, KnownAnswer>()

export function chatAgent({ settings }: Project): AgentConfig {
  return settings.chatAgent ?? settings.agents.orchestrator
}

/** Everybody who may answer in the project's chat, in the order of preference. */
export function chatAgentChain(project: Project, requirements: OpenRouterRequirements): readonly AgentConfig[] {
  return fallbackChain(chatAgent(project), 'orchestrator', (tier) => openRouterFallbacks(tier, requirements), {
    workers: resolveWorkers(project.settings.agents.workers),
    canUseOpenRouter: (model) => canUseOpenRouterModel(model, requirements),
    pinned: true,
  })
}

interface Admission {
  readonly admitted: readonly AgentConfig[]
  /** As the guard wants to know it. */
  readonly cliVersions: ReadonlyMap<AgentProvider, string>
  /** For the user, when nobody is admitted. */
  readonly refusal: string
}

/** Who of a chain may act in Agent mode. Each tool is asked once, all of them at the same time. */
export async function admitAgents(chain: readonly AgentConfig[]): Promise<Admission> {
  const providers = [...new Set(chain.map(({ provider }) => provider))]
  const detect = async (provider: AgentProvider): Promise<DetectedRuntime> => ({
    provider,
    cliVersion: await detectCliVersion(provider),
  })
  const runtimes = await Promise.all(providers.map(detect))
  const cliVersions = new Map(
    runtimes.flatMap(({ provider, cliVersion }) => {
      const entry = cliVersion === undefined ? undefined : guardCompatibility(provider, cliVersion, 'agent')
      return entry ? [[provider, entry.cliVersion] as const] : []
    }),
  )
  return {
    admitted: chain.filter(({ provider }) => cliVersions.has(provider)),
    cliVersions,
    refusal: guardUnavailableMessage(runtimes),
  }
}

/**
 * Whether anybody could act in the project's chat; never fails. The window asks again with every request to a hosted
 * model, and no tool may be started for that.
 */
export function agentModeAvailability(project: Project): Promise<AgentModeAvailability> {
  let agents: readonly AgentConfig[]
  try {
    agents = chatAgentChain(project, { structuredOutput: true, imageInput: false })
  } catch (error) {
    return Promise.resolve(unknown(error))
  }
  const now = performance.now()
  const chain = JSON.stringify(agents)
  const known = answers.get(project.id)
  if (known?.chain === chain && now - known.at < KEPT_MS) return known.answer
  const answer = findOut(agents).catch(unknown)
  answers.set(project.id, { chain, at: now, answer })
  return answer
}

export function resetAgentAvailabilityCache(): void {
  answers.clear()
}

async function findOut(chain: readonly AgentConfig[]): Promise<AgentModeAvailability> {
  const { admitted, refusal } = await admitAgents(chain)
  return admitted.length > 0 ? { available: true } : { available: false, reason: refusal }
}

function unknown(error: unknown): AgentModeAvailability {
  return { available: false, reason: `Agent mode availability could not be determined: ${errorText(error)}` }
}
