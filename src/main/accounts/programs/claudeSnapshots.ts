import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { asRecord, isRecord, numberOf, present, textOf } from '../../../shared/json.ts'
import type { SubscriptionUsage, UsageResets, UsageWindow } from '../../../shared/types.ts'
import { userDataDir } from '../../base/userData.ts'
import { clampPercent, isRecent } from '../usage/records.ts'

/**
 * The last readings of every account: one from the provider's endpoint, one from running sessions.
 * They outlive a restart in a file that holds no token.
 */
export interface Snapshots {
  api?: SubscriptionUsage
  stream?: SubscriptionUsage
}

const SAVE_DELAY_MS = 250

const snapshots = new Map<string, Snapshots>()
let loaded = false
let timer: NodeJS.Timeout | undefined

export function snapshotsOf(account: string, now: number): Readonly<Snapshots> {
  load()
  const { api, stream } = snapshots.get(account) ?? {}
  const known = (reading: SubscriptionUsage | undefined): SubscriptionUsage | undefined =>
    reading && isRecent(reading.fetchedAt, Infinity, now) ? reading : undefined
  return present({ api: known(api), stream: known(stream) })
}

export function keepSnapshot(account: string, source: 'api' | 'stream', usage: SubscriptionUsage): void {
  load()
  snapshots.set(account, { ...snapshots.get(account), [source]: usage })
  timer ??= setTimeout(flushClaudeUsageCache, SAVE_DELAY_MS).unref()
}

/** Writes what has not been written yet. Quit calls it. */
export function flushClaudeUsageCache(): void {
  if (timer === undefined) return
  clearTimeout(timer)
  timer = undefined
  const accounts = Object.fromEntries(
    [...snapshots].map(([account, { api, stream }]) => [account, present({ api, passive: stream })]),
  )
  try {
    mkdirSync(dirname(cacheFile()), { recursive: true })
    writeFileSync(cacheFile(), JSON.stringify({ version: 1, accounts }), { mode: 0o600 })
  } catch (error) {
    console.warn('Could not save the usage readings', error)
  }
}

/** The newest reading, completed by the other one where that still holds. */
export function freshestSnapshot({ api, stream }: Readonly<Snapshots>, now: number): SubscriptionUsage | undefined {
  if (!api || !stream) return api ?? stream
  const [newer, older] = api.fetchedAt > stream.fetchedAt ? [api, stream] : [stream, api]
  return mergeWindows(newer, older, now)
}

function mergeWindows(newer: SubscriptionUsage, older: SubscriptionUsage, now: number): SubscriptionUsage {
  const still = (window: UsageWindow | null): UsageWindow | null =>
    window !== null && (window.resetsAt === null || window.resetsAt > now) ? window : null
  return {
    ...newer,
    fiveHour: newer.fiveHour ?? still(older.fiveHour),
    weekly: newer.weekly ?? still(older.weekly),
  }
}

function cacheFile(): string {
  return join(userDataDir(), 'claude-usage-cache.json')
}

function load(): void {
  if (loaded) return
  loaded = true
  let file: unknown
  try {
    file = JSON.parse(readFileSync(cacheFile(), 'utf8'))
  } catch {
    // Missing or broken: there are only fewer readings to show.
    return
  }
  for (const [account, entry] of Object.entries(asRecord(asRecord(file)['accounts']))) {
    const stored = {
      api: readSnapshot(asRecord(entry)['api'], 'api'),
      stream: readSnapshot(asRecord(entry)['passive'], 'stream'),
    }
    snapshots.set(account, present(stored))
  }
}

function readSnapshot(value: unknown, source: 'api' | 'stream'): SubscriptionUsage | undefined {
  const entry = asRecord(value)
  const fetchedAt = numberOf(entry['fetchedAt'])
  const fiveHour = readWindow(entry['fiveHour'])
  const weekly = readWindow(entry['weekly'])
  if (fetchedAt === undefined || (!fiveHour && !weekly)) return undefined
  return {
    provider: 'claude',
    status: 'ok',
    fiveHour,
    weekly,
    source,
    fetchedAt,
    ...present({
      plan: textOf(entry['plan']),
      accountLabel: textOf(entry['accountLabel']),
      resets: readResets(entry['resets']),
    }),
  }
}

function readWindow(value: unknown): UsageWindow | null {
  const usedPercent = numberOf(asRecord(value)['usedPercent'])
  if (usedPercent === undefined) return null
  return { usedPercent: clampPercent(usedPercent), resetsAt: numberOf(asRecord(value)['resetsAt']) ?? null }
}

function readResets(value: unknown): UsageResets | undefined {
  if (!isRecord(value)) return undefined
  const { available, usableNow, expiresAt } = value
  const valid =
    typeof available === 'number' &&
    available > 0 &&
    (usableNow === undefined || typeof usableNow === 'boolean') &&
    (expiresAt === null || typeof expiresAt === 'number')
  return valid ? { available, expiresAt, ...present({ usableNow }) } : undefined
}
