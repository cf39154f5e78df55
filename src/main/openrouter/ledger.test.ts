/*
 * Runs the ledger, the catalog and the client against a played service, to check how weeks divide
 * the budget, that a cost survives a failed write, and how long prices may be used. The clock is
 * faked where age matters and set back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { leadServiceTo } from '../../../tests/support/openrouter/dispatcher.ts'
import { playHostedModels } from '../../../tests/support/openrouter/hosted.ts'
import { MODELS } from '../../../tests/support/openrouter/models.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { getDb } from '../db/open.ts'
import { modelMetadata } from './catalog.ts'
import { openRouterClient } from './client.ts'
import { budget, reconcile, reserve, setBudget, settle, weekStart } from './ledger.ts'

const hosted = playHostedModels()
afterEach(() => vi.useRealTimers())

/**
 * Months count from zero, so 11 is December, and the week that begins here runs over the turn of
 * the year.
 */
const MONDAY = Date.UTC(2026, 11, 28)
const DAY = 86_400_000

test('a week begins on Monday at midnight UTC, and what it began to spend stays its own', () => {
  const times = [MONDAY - 1, MONDAY, MONDAY + 7 * DAY - 1]
  expect(times.map(weekStart)).toEqual([MONDAY - 7 * DAY, MONDAY, MONDAY])

  setBudget({ limitUsd: 1 })
  // A dollar is 1,000,000,000 units, so these two fill the limit exactly and a single unit more is
  // refused.
  const [late, open] = [800_000_000, 200_000_000].map((units) => reserve('a/b', 'key', units, MONDAY - 1))
  expect(() => reserve('a/b', 'key', 1, MONDAY - 1)).toThrow('wait until 2026-12-28T00:00:00.000Z')
  expect(open).toBeDefined()
  // The whole limit is free again, although the week before is full and still has open requests.
  reserve('a/b', 'key', 1_000_000_000, MONDAY)
  // The cost takes the place of the 0.8 reserved, which leaves 1 - 0.5 - 0.2 = 0.3 in the old
  // week.
  settle(late!, 0.5)
  expect(budget(MONDAY - 1)).toMatchObject({ spentUsd: 0.5, reservedUsd: 0.2, remainingUsd: 0.3 })
  expect(budget(MONDAY)).toMatchObject({
    spentUsd: 0,
    reservedUsd: 1,
    remainingUsd: 0,
    priorReservedUsd: 0.2,
    resetsAt: MONDAY + 7 * DAY,
  })
})

test('what a request did cost is booked later when the disk has no room for it', async () => {
  // This runs when the request has arrived, so the reservation is already written and only the
  // later writes fail.
  hosted.service().play(() => {
    // As on a full disk, every write fails.
    getDb().pragma('query_only = 1')
    return { cost: 0.25 }
  })
  const model = 'openai/stand-in'
  const request = { model, stream: true, messages: [{ role: 'user', content: 'Hello' }] }
  // The answer doesn't suffer from the failed write, which waits in memory.
  expect(await openRouterClient.complete({ model, request })).toMatchObject({ usage: { costUsd: 0.25 } })
  // Reconciling begins with the waiting writes and stops at the first that fails, which keeps its
  // place for the next attempt.
  await expect(reconcile()).rejects.toThrow('readonly')
  expect(budget()).toMatchObject({ spentUsd: 0, pendingRequests: 1 })
  getDb().pragma('query_only = 0')
  await reconcile()
  expect(budget()).toMatchObject({ spentUsd: 0.25, reservedUsd: 0, pendingRequests: 0 })
})

test('prices in use are heard anew before they are too old', async () => {
  const heard = (): number => hosted.service().requests.filter(({ call }) => call === 'GET /models').length
  const before = heard()
  // Only Date is faked, as waitUntil below needs timers that really run.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
  await modelMetadata('qwen/stand-in')
  await vi.waitUntil(() => heard() > before, PATIENCE)
})

test('prices that are too old pay for nothing, until they are heard again', async () => {
  const model = 'qwen/stand-in'
  hosted.service().list([])
  // After fourteen minutes the known prices still serve, though the service lists nothing now; one
  // minute later they no longer do.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 14 * 60_000 })
  expect(await modelMetadata(model)).toMatchObject({ contextLength: 1_000_000 })
  vi.setSystemTime(Date.now() + 60_000)
  await expect(modelMetadata(model, { maxWaitMs: 0 })).rejects.toMatchObject({ code: 'kivo_pricing_unavailable' })
  const leave = leadServiceTo(1)
  await expect(modelMetadata(model, { maxWaitMs: 0 })).rejects.toMatchObject({ code: 'kivo_unreachable' })
  leave()
  hosted.service().list(MODELS)
  expect(await modelMetadata(model)).toMatchObject({ contextLength: 1_000_000 })
  // It was heard while the clock was a year ahead.
  hosted.service().list([])
  vi.setSystemTime(Date.now() - 365 * DAY)
  await expect(modelMetadata(model, { maxWaitMs: 0 })).rejects.toThrow('OpenRouter pricing unavailable.')
})
