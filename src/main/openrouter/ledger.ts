import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { asRecord, textOf } from '../../shared/json.ts'
import type { OpenRouterBudget } from '../../shared/openrouterViews.ts'
import { transaction } from '../db/open.ts'
import {
  finishRequest,
  insertRequest,
  isGenerationOfAnother,
  listOpenRequests,
  type OpenRequest,
  releaseRequest,
  setGeneration,
  settleRequest,
  sumRequests,
  type WeekSums,
} from '../db/openrouterRequests.ts'
import { setting, writeSetting } from '../db/settings.ts'
import { changed, credential, pruneCredentials } from './connection.ts'
import { UNITS_PER_USD, usdUnits, validateLimit } from './money.ts'
import { OpenRouterRefusal } from './refusal.ts'
import { askService } from './service.ts'

const DAY = 86_400_000
const WEEK = 7 * DAY

const LIMIT = 'openrouter.limitUnits'
const LOOKUP_LIMIT_MS = 10_000
const GENERATION_ID = /^(?:gen-|resp_)[\w.:-]{1,250}$/

const limitInput = z.strictObject({ limitUsd: z.unknown() })

/** A week begins on Monday at midnight UTC. */
export function weekStart(time = Date.now()): number {
  const midnight = new Date(time).setUTCHours(0, 0, 0, 0)
  const daysSinceMonday = (new Date(midnight).getUTCDay() + 6) % 7
  return midnight - daysSinceMonday * DAY
}

/** Null means unlimited. */
function limitUnits(): number | null {
  return setting<number | null>(LIMIT, null)
}

function totals(week: number): WeekSums {
  const sums = sumRequests(week)
  if (!Object.values(sums).every(Number.isSafeInteger)) {
    throw new Error('OpenRouter ledger exceeds the supported monetary range.')
  }
  return sums
}

export function budget(time = Date.now()): OpenRouterBudget {
  const week = weekStart(time)
  const limit = limitUnits()
  const { spent, reserved, pending, prior } = totals(week)
  return {
    limitUsd: limit === null ? null : limit / UNITS_PER_USD,
    spentUsd: spent / UNITS_PER_USD,
    reservedUsd: reserved / UNITS_PER_USD,
    remainingUsd: limit === null ? null : Math.max(0, limit - spent - reserved) / UNITS_PER_USD,
    weekStartsAt: week,
    resetsAt: week + WEEK,
    pendingRequests: pending,
    priorReservedUsd: prior / UNITS_PER_USD,
  }
}

export function setBudget(input: unknown): OpenRouterBudget {
  const parsed = limitInput.safeParse(input)
  if (!parsed.success || !('limitUsd' in parsed.data)) throw new Error('Invalid weekly budget request.')
  writeSetting(LIMIT, validateLimit(parsed.data.limitUsd))
  changed()
  return budget()
}

/** Sets aside the most that a request can cost and gives the reservation's id. Refuses when the week's limit is too low. */
export function reserve(model: string, credentialId: string, units: number, time = Date.now()): string {
  if (!Number.isSafeInteger(units) || units < 0) throw new Error('Invalid request reservation.')
  const id = randomUUID()
  const week = weekStart(time)
  transaction(() => {
    const limit = limitUnits()
    const { spent, reserved } = totals(week)
    if (limit !== null && (limit === 0 || BigInt(spent) + BigInt(reserved) + BigInt(units) > BigInt(limit))) {
      throw new OpenRouterRefusal('kivo_budget_exhausted', exhaustedText(units, week + WEEK))
    }
    insertRequest({ id, credentialId, weekStart: week, model, reservedUnits: units, createdAt: time })
  }, 'immediate')
  changed()
  return id
}

function exhaustedText(units: number, resetsAt: number): string {
  const charge = (units / UNITS_PER_USD).toFixed(6)
  return `OpenRouter weekly budget exhausted or insufficient for this request's maximum charge ($${charge}). Spent and pending requests share the limit across all projects. Adjust OpenRouter settings or wait until ${new Date(resetsAt).toISOString()}.`
}

