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

/** A time stamp as epoch milliseconds, whether it counts seconds or milliseconds itself. */
export function timeOfStamp(value: unknown): number | null {
  const stamp = numberOf(value)
  if (stamp === undefined) return null
  return stamp < 1_000_000_000_000 ? stamp * 1000 : stamp
}

/** Whether something happened within the last `limit` milliseconds. What lies ahead was noted while the clock was wrong. */
export function isRecent(at: number, limit: number, now: number): boolean {
  return at <= now + CLOCK_TOLERANCE_MS && now - at < limit
}

/** Requests go on for some seconds with the time of their beginning. */
const CLOCK_TOLERANCE_MS = 60_000

function labelOf(provider: SubscriptionProvider): string | undefined {
  try {
    return activeAccountLabel(provider)
  } catch {
    return undefined
  }
}
