import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forEachProgram, SUBSCRIPTION_ORDER } from '../../../shared/programs/index.ts'
import type { SubscriptionUsage } from '../../../shared/types.ts'
import { initDb } from '../../db/open.ts'
import { fetchClaude, keepRateLimitEvent, readResets } from '../programs/claudeUsage.ts'
import { assign, codexWindow, fetchCodex } from '../programs/codexUsage.ts'
import { readAgyUsage } from '../programs/antigravity.ts'
import { getSubscriptionUsage, invalidateUsageCache } from './usage.ts'

const MINUTE = 60_000
let folder: string
let now: number

const writeLogin = (login: object): void =>
  writeFileSync(join(folder, '.credentials.json'), JSON.stringify({ claudeAiOauth: login }))

const answers = (...list: readonly Response[]) => {
  const queue = [...list]
  return vi.fn<typeof fetch>(() => Promise.resolve(queue.shift() ?? new Response(null, { status: 503 })))
}

const used = (percent: number, resets_at?: string): Response =>
  Response.json({ five_hour: { utilization: percent, resets_at }, seven_day: null })

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'usage-'))
  now = Date.parse('2026-03-01T12:00:00Z')
  Object.assign(process.env, {
    KIVO_USER_DATA: folder,
    CLAUDE_CONFIG_DIR: folder,
    CODEX_HOME: folder,
    PATH: '/nowhere',
  })
  initDb(folder)
  writeLogin({ accessToken: 't', refreshToken: 'r', expiresAt: now + 1000 * MINUTE, subscriptionType: 'max' })
})

// A reading is saved a moment later, wherever the data folder is by then.
afterEach(async () => (await import('../programs/claudeSnapshots.ts')).flushClaudeUsageCache())

test('refusals make the pause between questions longer, and a success ends it', async () => {
  vi.resetModules()
  const claude = await import('../programs/claudeUsage.ts')
  const refused = (headers = {}): Response => new Response(null, { status: 429, headers })
  const transport = answers(refused(), refused(), refused({ 'retry-after': '120' }), used(40))
  for (const seconds of [60, 120, 120]) {
    const usage = await claude.fetchClaude(transport, now)
    expect(usage.message).toBe(`Usage temporarily rate-limited by Anthropic, retrying in ${seconds}s`)
    const calls = transport.mock.calls.length
    await claude.fetchClaude(transport, now + seconds * 1000 - 1)
    expect(transport).toHaveBeenCalledTimes(calls)
    now += seconds * 1000
  }
  expect(await claude.fetchClaude(transport, now)).toMatchObject({
    status: 'ok',
    plan: 'max',
    fiveHour: { usedPercent: 40, resetsAt: null },
    source: 'api',
  })
  const [url, request] = transport.mock.calls[0]!
  expect(url).toMatch(/^https:\/\/[a-z.]+\/api\/oauth\/usage\?cedar_ember=1&skip_spend=1$/)
  expect(request).toMatchObject({ redirect: 'error', headers: { 'User-Agent': 'claude-cli/2.1.329 (external, cli)' } })
})

test('a restart shows the last readings, and a window that has reset since is empty', async () => {
  vi.resetModules()
  const before = await import('../programs/claudeUsage.ts')
  await before.fetchClaude(answers(used(80, '2026-03-01T13:00:00Z')), now)
  ;(await import('../programs/claudeSnapshots.ts')).flushClaudeUsageCache()

  vi.resetModules()
  const after = await import('../programs/claudeUsage.ts')
  writeLogin({ accessToken: 't', refreshToken: 'r', expiresAt: now - 1 })
  const transport = answers()
  const stale = { status: 'ok', message: 'Usage updates after your next Claude run', plan: 'max' }
  const shown = (at: number): Promise<SubscriptionUsage> => after.fetchClaude(transport, at)
  expect(await shown(now + 5 * MINUTE)).toMatchObject({ ...stale, fiveHour: { usedPercent: 80 } })
  expect(await shown(now + 180 * MINUTE)).toMatchObject({ ...stale, fiveHour: { usedPercent: 0, resetsAt: null } })
  expect(transport).not.toHaveBeenCalled()
})

test('a Mac’s locked keychain leaves the last reading in place, and says how to unlock it', async () => {
  vi.resetModules()
  const claude = await import('../programs/claudeUsage.ts')
  await claude.fetchClaude(answers(used(80)), now)
  rmSync(join(folder, '.credentials.json'))
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  // There is no program that could ask.
  const shown = await claude.fetchClaude(answers(), now + 5 * MINUTE)
  Object.defineProperty(process, 'platform', { value: platform })
  const message = 'Keychain locked — press Refresh usage'
  expect(shown).toMatchObject({ status: 'ok', fiveHour: { usedPercent: 80 }, message })
})

test('readings and pauses from ahead are ignored once the clock is right again', async () => {
  vi.resetModules()
  const claude = await import('../programs/claudeUsage.ts')
  const ahead = now + 30 * 24 * 60 * MINUTE
  writeLogin({ accessToken: 't', refreshToken: 'r', expiresAt: ahead + 9 * MINUTE })
  const transport = answers(used(100), new Response(null, { status: 429 }), used(40))
  await claude.fetchClaude(transport, ahead)
  claude.keepRateLimitEvent({ rateLimitType: 'five_hour', status: 'rejected' }, 'claude-default', ahead)
  await claude.fetchClaude(transport, ahead + 2 * MINUTE)
  expect(await claude.fetchClaude(transport, now)).toMatchObject({ status: 'ok', fiveHour: { usedPercent: 40 } })
})