/** What found no room on the disk. Nobody else knows it. */
const unwritten: (() => unknown)[] = []

/** Writes now, or else as soon as that is possible; until then the presumed outcome counts. */
function book<T>(write: () => T, presumed: T): T {
  try {
    return write()
  } catch (error) {
    console.warn('Could not write down yet what has become of a request to a hosted model', error)
    unwritten.push(write)
    return presumed
  }
}

/** Fails while there is still no room. */
function bookUnwritten(): void {
  if (unwritten.length === 0) return
  for (let write = unwritten[0]; write; write = unwritten[0]) {
    write()
    unwritten.shift()
  }
  changed()
}

/** Tells whether the request now carries exactly this generation id. */
export function rememberGeneration(reservationId: string, generationId: unknown): boolean {
  return (
    typeof generationId === 'string' &&
    GENERATION_ID.test(generationId) &&
    book(() => setGeneration(reservationId, generationId), true)
  )
}

export function generationOwnedElsewhere(reservationId: string, generationId: unknown): boolean {
  return typeof generationId === 'string' && isGenerationOfAnother(reservationId, generationId)
}

/** Who wants to hear what requests did cost. That of an answer which broke off is known long after its run has ended. */
const listeners = new Map<string, (costUsd: number) => void>()

export function onSettled(reservationId: string, listener: (costUsd: number) => void): void {
  listeners.set(reservationId, listener)
}

/** Writes down what the request did cost, unless that makes no sense or is known already. */
export function settle(reservationId: string, reportedCost: unknown): void {
  let units: number
  try {
    units = usdUnits(reportedCost)
  } catch {
    return
  }
  const now = Date.now()
  if (!book(() => closed(settleRequest(reservationId, units, now)), true)) return
  changed()
  listeners.get(reservationId)?.(units / UNITS_PER_USD)
  listeners.delete(reservationId)
}

/** Frees the reservation of a request that was rejected before anything was generated. */
export function releaseRejected(reservationId: string): boolean {
  const now = Date.now()
  if (!book(() => closed(releaseRequest(reservationId, now)), true)) return false
  changed()
  listeners.delete(reservationId)
  return true
}

function closed(isClosed: boolean): boolean {
  if (isClosed) pruneCredentials()
  return isClosed
}

/** From now on the cost may be looked up. */
export function requestFinished(reservationId: string): void {
  const now = Date.now()
  book(() => finishRequest(reservationId, now), undefined)
}

export const pendingRequests = listOpenRequests

let reconciling = false

/** Asks the provider for what finished requests did cost, one after the other. */
export async function reconcile(signal?: AbortSignal): Promise<void> {
  if (reconciling) return
  reconciling = true
  try {
    bookUnwritten()
    for (const request of pendingRequests()) {
      const cost = await lookUpCost(request, signal)
      if (signal?.aborted) return
      if (cost !== undefined) settle(request.id, cost)
    }
  } finally {
    reconciling = false
  }
}

/** Undefined while the cost is not known. */
async function lookUpCost(request: OpenRequest, signal: AbortSignal | undefined): Promise<unknown> {
  const { generationId, finishedAt, credentialId } = request
  if (generationId === null || finishedAt === null) return undefined
  const key = credential(credentialId)?.key
  if (key === undefined) return undefined
  try {
    const path = `/generation?id=${encodeURIComponent(generationId)}`
    const answer = await askService(path, LOOKUP_LIMIT_MS, { key, ...(signal ? { signal } : {}) })
    const data = asRecord(asRecord(answer)['data'])
    const hasEnded =
      textOf(data['finish_reason']) !== undefined ||
      textOf(data['native_finish_reason']) !== undefined ||
      data['cancelled'] === true
    return data['id'] === generationId && hasEnded ? data['total_cost'] : undefined
  } catch {
    return undefined
  }
}
