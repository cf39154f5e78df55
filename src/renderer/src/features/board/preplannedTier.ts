import { isRecord } from '../../../../shared/json.ts'
import { TIERS, type Tier } from '../../../../shared/settings.ts'
import type { Task } from '../../../../shared/types.ts'

/** The tier of a task that was planned before it starts, as the parts of a split task are. */
export function preplannedTier({ mode, repo, dispatchPlan }: Task): Tier | null {
  if (mode === 'plan' || repo || !isRecord(dispatchPlan) || !Array.isArray(dispatchPlan['assignments'])) return null
  const [assignment, ...more] = dispatchPlan['assignments'] as readonly unknown[]
  if (more.length > 0 || !isRecord(assignment)) return null
  return TIERS.find(({ id }) => id === assignment['tier'])?.id ?? null
}
