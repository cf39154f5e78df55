/*
 * Pins how usage records of different tools become one set of counters, and how those counters
 * read as a line of text.
 */
import { expect, it } from 'vitest'
import { normalizeUsage, usageText } from './agentUsage.ts'

it('brings the usage of every tool into one form', () => {
  expect(
    normalizeUsage(
      'claude',
      { input_tokens: 10, output_tokens: 0, cache_read_input_tokens: 100, cache_creation_input_tokens: 1 },
      0.5,
    ),
  ).toEqual({
    type: 'usage',
    inputTokens: 10,
    totalInputTokens: 111,
    uncachedInputTokens: 10,
    cacheReadTokens: 100,
    cacheWriteTokens: 1,
    outputTokens: 0,
    costUsd: 0.5,
  })
  // Here the cached tokens are part of the input: 10 - 12 is negative, so the uncached share is
  // left out, as is the output of -1.
  expect(normalizeUsage('codex', { input_tokens: 10, cached_input_tokens: 12, output_tokens: -1 })).toEqual({
    type: 'usage',
    inputTokens: 10,
    totalInputTokens: 10,
    cacheReadTokens: 12,
  })
  // A null does not count as reported, so the next field name is tried.
  expect(normalizeUsage('cursor', { inputTokens: null, input_tokens: 7 })).toEqual({ type: 'usage', inputTokens: 7 })
  expect(normalizeUsage('gemini', 'none')).toEqual({ type: 'usage' })
})

it('writes usage as one line', () => {
  expect(usageText({ inputTokens: 1200, outputTokens: 30 })).toBe('1,200 in (native) · 30 out')
  expect(usageText({ totalInputTokens: 5, inputTokens: 3, costUsd: 0.0015, costKind: 'billed' })).toBe(
    '5 total in · $0.001500 billed USD',
  )
  // Without a `costKind` the cost counts as an estimate.
  expect(usageText({ costUsd: 0.5 })).toBe('≈ $0.500 API-equivalent')
  expect(usageText({})).toBe('')
})
