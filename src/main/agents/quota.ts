import { SUBSCRIPTION_ORDER } from '../../shared/programs/index.ts'
import type { SubscriptionUsage, SubscriptionUsageReport, UsageWindow } from '../../shared/types.ts'
import { within } from '../../shared/within.ts'
import { getSubscriptionUsage } from '../accounts/usage/usage.ts'

/** A quota pool that is used up: a provider's, or "gemini/claude" for the Claude models of Antigravity. */
export interface QuotaExhaustion {
  readonly key: string
  readonly resetsAt: number | null
}

/** How long a run waits for the usage figures at most. */
const LIMIT_MS = 1500

type Windows = Pick<SubscriptionUsage, 'fiveHour' | 'weekly'>

function fullWindows({ fiveHour, weekly }: Windows): readonly UsageWindow[] {
  return [fiveHour, weekly].filter((window) => window !== null).filter(({ usedPercent }) => usedPercent >= 100)
}

function latestReset(windows: readonly UsageWindow[]): number | null {
  const resets = windows.map(({ resetsAt }) => resetsAt).filter((at) => at !== null)
  return resets.length === windows.length && resets.length > 0 ? Math.max(...resets) : null
}

/** The quota pools that the figures show as used up. */
export function quotaExhaustedUntil(usage: SubscriptionUsageReport | null, now: number): readonly QuotaExhaustion[] {
  if (!usage) return []
  const exhausted = (key: string, pool: Windows | undefined): readonly QuotaExhaustion[] => {
    const blocking = pool ? fullWindows(pool).filter(({ resetsAt }) => resetsAt === null || resetsAt > now) : []
    return blocking.length === 0 ? [] : [{ key, resetsAt: latestReset(blocking) }]
  }
  return SUBSCRIPTION_ORDER.map((provider) => usage[provider])
    .filter(({ status }) => status === 'ok')
    .flatMap((entry) => [
      ...exhausted(entry.provider, entry),
      ...(entry.provider === 'gemini' ? exhausted('gemini/claude', claudePool(entry)) : []),
    ])
}

function claudePool({ quotaGroups = [] }: SubscriptionUsage): Windows | undefined {
  return quotaGroups.find((group) => group.id === 'claude' && fullWindows(group).length > 0)
}

/** When the first of the given pools is free again, or null when none tells. */
export function quotaResetAt(
  usage: SubscriptionUsageReport | null,
  keys: readonly string[],
  now: number,
): number | null {
  if (!usage) return null
  const resets = keys.flatMap((key) => {
    const provider = SUBSCRIPTION_ORDER.find((name) => name === (key === 'gemini/claude' ? 'gemini' : key))
    const entry = provider && usage[provider]
    if (entry?.status !== 'ok') return []
    const windows = fullWindows((key === 'gemini/claude' ? claudePool(entry) : entry) ?? NO_WINDOWS)
    const ahead = windows.every(({ resetsAt }) => resetsAt !== null && resetsAt > now)
    const reset = ahead ? latestReset(windows) : null
    return reset === null ? [] : [reset]
  })
  return resets.length === 0 ? null : Math.min(...resets)
}

const NO_WINDOWS: Windows = { fiveHour: null, weekly: null }

export async function cachedQuotaExhausted(): Promise<readonly QuotaExhaustion[]> {
  return quotaExhaustedUntil(await usageInTime(), Date.now())
}

export async function cachedQuotaResetAt(keys: readonly string[]): Promise<number | null> {
  return quotaResetAt(await usageInTime(), keys, Date.now())
}

/** The usage figures, or nothing when they take too long; a late answer still fills the cache for the next asker. */
async function usageInTime(): Promise<SubscriptionUsageReport | null> {
  try {
    return (await within(LIMIT_MS, getSubscriptionUsage())) ?? null
  } catch (error) {
    console.warn('Could not read the subscription usage', error)
    return null
  }
}
