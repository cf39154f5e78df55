import { fallbackChain } from '../../shared/fallback.ts'
import { NO_AGENT_TOOL, NO_HOSTED_MODEL, NO_PICTURE_READER } from '../../shared/noAgentTool.ts'
import type { OpenRouterRequirements } from '../../shared/openrouterIssues.ts'
import { PROGRAMS } from '../../shared/programs/index.ts'
import type { AgentConfig, AgentRole, Project } from '../../shared/types.ts'
import { findProgram } from '../base/findProgram.ts'
import { resolveWorkers } from '../db/workers.ts'
import { enabledModelIds, onlyImagesAreTooMuch, whyUnusable } from '../openrouter/settings.ts'

/** Looks anew each time: the user may install or remove a program at any moment. */
export function isInstalled({ provider }: AgentConfig): boolean {
  return provider === 'openrouter' || findProgram(PROGRAMS[provider].command) !== null
}

/** Those of a chain that can be started. Most people have one program: the others are neither tried nor named. */
export function installedAgents(
  chain: readonly AgentConfig[],
  requirements: OpenRouterRequirements,
): readonly AgentConfig[] {
  const installed = chain.filter(isInstalled)
  if (installed.length > 0) return installed
  if (onlyImagesAreTooMuch(requirements)) throw new Error(NO_PICTURE_READER)
  throw new Error(enabledModelIds().length > 0 ? NO_HOSTED_MODEL[whyUnusable()] : NO_AGENT_TOOL)
}

/** The project as it can be worked on here: in place of an agent whose program is missing stands another program's. */
export function withInstalledAgents(project: Project): Project {
  const { agents } = project.settings
  const workers = resolveWorkers(agents.workers)
  const inPlaceOf = (agent: AgentConfig, role: AgentRole): AgentConfig => {
    if (isInstalled(agent)) return agent
    const chain = fallbackChain(agent, role, () => [], { workers, canUseOpenRouter: () => false })
    return chain.find(isInstalled) ?? agent
  }
  const roster = workers.map((worker) => inPlaceOf(worker, 'worker'))
  const isFirst = ({ provider, model, tier }: AgentConfig, index: number): boolean =>
    index === roster.findIndex((other) => other.provider === provider && other.model === model && other.tier === tier)
  return {
    ...project,
    settings: {
      ...project.settings,
      agents: {
        orchestrator: inPlaceOf(agents.orchestrator, 'orchestrator'),
        workers: roster.filter(isFirst),
        reviewer: inPlaceOf(agents.reviewer, 'reviewer'),
        imageGenerator: inPlaceOf(agents.imageGenerator, 'imageGenerator'),
      },
    },
  }
}
