import { numberOf, present } from '../../../shared/json.ts'
import type { SubscriptionProvider, SubscriptionUsage, UsageWindow } from '../../../shared/types.ts'
import { activeAccountLabel } from '../store.ts'

export const NOT_LOGGED_IN = 'Not logged in — log in in Settings → Subscriptions'
export const LOGIN_EXPIRED = 'Login expired — log in again in Settings → Subscriptions'

/** How a provider's endpoint is asked; tests hand in their own. */
export type Transport = typeof fetch

/** What every reading starts from: nothing to show yet. */
export function base(provider: SubscriptionProvider, now = Date.now()): SubscriptionUsage {
  return {
    provider,
    status: 'unavailable',
    fiveHour: null,
    weekly: null,
    fetchedAt: now,
    ...present({ accountLabel: labelOf(provider) }),
  }
}

export function clampPercent(value: number): number {
  return Math.min(100, Math.max(0, value))
}

/** A window that has reset meanwhile is empty, and when it resets next is unknown. */
export function refreshWindow(window: UsageWindow | null, now: number): UsageWindow | null {
  const over = window !== null && window.resetsAt !== null && window.resetsAt <= now
  return over ? { ...window, usedPercent: 0, resetsAt: null } : window
}

/** A date text as epoch milliseconds. */
export function timeOf(value: unknown): number | null {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return Number.isNaN(time) ? null : time
}

/** Seconds since the epoch as milliseconds. */
export function timeOfSeconds(value: unknown): number | null {
  const seconds = numberOf(value)
  return seconds === undefined ? null : seconds * 1000
}

function labelOf(provider: SubscriptionProvider): string | undefined {
  try {
    return activeAccountLabel(provider)
  } catch {
    return undefined
  }
}
