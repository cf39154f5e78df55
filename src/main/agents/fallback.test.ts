/*
 * Follows a failure from its text to the choice of the next agent: the words give a kind, the kind
 * is recorded in a tracker, and a later tracker learns what has to outlive the task. That memory
 * is a map in the module, so what one test records is still there for the next. Times are passed
 * in as small numbers, which makes the expected resets easy to read. The last test takes the other
 * source, the usage figures, and reads from them which pools are full.
 */
import { describe, expect, it } from 'vitest'
import { firstFallbackIndex, nextFallbackIndex } from '../../shared/fallback.ts'
import { forEachProgram } from '../../shared/programs/index.ts'
import type { AgentConfig, SubscriptionUsage, SubscriptionUsageReport, UsageWindow } from '../../shared/types.ts'
import type { AgentResult } from './contract.ts'
import { refusalOf, toldFailure } from './failure.ts'
import { fallbackFailure, createExhaustionTracker, recordFallbackFailure } from './fallback.ts'
import { quotaExhaustedUntil, quotaResetAt } from './quota.ts'

/**
 * `more` comes last, so a test can replace the refusal that the text itself would give.
 */
const failed = (errorMessage: string, more: Partial<AgentResult> = {}): AgentResult => ({
  ...toldFailure('codex', errorMessage),
  exitCode: 1,
  sessionId: null,
  finalText: '',
  structured: null,
  isError: true,
  cancelled: false,
  ...more,
})

// Several rows hold the limits of the patterns. `4291` contains 429 but not as a word of its own;
// a line break or 90 letters between `model` and the rest is more than the gaps allow. Where two
// kinds fit, the order decides: a rate limit wins over a missing login, and Codex's own words make
// its retry message with 429 `busy` before the general words see a usage limit.
it.each<[string, string | undefined]>([
  ["You've hit your usage limit. Try again in 2 hours 5 minutes.", 'usage limit'],
  ['HTTP 429', 'usage limit'],
  ['Rate_limited; you are not logged in either', 'usage limit'],
  ['line 4291', undefined],
  ['Failed to start codex: spawn codex ENOENT', 'not installed'],
  ["sandbox-exec: execvp() of 'agy' failed: No such file or directory", 'unavailable'],
  ['Failed to start claude: spawn claude EACCES', 'unavailable'],
  ['Please login first', 'no login'],
  ['codex is out of date. Update it, then try again.', 'out of date'],
  ['Selected model is at capacity. Please try a different model.', 'busy'],
  ['The model x does not exist', 'unknown model'],
  ['Model gpt-9 was not found', 'unknown model'],
  ['unsupported value for\nthe model', undefined],
  [`The model ${'x'.repeat(90)} does not exist`, undefined],
  ['You do not have access to this model', 'unknown model'],
  ['The test for the data model is not finished', undefined],
  ['unexpected status 401 Unauthorized: Incorrect API key provided: x, url: http://x/responses', 'no login'],
  [
    'Your access token could not be refreshed because your refresh token has expired. Please log out and sign in again.',
    'no login',
  ],
  ['unexpected status 403 Forbidden: Country, region, or territory not supported, url: http://x', 'unavailable'],
  ['unexpected status 502 Bad Gateway: "<html>Bad gateway</html>", url: http://x', 'busy'],
  ['exceeded retry limit, last status: 429 Too Many Requests, request id: 1', 'busy'],
  ['To use Codex with your ChatGPT plan, upgrade to Plus: https://x', 'unavailable'],
  ['We’re currently experiencing high demand, which may cause temporary errors.', 'busy'],
  ['bwrap: No permissions to create new namespace', 'unavailable'],
  ['Boom', undefined],
])('takes "%s" for "%s"', (message, kind) => {
  expect(fallbackFailure(failed(message))?.kind).toBe(kind)
})

it('asks each program for its own words only, and never judges a cancelled run', () => {
  const login = 'MCP client for `jira` failed to start: failed to authenticate'
  // The same text counts for Claude and not for Codex, because the lists of single programs are
  // never mixed.
  expect([refusalOf('claude', login)?.kind, refusalOf('codex', login)?.kind]).toEqual(['no login', undefined])
  // `Boom` matches no words, so this kind can come only from the refusal set on the result.
  expect(fallbackFailure(failed('Boom', { refusal: { kind: 'budget spent' } }))?.kind).toBe('budget spent')
  // The text does name a limit, but `failureOf` looks at `cancelled` first.
  expect(fallbackFailure(failed('usage limit', { cancelled: true }))).toBeNull()
})

