/*
 * Declares read-only shapes, with no logic of their own, for three sides of OpenRouter use: the
 * connection, the weekly budget and the model catalog.
 */
import type { ModelOption, Tier } from './types.ts'

export interface OpenRouterConnection {
  readonly hasKey: boolean
  readonly secureStorage: boolean
  readonly status: 'missing' | 'unavailable' | 'untested' | 'ok' | 'invalid'
  readonly catalogStatus: 'ready' | 'unavailable'
  readonly message?: string
}

/** The weekly budget in US dollars; null means unlimited. */
export interface OpenRouterBudget {
  /**
   * A limit of 0 is a number and not unlimited, so test for null rather than for falsiness.
   */
  readonly limitUsd: number | null
  readonly spentUsd: number
  readonly reservedUsd: number
  readonly remainingUsd: number | null
  readonly weekStartsAt: number
  readonly resetsAt: number
  readonly pendingRequests: number
  readonly priorReservedUsd: number
}

export interface OpenRouterCatalog {
  readonly models: readonly ModelOption[]
  readonly enabled: readonly string[]
  readonly tiers: Readonly<Record<string, Tier>>
  readonly fallback: boolean
  readonly migratedModels: readonly string[]
}
