import type { AgentRole, ModelOption } from '../../../../shared/types.ts'

export const ROLE_TITLE: Readonly<Record<AgentRole, string>> = {
  orchestrator: 'Orchestrator',
  worker: 'Worker',
  reviewer: 'Reviewer',
  imageGenerator: 'Image generator',
}

/** What people call a model; its id when nobody knows it any more. */
export function modelLabel(models: readonly ModelOption[], model: string): string {
  return models.find((option) => option.model === model)?.label ?? model
}