describe('recording a failure', () => {
  const agent: AgentConfig = { provider: 'codex', model: 'gone' }
  // Runs at time 0, so the time given back is also the wait in milliseconds. The tracker is
  // dropped after the call; what later trackers know comes from the module's map.
  const record = (message: string, quota: Parameters<typeof recordFallbackFailure>[3] = []): number | null => {
    const refusal = refusalOf('codex', message, undefined, 0)
    // Replaces the refusal that `failed` has reckoned from the real clock by the one for time 0.
    const result = failed(message, refusal && { refusal })
    const failure = fallbackFailure(result)
    if (!failure) throw new Error('The failure was not classified')
    return recordFallbackFailure(createExhaustionTracker(0), failure, agent, quota, 0)
  }

  it('trusts the usage figures before the error text', () => {
    expect(record('usage limit, try again in 5 minutes')).toBe(300_000)
    // The text says 300,000, the figures for the same key say 7, and 7 wins.
    expect(record('usage limit, try again in 5 minutes', [{ key: 'codex', resetsAt: 7 }])).toBe(7)
  })

  it('leaves a busy model alone for some minutes, and only in this task', () => {
    expect(record('Selected model is at capacity.')).toBe(300_000)
    // `busy` never goes into the module's map, so a new tracker knows nothing of it.
    expect(createExhaustionTracker().isExhausted(agent)).toBe(false)
  })

  it('keeps an unknown model out of the tasks of the next hour', () => {
    const isKnown = (after: number, model = agent.model): boolean =>
      createExhaustionTracker(after).isExhausted({ ...agent, model })
    // Has to come before the recording, as the entry stays in the map afterwards.
    expect(isKnown(0)).toBe(false)
    // Null, since no reset time is looked for in the text when a failure is about one model.
    expect(record('The model gone does not exist')).toBeNull()
    // Recorded at 0, the entry lasts until 3,600,000. It is skipped as soon as `until <= now`, so
    // at exactly that time the model is tried again.
    expect([isKnown(1), isKnown(1, 'other'), isKnown(3_600_000)]).toEqual([true, false, false])
  })

  it('passes over a model whose week is used up until its reset, as long as somebody else can do it', () => {
    const opus: AgentConfig = { provider: 'claude', model: 'claude-opus-5-5' }
    const chain: readonly AgentConfig[] = [opus, { ...opus, model: 'claude-sonnet-5-5' }]
    const limit = { kind: 'usage limit', ofModel: true, until: 700 } as const
    recordFallbackFailure(createExhaustionTracker(0), limit, opus, [], 0)
    const next = createExhaustionTracker(10)
    // The limit at 700 is still ahead at 10, so Opus at index 0 is passed over for Sonnet.
    expect(firstFallbackIndex(chain, next, 10)).toBe(1)
    next.mark('claude:claude-sonnet-5-5', null, 10)
    // With Sonnet marked as well, Opus gets its turn before 700: a model carried over from an
    // earlier task is only noted as full, which weighs less than a mark from this one.
    expect(nextFallbackIndex(chain, next, 1, 20)).toEqual({ index: 0, wrapped: false })
    expect(firstFallbackIndex(chain, createExhaustionTracker(700), 700)).toBe(0)
  })
})

it('reads used up pools from the usage figures', () => {
  const full = (resetsAt: number | null): UsageWindow => ({ usedPercent: 100, resetsAt })
  const usage = (more: Partial<SubscriptionUsage> & Pick<SubscriptionUsage, 'provider'>): SubscriptionUsage => ({
    status: 'ok',
    fiveHour: null,
    weekly: null,
    fetchedAt: 0,
    ...more,
  })
  const report: SubscriptionUsageReport = {
    ...forEachProgram((provider) => usage({ provider })),
    claude: usage({ provider: 'claude', fiveHour: full(50), weekly: full(90) }),
    codex: usage({ provider: 'codex', fiveHour: full(null), weekly: full(90) }),
    gemini: usage({
      provider: 'gemini',
      fiveHour: { usedPercent: 99, resetsAt: 50 },
      quotaGroups: [{ id: 'claude', label: 'Claude', fiveHour: full(40), weekly: null }],
    }),
    cursor: usage({ provider: 'cursor', status: 'error', weekly: full(90) }),
  }
  // Claude's two windows are both full, and the later reset, 90, counts. For Codex an unknown
  // reset outweighs the known 90. Gemini's own window stands at 99 percent and is left out, while
  // its full group gets a key of its own. Cursor's figures don't count, as their status is an
  // error.
  expect(quotaExhaustedUntil(report, 10)).toEqual([
    { key: 'claude', resetsAt: 90 },
    { key: 'codex', resetsAt: null },
    { key: 'gemini/claude', resetsAt: 40 },
  ])
  expect(quotaExhaustedUntil(report, 60)[0]).toEqual({ key: 'claude', resetsAt: 90 })
  expect(quotaResetAt(report, ['claude', 'codex', 'gemini', 'gemini/claude'], 10)).toBe(40)
  expect(quotaResetAt(report, ['claude'], 60)).toBeNull()
  expect(quotaResetAt(null, ['claude'], 0)).toBeNull()
})
