/*
 * Derives an agent's comparison key and the names shown for agents and their roles.
 */
import type { AgentConfig, AgentRole } from '../../shared/types.ts'

/** Two choices with the same key are the same agent. */
export function agentKey({ provider, model }: AgentConfig): string {
  return `${provider}:${model}`
}

/**
 * An empty label counts as missing, so the model name is shown instead.
 */
export function label(agent: AgentConfig): string {
  return agent.label || agent.model
}

const ROLE_TITLES: Readonly<Record<AgentRole, string>> = {
  orchestrator: 'Orchestrator',
  worker: 'Worker',
  reviewer: 'Reviewer',
  imageGenerator: 'Image',
}

export function roleTitle(role: AgentRole): string {
  return ROLE_TITLES[role]
}
