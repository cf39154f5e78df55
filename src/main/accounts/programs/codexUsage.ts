import { existsSync } from 'node:fs'
import { open, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asRecord, isRecord, type JsonRecord, numberOf, parseJson, present, textOf } from '../../../shared/json.ts'
import type { SubscriptionUsage, UsageResets, UsageWindow } from '../../../shared/types.ts'
import { abortableFetch } from '../../base/abortableFetch.ts'
import { codexHome } from './codexLogin.ts'
import { accountConfigDir, activeAccountId } from '../store.ts'
import { base, clampPercent, NOT_LOGGED_IN, refreshWindow, timeOf, type Transport } from '../usage/records.ts'

/** The login's token goes to this address and to no other. */
const ENDPOINT = 'https://chatgpt.com/backend-api/wham/usage'

const REQUEST_TIMEOUT_MS = 8000
const LOG_TAIL_BYTES = 4 * 1024 * 1024
const DAY_MINUTES = 1440

export async function fetchCodex(transport: Transport = abortableFetch, now = Date.now()): Promise<SubscriptionUsage> {
  const home = codexHome(accountConfigDir(activeAccountId('codex')) ?? undefined)
  const usage = (await codexFromApi(home, transport, now).catch(() => null)) ?? (await codexFromLog(home, now))
  if (usage) return usage
  const message = existsSync(join(home, 'auth.json')) ? 'No Codex usage data — run `codex` once' : NOT_LOGGED_IN
  return { ...base('codex', now), message }
}

async function codexFromApi(home: string, transport: Transport, now: number): Promise<SubscriptionUsage | null> {
  const login: unknown = JSON.parse(await readFile(join(home, 'auth.json'), 'utf8'))
  const tokens = asRecord(asRecord(login)['tokens'])
  const token = textOf(tokens['access_token'])
  if (!token) return null
  const account = textOf(tokens['account_id'])
  const response = await transport(ENDPOINT, {
    redirect: 'error',
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    headers: {
      Authorization: `Bearer ${token}`,
      'User-Agent': 'kivo',
      ...(account ? { 'ChatGPT-Account-Id': account } : {}),
    },
  })
  if (!response.ok) return null
  const answer = asRecord(await response.json())
  const limits = asRecord(answer['rate_limit'])
  const windows = assign(codexWindow(limits['primary_window'], now), codexWindow(limits['secondary_window'], now))
  if (!windows.fiveHour && !windows.weekly) return null
  return {
    ...base('codex', now),
    status: 'ok',
    ...windows,
    source: 'api',
    ...present({ plan: textOf(answer['plan_type']), resets: readResets(answer) }),
  }
}

function readResets(answer: JsonRecord): UsageResets | undefined {
  const available = numberOf(asRecord(answer['rate_limit_reset_credits'])['available_count']) ?? 0
  return available > 0 ? { available, expiresAt: null } : undefined
}

/** The limits as the newest session has logged them. */
async function codexFromLog(home: string, now: number): Promise<SubscriptionUsage | null> {
  try {
    const log = await newestRollout(join(home, 'sessions'))
    if (log === null) return null
    const lines = (await readTail(log)).split('\n').reverse()
    for (const line of lines) {
      if (!line.includes('token_count')) continue
      const windows = loggedWindows(line, now)
      if (windows.fiveHour || windows.weekly) {
        return { ...base('codex', now), status: 'ok', ...windows, source: 'session-log' }
      }
    }
  } catch {
    // A log that can't be read tells nothing.
  }
  return null
}

function loggedWindows(line: string, now: number): Windows {
  const nothing = { fiveHour: null, weekly: null }
  const entry = asRecord(parseJson(line))
  const payload = asRecord(entry['payload'])
  const limits = payload['rate_limits']
  if (payload['type'] !== 'token_count' || !isRecord(limits)) return nothing
  const loggedAt = timeOf(entry['timestamp']) ?? now
  const window = (value: unknown): UsageWindow | null => {
    const { resets_at, resets_in_seconds, ...fields } = asRecord(value)
    const given = { ...fields, reset_at: resets_at, reset_after_seconds: resets_in_seconds }
    return refreshWindow(codexWindow(given, loggedAt), now)
  }
  return assign(window(limits['primary']), window(limits['secondary']))
}

interface Windows {
  readonly fiveHour: UsageWindow | null
  readonly weekly: UsageWindow | null
}

/** A window's reset is a time, or a distance from when the figures were made. */
export function codexWindow(value: unknown, anchor: number): UsageWindow | null {
  const fields = asRecord(value)
  const used = numberOf(fields['used_percent'])
  if (used === undefined) return null
  const seconds = numberOf(fields['limit_window_seconds'])
  const windowMinutes = numberOf(fields['window_minutes']) ?? (seconds === undefined ? undefined : seconds / 60)
  const at = numberOf(fields['reset_at'])
  const after = numberOf(fields['reset_after_seconds'])
  const resetsAt = at !== undefined ? at * 1000 : after !== undefined ? anchor + after * 1000 : null
  return { usedPercent: clampPercent(used), resetsAt, ...present({ windowMinutes }) }
}

/** Each window goes where its length says, the first one first; without a length, in the order given. */
export function assign(primary: UsageWindow | null, secondary: UsageWindow | null): Windows {
  const slotOf = (window: UsageWindow, otherwise: keyof Windows): keyof Windows =>
    window.windowMinutes === undefined ? otherwise : window.windowMinutes <= DAY_MINUTES ? 'fiveHour' : 'weekly'
  const windows: { -readonly [Slot in keyof Windows]: Windows[Slot] } = { fiveHour: null, weekly: null }
  if (primary) windows[slotOf(primary, 'fiveHour')] = primary
  if (secondary) windows[slotOf(secondary, 'weekly')] ??= secondary
  return windows
}

/** Session logs lie in folders by year, month and day. */
async function newestRollout(folder: string, depth = 0): Promise<string | null> {
  const names = (await readdir(folder).catch(() => [])).sort((a, b) => (a < b ? 1 : -1))
  if (depth === 3) {
    const log = names.find((name) => name.startsWith('rollout-') && name.endsWith('.jsonl'))
    return log === undefined ? null : join(folder, log)
  }
  for (const name of names) {
    const found = /^\d+$/.test(name) ? await newestRollout(join(folder, name), depth + 1) : null
    if (found !== null) return found
  }
  return null
}

async function readTail(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const length = Math.min(size, LOG_TAIL_BYTES)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}
