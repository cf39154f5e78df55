import { asRecord, isRecord, type JsonRecord, listOf, numberOf, present, textOf } from '../../../shared/json.ts'
import type { SubscriptionUsage, UsageResets, UsageWindow } from '../../../shared/types.ts'
import { detectCliVersion } from '../../agentGuard/admission.ts'
import { abortableFetch } from '../../base/abortableFetch.ts'
import type { ClaudeLogin } from './claudeKeychain.ts'
import { claudeCredentials } from './claudeLogin.ts'
import { accountConfigDir, activeAccountId } from '../store.ts'
import { freshestSnapshot, keepSnapshot, snapshotsOf } from './claudeSnapshots.ts'
import {
  base,
  clampPercent,
  isRecent,
  LOGIN_EXPIRED,
  NOT_LOGGED_IN,
  refreshWindow,
  timeOf,
  timeOfStamp,
  type Transport,
} from '../usage/records.ts'

/** The login's token goes to this address and to no other. */
const ENDPOINT = 'https://api.anthropic.com/api/oauth/usage?cedar_ember=1&skip_spend=1'

const MIN_GAP_MS = 60_000
const RETRY_BASE_MS = 60_000
const RETRY_MAX_MS = 900_000
const TRANSIENT_BACKOFF_MS = 30_000
const REQUEST_TIMEOUT_MS = 8000
/** Nothing but the button asks again. */
const LOCKED = 'Keychain locked — press Refresh usage'
const FALLBACK_VERSION = '2.1.329'

type Reason = 'locked' | 'stale' | 'rate-limit' | 'error' | 'fresh'

interface Backoff {
  readonly since: number
  readonly nextAllowedAt: number
  /** Answers "too many requests" in a row. */
  readonly refusals: number
  readonly reason: 'rate-limit' | 'error'
}

const backoffs = new Map<string, Backoff>()
const answeredAt = new Map<string, number>()

export async function fetchClaude(transport: Transport = abortableFetch, now = Date.now()): Promise<SubscriptionUsage> {
  const account = activeAccountId('claude')
  const { login, uncertain } = await claudeCredentials(accountConfigDir(account) ?? undefined)
  const plan = present({ plan: textOf(login?.subscriptionType) })
  const start = { ...base('claude', now), ...plan }
  const shown = (reason: Reason, retryAt?: number): SubscriptionUsage =>
    claudeFallback(start, account, now, reason, retryAt)

  if (uncertain) return shown('locked')
  const state = tokenState(login, now)
  if (!login || state === 'missing') return { ...start, message: NOT_LOGGED_IN }
  if (state === 'expired') return { ...start, message: LOGIN_EXPIRED }
  // Only the program itself renews its token.
  if (state === 'stale') return shown('stale')

  const noted = backoffs.get(account)
  const backoff = noted && isRecent(noted.since, Infinity, now) ? noted : undefined
  if (backoff && backoff.nextAllowedAt > now) return shown(backoff.reason, backoff.nextAllowedAt)
  const { api, stream } = snapshotsOf(account, now)
  const streamIsFresh = stream !== undefined && isRecent(stream.fetchedAt, MIN_GAP_MS, now)
  if (streamIsFresh && stream.fetchedAt >= (api?.fetchedAt ?? 0)) return shown('fresh')
  if (isRecent(answeredAt.get(account) ?? 0, MIN_GAP_MS, now)) return shown('fresh')

  const failed = (): SubscriptionUsage => {
    const nextAllowedAt = now + TRANSIENT_BACKOFF_MS
    backoffs.set(account, { since: now, nextAllowedAt, refusals: backoff?.refusals ?? 0, reason: 'error' })
    return shown('error', nextAllowedAt)
  }
  try {
    // Before the request, whose time limit would run meanwhile.
    const toolName = await claudeUserAgent()
    const response = await transport(ENDPOINT, {
      redirect: 'error',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      headers: {
        Authorization: `Bearer ${login.accessToken}`,
        'anthropic-beta': 'oauth-2025-04-20',
        'Content-Type': 'application/json',
        'User-Agent': toolName,
      },
    })
    if (response.status === 401 || response.status === 403) {
      return textOf(login.refreshToken) ? shown('stale') : { ...start, message: LOGIN_EXPIRED }
    }
    if (response.status === 429) {
      const refusals = (backoff?.refusals ?? 0) + 1
      const wait =
        parseRetryAfter(response.headers.get('retry-after'), now) ??
        Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** (refusals - 1))
      answeredAt.set(account, now)
      backoffs.set(account, { since: now, nextAllowedAt: now + wait, refusals, reason: 'rate-limit' })
      return shown('rate-limit', now + wait)
    }
    if (response.status >= 500) return failed()
    if (!response.ok) return { ...start, status: 'error', message: `HTTP ${response.status}` }

    const reading = readEndpoint(asRecord(await response.json()), now)
    // It says nothing, and would take the place of figures that may still hold.
    if (!reading.fiveHour && !reading.weekly) return failed()
    const usage: SubscriptionUsage = { ...start, status: 'ok', source: 'api', ...reading }
    answeredAt.set(account, now)
    backoffs.delete(account)
    keepSnapshot(account, 'api', usage)
    return usage
  } catch {
    return failed()
  }
}

