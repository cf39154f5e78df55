/*
 * Brings the usage records of the tools into shared counters and writes those counters as text.
 * The field names, and whether cached input is counted within the input or beside it, come from
 * `PROGRAMS`. Both directions pass their numbers through `counter`, so an unusable value is left
 * out instead of being shown as zero.
 */
import { asRecord, present } from './json.ts'
import { PROGRAMS, type SubscriptionProvider } from './programs/index.ts'
import type { ReportedCounter } from './programs/program.ts'
import type { UsageCounters } from './types.ts'

type UsageEvent = { readonly type: 'usage' } & UsageCounters

/** The value when it is a usable count, else nothing. */
export function counter(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined
}

/** Turns the final usage record of a tool into the one form that all agents share. */
export function normalizeUsage(provider: SubscriptionProvider, usage: unknown, costUsd?: unknown): UsageEvent {
  const { counters } = PROGRAMS[provider]
  // Walks a dotted path, so "a.b" reads `usage.a.b`.
  const field = (path: string): unknown =>
    path.split('.').reduce((value: unknown, name) => asRecord(value)[name], usage)
  // The first name with a value wins, even if `counter` then rejects that value; later names are
  // not tried.
  const read = (name: ReportedCounter): number | undefined =>
    counter(counters[name].map(field).find((value) => value !== undefined && value !== null))
  const inputTokens = read('inputTokens')
  const cacheReadTokens = read('cacheReadTokens')
  const cacheWriteTokens = read('cacheWriteTokens')
  return {
    type: 'usage',
    ...present({
      inputTokens,
      ...inputShares(provider, inputTokens, cacheReadTokens, cacheWriteTokens),
      cacheReadTokens,
      cacheWriteTokens,
      outputTokens: read('outputTokens'),
      reasoningTokens: read('reasoningTokens'),
      costUsd: counter(costUsd),
    }),
  }
}

/**
 * A missing count becomes NaN, which makes every sum it enters NaN, and `counter` turns that into
 * nothing. So a total is never given from incomplete parts.
 */
function inputShares(
  provider: SubscriptionProvider,
  input = NaN,
  cacheRead = NaN,
  cacheWrite = NaN,
): Pick<Partial<Record<keyof UsageCounters, number | undefined>>, 'totalInputTokens' | 'uncachedInputTokens'> {
  switch (PROGRAMS[provider].cachedInput) {
    // Input 10, cache read 100 and cache write 1 give a total of 111, of which 10 are uncached.
    case 'beside':
      return { totalInputTokens: counter(input + cacheRead + cacheWrite), uncachedInputTokens: counter(input) }
    case 'included':
      return { totalInputTokens: counter(input), uncachedInputTokens: counter(input - cacheRead) }
    default:
      return {}
  }
}

/** A usage event as one line of the timeline; empty when it says nothing. */
export function usageText(usage: UsageCounters): string {
  const part = (value: unknown, label: string): readonly string[] => {
    const count = counter(value)
    return count === undefined ? [] : [`${count.toLocaleString()} ${label}`]
  }
  const total = part(usage.totalInputTokens, 'total in')
  const cost = counter(usage.costUsd)
  const costText =
    usage.costKind === 'billed' ? `$${cost?.toFixed(6)} billed USD` : `≈ $${cost?.toFixed(3)} API-equivalent`
  // The total takes the place of the native input, so the line never shows both.
  return [
    ...(total.length > 0 ? total : part(usage.inputTokens, 'in (native)')),
    ...part(usage.uncachedInputTokens, 'uncached'),
    ...part(usage.cacheReadTokens, 'cache read'),
    ...part(usage.cacheWriteTokens, 'cache write'),
    ...part(usage.outputTokens, 'out'),
    ...part(usage.reasoningTokens, 'reasoning detail'),
    ...(cost === undefined ? [] : [costText]),
  ].join(' · ')
}
