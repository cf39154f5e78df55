import { asRecord, present } from './json.ts'
import type { SubscriptionProvider, UsageCounters } from './types.ts'

export type UsageEvent = { readonly type: 'usage' } & UsageCounters

/** The value when it is a usable count, else nothing. */
export function counter(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined
}

type ReportedCounter = 'inputTokens' | 'cacheReadTokens' | 'cacheWriteTokens' | 'outputTokens' | 'reasoningTokens'

/** What each tool calls its counters, the preferred name first. */
const FIELDS: Readonly<Record<SubscriptionProvider, Readonly<Record<ReportedCounter, readonly string[]>>>> = {
  claude: {
    inputTokens: ['input_tokens'],
    cacheReadTokens: ['cache_read_input_tokens'],
    cacheWriteTokens: ['cache_creation_input_tokens'],
    outputTokens: ['output_tokens'],
    reasoningTokens: [],
  },
  codex: {
    inputTokens: ['input_tokens'],
    cacheReadTokens: ['cached_input_tokens'],
    cacheWriteTokens: ['cache_write_input_tokens'],
    outputTokens: ['output_tokens'],
    reasoningTokens: ['reasoning_output_tokens'],
  },
  gemini: {
    inputTokens: ['input_tokens'],
    cacheReadTokens: ['cache_read_tokens'],
    cacheWriteTokens: ['cache_write_tokens'],
    outputTokens: ['output_tokens'],
    reasoningTokens: ['thinking_tokens'],
  },
  cursor: {
    inputTokens: ['inputTokens', 'input_tokens'],
    cacheReadTokens: ['cacheReadTokens', 'cache_read_tokens'],
    cacheWriteTokens: ['cacheWriteTokens', 'cache_write_tokens'],
    outputTokens: ['outputTokens', 'output_tokens'],
    reasoningTokens: ['reasoningTokens', 'thinking_tokens'],
  },
}

/** Turns the final usage record of a tool into the one form that all agents share. */
export function normalizeUsage(provider: SubscriptionProvider, usage: unknown, costUsd?: unknown): UsageEvent {
  const raw = asRecord(usage)
  const read = (name: ReportedCounter): number | undefined =>
    counter(FIELDS[provider][name].map((field) => raw[field]).find((value) => value !== undefined && value !== null))
  const inputTokens = read('inputTokens')
  const cacheReadTokens = read('cacheReadTokens')
  const cacheWriteTokens = read('cacheWriteTokens')
  const thinking = provider === 'claude' ? asRecord(raw['output_tokens_details'])['thinking_tokens'] : undefined
  return {
    type: 'usage',
    ...present({
      inputTokens,
      ...inputShares(provider, inputTokens, cacheReadTokens, cacheWriteTokens),
      cacheReadTokens,
      cacheWriteTokens,
      outputTokens: read('outputTokens'),
      reasoningTokens: read('reasoningTokens') ?? counter(thinking),
      costUsd: counter(costUsd),
    }),
  }
}

/** Codex counts cached tokens among its input, Claude Code beside it; of the others nobody knows. */
function inputShares(
  provider: SubscriptionProvider,
  input = NaN,
  cacheRead = NaN,
  cacheWrite = NaN,
): Pick<Partial<Record<keyof UsageCounters, number | undefined>>, 'totalInputTokens' | 'uncachedInputTokens'> {
  if (provider === 'claude') {
    return { totalInputTokens: counter(input + cacheRead + cacheWrite), uncachedInputTokens: counter(input) }
  }
  if (provider !== 'codex') return {}
  return { totalInputTokens: counter(input), uncachedInputTokens: counter(input - cacheRead) }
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