/** What can be shown without asking the provider. */
export function claudeFallback(
  start: SubscriptionUsage,
  account: string,
  now: number,
  reason: Reason,
  retryAt = now + MIN_GAP_MS,
): SubscriptionUsage {
  const snapshots = snapshotsOf(account, now)
  const snapshot = freshestSnapshot(snapshots, now)
  if (!snapshot) {
    const seconds = Math.max(1, Math.ceil((retryAt - now) / 1000))
    const messages = {
      locked: LOCKED,
      stale: 'Usage updates after your next Claude run',
      'rate-limit': `Usage temporarily rate-limited by Anthropic, retrying in ${seconds}s`,
      error: `Usage temporarily unavailable, retrying in ${seconds}s`,
      fresh: `Usage temporarily unavailable, retrying in ${seconds}s`,
    }
    return { ...start, status: 'unavailable', message: messages[reason] }
  }
  const age = formatAge(now - snapshot.fetchedAt)
  const resets = snapshots.api?.resets
  const message = ((): string | undefined => {
    if (reason === 'locked') return LOCKED
    if (reason === 'stale') return 'Usage updates after your next Claude run'
    if (reason === 'rate-limit') return `Rate limited by Anthropic, showing data from ${age}`
    return reason === 'error' || now - snapshot.fetchedAt >= MIN_GAP_MS ? `Updated ${age}` : undefined
  })()
  return {
    provider: 'claude',
    status: 'ok',
    fiveHour: refreshWindow(snapshot.fiveHour, now),
    weekly: refreshWindow(snapshot.weekly, now),
    fetchedAt: snapshot.fetchedAt,
    ...present({
      plan: start.plan ?? snapshot.plan,
      accountLabel: start.accountLabel ?? snapshot.accountLabel,
      source: snapshot.source,
      resets: resets && (resets.expiresAt === null || resets.expiresAt > now) ? resets : undefined,
      message,
    }),
  }
}

/**
 * Keeps what a running session tells about its limits. Answers whether anything changed.
 * The event names a window's state and may leave out how much of it is used.
 */
export function keepRateLimitEvent(info: unknown, account: string, now: number): boolean {
  const updates = isRecord(info) ? limitUpdates(info) : []
  if (updates.length === 0) return false
  const { api, stream } = snapshotsOf(account, now)
  const apiIsNewer = api !== undefined && (!stream || api.fetchedAt > stream.fetchedAt)
  const windows = {
    fiveHour: apiIsNewer && api.fiveHour ? null : refreshWindow(stream?.fiveHour ?? null, now),
    weekly: apiIsNewer && api.weekly ? null : refreshWindow(stream?.weekly ?? null, now),
  }
  let applied = false
  for (const update of updates) {
    const current = windows[update.window] ?? (apiIsNewer ? refreshWindow(api[update.window], now) : null)
    const usedPercent = update.usedPercent ?? (update.rejected ? 100 : current?.usedPercent)
    if (usedPercent === undefined) continue
    const resetsAt = update.resetsAt ?? current?.resetsAt ?? null
    windows[update.window] = refreshWindow({ usedPercent, resetsAt }, now)
    applied = true
  }
  if (!applied) return false
  keepSnapshot(account, 'stream', { provider: 'claude', status: 'ok', ...windows, source: 'stream', fetchedAt: now })
  return true
}

interface LimitUpdate {
  readonly window: 'fiveHour' | 'weekly'
  readonly usedPercent: number | undefined
  readonly resetsAt: number | null
  readonly rejected: boolean
}