test.each([{}, [], { five_hour: 'full' }])('the answer %j leaves the last reading in place', async (empty) => {
  vi.resetModules()
  const claude = await import('../programs/claudeUsage.ts')
  const transport = answers(used(100), Response.json(empty))
  await claude.fetchClaude(transport, now)
  expect(await claude.fetchClaude(transport, now + 2 * MINUTE)).toMatchObject({
    status: 'ok',
    fiveHour: { usedPercent: 100 },
    message: 'Updated 2 min ago',
  })
})

test.each([1000, 1])('a limit names its end in units of %d ms', async (unit) => {
  const resetsAt = now + 60 * MINUTE
  keepRateLimitEvent(
    { rateLimitType: 'five_hour', status: 'rejected', resetsAt: resetsAt / unit },
    'claude-default',
    now,
  )
  expect((await fetchClaude(answers(), now + 1000)).fiveHour).toEqual({ usedPercent: 100, resetsAt })
})

test.each([
  ['a share', { rateLimitType: 'five_hour', utilization: 0.42 }, { fiveHour: 42, weekly: undefined }],
  ['a rejection', { rateLimitType: 'seven_day', status: 'rejected' }, { fiveHour: undefined, weekly: 100 }],
  [
    'both windows',
    { unifiedWindows: { five_hour: { utilization: 12 }, seven_day: { utilization: 0.5, resetsAt: 1 } } },
    { fiveHour: 12, weekly: 0 },
  ],
])('a running session tells %s', async (_what, info, expected) => {
  expect(keepRateLimitEvent(info, 'claude-default', now)).toBe(true)
  const { fiveHour, weekly } = await fetchClaude(answers(), now + 1000)
  expect({ fiveHour: fiveHour?.usedPercent, weekly: weekly?.usedPercent }).toMatchObject(
    Object.fromEntries(Object.entries(expected).filter(([, value]) => value !== undefined)),
  )
})

test('saved-up resets are counted with their earliest end', () => {
  const grants = [
    { resets_left: 2, usable_now: false, ends_at: (now + MINUTE) / 1000 },
    { resets_left: 1, usable_now: false, ends_at: now + 2 * MINUTE },
    { resets_left: 9, ends_at: now - 1 },
  ]
  expect(readResets({ cedar_ember: { grants } }, now)).toEqual({
    available: 3,
    usableNow: false,
    expiresAt: now + MINUTE,
  })
  expect(readResets({ cedar_ember: {}, juniper_tide: { available: true } }, now)).toEqual({
    available: 1,
    expiresAt: null,
  })
})

test('Codex windows go where their length says', () => {
  const window = (minutes?: number) => codexWindow({ used_percent: 10, window_minutes: minutes }, now)
  expect(assign(window(300), window(10_080))).toEqual({ fiveHour: window(300), weekly: window(10_080) })
  expect(assign(window(10_080), null)).toEqual({ fiveHour: null, weekly: window(10_080) })
  expect(assign(window(), window())).toEqual({ fiveHour: window(), weekly: window() })
  expect(codexWindow({ used_percent: '7', reset_after_seconds: 3600 }, now)?.resetsAt).toBe(now + 60 * MINUTE)
})

test('without an answer Codex usage comes from the newest session log', async () => {
  const days = ['2025/12/31', '2026/02/28']
  for (const day of days) mkdirSync(join(folder, 'sessions', day), { recursive: true })
  const line = (percent: number): string =>
    JSON.stringify({
      timestamp: '2026-03-01T11:00:00Z',
      payload: { type: 'token_count', rate_limits: { primary: { used_percent: percent, resets_in_seconds: 7200 } } },
    })
  writeFileSync(join(folder, 'sessions', days[0]!, 'rollout-z.jsonl'), line(1))
  writeFileSync(join(folder, 'sessions', days[1]!, 'rollout-a.jsonl'), `${line(2)}\n${line(3)}\n{"token_count`)
  expect(await fetchCodex(answers(), now)).toMatchObject({
    status: 'ok',
    source: 'session-log',
    fiveHour: { usedPercent: 3, resetsAt: now + 60 * MINUTE },
  })
})

test('Antigravity’s Claude models are a pool of their own', () => {
  const bucket = { window: '5h', remaining_fraction: 0.25 }
  const groups = [
    { name: 'Claude models', buckets: [bucket] },
    { name: 'Gemini Models', buckets: [{ ...bucket, remaining_fraction: 1 }] },
  ]
  expect(readAgyUsage({ command: { data: { groups } } })).toMatchObject({
    fiveHour: { usedPercent: 0 },
    quotaGroups: [{ id: 'claude', fiveHour: { usedPercent: 75 } }],
  })
})

test('simultaneous requests share one question, and a change of accounts asks anew', async () => {
  invalidateUsageCache()
  let release: (() => void)[] = []
  const fetcher = vi.fn(
    () =>
      new Promise<SubscriptionUsage>((resolve) =>
        release.push(() => resolve({ provider: 'claude', status: 'ok', fiveHour: null, weekly: null, fetchedAt: now })),
      ),
  )
  const fetchers = forEachProgram(() => fetcher)
  const ask = (options = {}) => getSubscriptionUsage(options, fetchers, () => now)
  const answer = (): void => {
    for (const go of release) go()
    release = []
  }
  const expectAsked = (times: number): void => expect(fetcher).toHaveBeenCalledTimes(times * SUBSCRIPTION_ORDER.length)
  const both = [ask(), ask()]
  expectAsked(1)
  invalidateUsageCache()
  answer()
  await Promise.all(both)
  const third = ask()
  expectAsked(2)
  invalidateUsageCache()
  const fourth = ask()
  expectAsked(3)
  answer()
  await Promise.all([third, fourth])
  now += 20_000
  await ask({ force: true, minAge: 30_000 })
  expectAsked(3)
  now += 20_000
  const forced = ask({ force: true, minAge: 30_000 })
  expectAsked(4)
  answer()
  await forced
})
