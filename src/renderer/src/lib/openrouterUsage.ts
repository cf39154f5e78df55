import type { OpenRouterBudget } from '../../../shared/openrouterViews.ts'

export function isExhausted({ limitUsd, remainingUsd }: OpenRouterBudget): boolean {
  return remainingUsd === 0 || limitUsd === 0
}

/** The billed part of the weekly limit, 0 to 100; null without a limit. */
export function budgetPercent({ limitUsd, spentUsd }: OpenRouterBudget): number | null {
  if (limitUsd === null) return null
  return limitUsd === 0 ? 100 : Math.min(100, Math.max(0, (spentUsd / limitUsd) * 100))
}

export function formatUsd(amount: number): string {
  return `$${amount.toFixed(amount > 0 && amount < 0.01 ? 4 : 2)}`
}
