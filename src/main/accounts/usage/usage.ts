import { askEachProgram, forEachProgram } from '../../../shared/programs/index.ts'
import type { SubscriptionProvider, SubscriptionUsage, SubscriptionUsageReport } from '../../../shared/types.ts'
import { activeAccountId } from '../store.ts'
import { claudeFallback, keepRateLimitEvent } from '../programs/claudeUsage.ts'
import { PROGRAM_ACCOUNTS } from '../programs/index.ts'
import { base, isRecent } from './records.ts'

const REUSE_MS = 60_000

interface UsageOptions {
  readonly force?: boolean
  /** With `force`: an answer younger than this, in milliseconds, is still good enough. */
  readonly minAge?: number
}

type Fetchers = Readonly<Record<SubscriptionProvider, () => Promise<SubscriptionUsage>>>

const programs: Fetchers = forEachProgram((provider) => () => PROGRAM_ACCOUNTS[provider].usage())

let cached: { readonly report: SubscriptionUsageReport; readonly at: number } | undefined
let running = new Map<SubscriptionProvider, Promise<SubscriptionUsage>>()
/** Rises with every change of accounts: what was asked before it is not kept. */
let generation = 0

/** How much of each subscription is used. Never fails; asks each provider once at a time. */
export async function getSubscriptionUsage(
  { force = false, minAge = 0 }: UsageOptions = {},
  fetchers: Fetchers = programs,
  now: () => number = Date.now,
): Promise<SubscriptionUsageReport> {
  if (cached && isRecent(cached.at, force ? minAge : REUSE_MS, now())) return cached.report
  const asked = generation
  const report = await askEachProgram((provider) => fetchOnce(provider, fetchers))
  if (asked === generation) cached = { report, at: now() }
  return report
}

/** The accounts have changed: the next request asks anew. */
export function invalidateUsageCache(): void {
  generation++
  cached = undefined
  running = new Map()
}

/** Keeps what a running Claude Code session tells about its limits, and shows it at once. */
export function recordClaudeRateLimitEvent(info: unknown, accountId?: string): void {
  const now = Date.now()
  const active = activeAccountId('claude')
  const account = accountId ?? active
  if (!keepRateLimitEvent(info, account, now) || !cached || account !== active) return
  const shown = cached.report.claude
  if (shown.status === 'error') return
  const start = { ...base('claude', now), ...(shown.plan === undefined ? {} : { plan: shown.plan }) }
  cached = { ...cached, report: { ...cached.report, claude: claudeFallback(start, account, now, 'fresh') } }
}

function fetchOnce(provider: SubscriptionProvider, fetchers: Fetchers): Promise<SubscriptionUsage> {
  const flights = running
  const current = flights.get(provider)
  if (current) return current
  const flight = fetchers[provider]()
    .catch((error: unknown): SubscriptionUsage => {
      console.warn(`Could not read the usage of ${provider}`, error)
      return { ...base(provider), status: 'error', message: 'Unexpected error' }
    })
    .finally(() => flights.delete(provider))
  flights.set(provider, flight)
  return flight
}