function limitUpdates(info: JsonRecord): readonly LimitUpdate[] {
  const update = (window: LimitUpdate['window'], own: JsonRecord): LimitUpdate => ({
    window,
    usedPercent: percentOf(own['utilization']),
    resetsAt: timeOfStamp(own['resetsAt'] ?? info['resetsAt']),
    rejected: (own['status'] ?? info['status']) === 'rejected',
  })
  const unified = asRecord(info['unifiedWindows'])
  const updates: LimitUpdate[] = []
  if (isRecord(unified['five_hour'])) updates.push(update('fiveHour', unified['five_hour']))
  if (isRecord(unified['seven_day'])) updates.push(update('weekly', unified['seven_day']))
  if (info['rateLimitType'] === 'five_hour') updates.push(update('fiveHour', info))
  if (info['rateLimitType'] === 'seven_day') updates.push(update('weekly', info))
  return updates
}

/** Sessions report a share from 0 to 1 or a percentage. */
function percentOf(utilization: unknown): number | undefined {
  const value = numberOf(utilization)
  if (value === undefined) return undefined
  return Math.round(clampPercent(value <= 1 ? value * 100 : value) * 100) / 100
}

function readEndpoint(
  answer: JsonRecord,
  now: number,
): { readonly fiveHour: UsageWindow | null; readonly weekly: UsageWindow | null; readonly resets?: UsageResets } {
  const window = (value: unknown): UsageWindow | null => {
    const used = numberOf(asRecord(value)['utilization'])
    return used === undefined
      ? null
      : { usedPercent: clampPercent(used), resetsAt: timeOf(asRecord(value)['resets_at']) }
  }
  return {
    fiveHour: window(answer['five_hour']),
    weekly: window(answer['seven_day']),
    ...present({ resets: readResets(answer, now) }),
  }
}

/** Limit resets that the user has saved up. */
export function readResets(answer: JsonRecord, now: number): UsageResets | undefined {
  if (!isRecord(answer['cedar_ember'])) return undefined
  const grants = listOf(answer['cedar_ember']['grants'])
    .map(asRecord)
    .map((grant) => ({
      left: numberOf(grant['resets_left']) ?? 0,
      usable: grant['usable_now'],
      expiresAt: expiryOf(grant['ends_at']),
    }))
    .filter(({ left, expiresAt }) => left > 0 && (expiresAt === null || expiresAt > now))
  const expiries = grants.flatMap(({ expiresAt }) => (expiresAt === null ? [] : [expiresAt]))
  const usable = grants.map((grant) => grant.usable).filter((value) => typeof value === 'boolean')
  const extra = asRecord(answer['juniper_tide'])['available']
  const more = extra === true ? 1 : typeof extra === 'number' && Number.isFinite(extra) && extra > 0 ? extra : 0
  const available = grants.reduce((sum, { left }) => sum + left, 0) + more
  if (available <= 0) return undefined
  // Whether the additional ones can be used is not known.
  const usableNow = usable.includes(true) ? true : usable.length > 0 && more === 0 ? false : undefined
  return { available, expiresAt: expiries.length > 0 ? Math.min(...expiries) : null, ...present({ usableNow }) }
}

function expiryOf(value: unknown): number | null {
  return timeOfStamp(value) ?? timeOf(value)
}

function tokenState(login: ClaudeLogin | null, now: number): 'missing' | 'valid' | 'stale' | 'expired' {
  if (!login) return 'missing'
  if (typeof login.expiresAt !== 'number' || login.expiresAt >= now) return 'valid'
  return textOf(login.refreshToken) ? 'stale' : 'expired'
}

function parseRetryAfter(header: string | null, now: number): number | undefined {
  const text = header?.trim() ?? ''
  if (text === '') return undefined
  const delay = /^\d+(\.\d+)?$/.test(text) ? Math.round(Number(text) * 1000) : Date.parse(text) - now
  return delay > 0 ? delay : undefined
}

function formatAge(age: number): string {
  const minutes = Math.floor(Math.max(0, age) / 60_000)
  if (minutes < 1) return '<1 min ago'
  if (minutes < 60) return `${minutes} min ago`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours} hr ago` : `${Math.floor(hours / 24)}d ago`
}

let userAgent: Promise<string> | undefined

/** The endpoint expects the program's own name and version. Asked once. */
function claudeUserAgent(): Promise<string> {
  userAgent ??= detectCliVersion('claude').then((version = FALLBACK_VERSION) => `claude-cli/${version} (external, cli)`)
  return userAgent
}
