/*
 * Checks in which order agents are tried for a run, and how a run moves along that order as limits
 * are hit and reset. The chain tests flatten a whole chain into one string, so a changed order,
 * tier or duplicate shows at once. The walking tests give a fresh tracker its limits and pass the
 * time in as small numbers, so no result hangs on the real clock.
 */
import { describe, expect, it } from 'vitest'
import {
  type ChainOptions,
  ExhaustionTracker,
  fallbackChain,
  firstFallbackIndex,
  nextFallbackIndex,
  selectOpenRouterFallbacks,
} from './fallback.ts'
import { DEFAULT_SETTINGS } from './settings.ts'
import type { AgentConfig, AgentRole, ModelOption, OpenRouterModelMetadata, Tier } from './types.ts'

/**
 * The expected chains below are built from this default roster, so a change to the default workers
 * can change them too.
 */
const roster = DEFAULT_SETTINGS.agents.workers
const openRouter = (model: string, tier: Tier): AgentConfig => ({ provider: 'openrouter', model, tier })
/**
 * Names its one model after the tier it was asked for, so the end of an expected chain shows which
 * tier was requested: 'hosted-hard/hard' for a hard worker.
 */
const source = (tier: Tier): readonly AgentConfig[] => [openRouter(`hosted-${tier}`, tier)]
/**
 * Writes each agent as model/tier, with '-' where no tier is set.
 */
const names = (agents: readonly AgentConfig[]): string =>
  agents.map(({ model, tier }) => `${model}/${tier ?? '-'}`).join(' ')

describe('fallbackChain', () => {
  const opus: AgentConfig = { provider: 'claude', model: 'claude-opus-5-5' }
  const sonnet: AgentConfig = { provider: 'claude', model: 'claude-sonnet-5-5' }
  const sol: AgentConfig = { provider: 'codex', model: 'gpt-6.1-sol' }
  const hosted = openRouter('m', 'standard')
  const withHosted = [...roster, openRouter('n', 'standard')]

  // Each row holds a title, the agent, its role, the options and the expected chain. A model
  // appears once, at its earliest place. In the reviewer row 'gpt-6.1-sol/hard' has a tier because
  // it comes from the roster, while entries filled in for an agent without a tier show '-'.
  it.each<[string, AgentConfig, AgentRole, ChainOptions, string]>([
    [
      'a hard worker',
      { ...sol, tier: 'hard' },
      'worker',
      { workers: roster },
      'gpt-6.1-sol/hard claude-opus-5-5/hard gemini-4-neon-high/hard composer-2.5/hard ' +
        'claude-sonnet-5-5/hard gpt-6.1-terra/hard gemini-4-neon-medium/hard grok-4.7-high/hard hosted-hard/hard',
    ],
    [
      'a standard worker falls back to its tier first, then to the top models',
      { ...sonnet, tier: 'standard' },
      'worker',
      { workers: roster },
      'claude-sonnet-5-5/standard gpt-6.1-terra/standard gemini-4-neon-medium/standard grok-4.7-high/standard ' +
        'claude-opus-5-5/standard gpt-6.1-sol/standard gemini-4-neon-high/standard composer-2.5/standard hosted-standard/standard',
    ],
    [
      'the roster of a light worker covers codex, its model decides the rest',
      { ...sonnet, tier: 'light' },
      'worker',
      { workers: roster },
      'claude-sonnet-5-5/light gpt-6.1-terra/light gemini-4-neon-medium/light grok-4.7-high/light ' +
        'claude-opus-5-5/light gpt-6.1-sol/light gemini-4-neon-high/light composer-2.5/light hosted-light/light',
    ],
    [
      'a reviewer asks for standard models after the top ones',
      opus,
      'reviewer',
      { workers: roster },
      'claude-opus-5-5/- gpt-6.1-sol/hard gemini-4-neon-high/- composer-2.5/- ' +
        'claude-sonnet-5-5/- gpt-6.1-terra/- gemini-4-neon-medium/- grok-4.7-high/- hosted-standard/standard',
    ],
    [
      'an image generator never uses hosted models',
      sol,
      'imageGenerator',
      { workers: withHosted },
      'gpt-6.1-sol/- claude-opus-5-5/- gemini-4-neon-high/- composer-2.5/- ' +
        'claude-sonnet-5-5/- gpt-6.1-terra/- gemini-4-neon-medium/- grok-4.7-high/-',
    ],
    [
      'a Claude model of Antigravity does not stand for its Gemini models',
      { provider: 'gemini', model: 'claude-opus-5-5-high' },
      'worker',
      {},
      'claude-opus-5-5-high/- claude-opus-5-5/- gpt-6.1-sol/- gemini-4-neon-high/- composer-2.5/- ' +
        'claude-sonnet-5-5/- gpt-6.1-terra/- gemini-4-neon-medium/- grok-4.7-high/- hosted-standard/standard',
    ],
    [
      'a hosted model waits for the configured subscriptions',
      hosted,
      'worker',
      { workers: withHosted },
      'claude-sonnet-5-5/standard gpt-6.1-terra/standard claude-opus-5-5/standard gpt-6.1-sol/standard m/standard n/standard ' +
        'hosted-standard/standard',
    ],
    [
      'a pinned hosted model goes first',
      hosted,
      'worker',
      { workers: withHosted, pinned: true },
      'm/standard claude-sonnet-5-5/standard n/standard claude-opus-5-5/standard gpt-6.1-sol/standard gemini-4-neon-high/standard composer-2.5/standard ' +
        'hosted-standard/standard',
    ],
    [
      'a hosted roster entry that is not usable is left out, the agent itself never',
      hosted,
      'worker',
      { workers: [openRouter('n', 'standard')], canUseOpenRouter: () => false },
      'm/standard claude-opus-5-5/standard gpt-6.1-sol/standard gemini-4-neon-high/standard composer-2.5/standard ' +
        'hosted-standard/standard',
    ],
  ])('%s', (_, agent, role, options, expected) => {
    expect(names(fallbackChain(agent, role, source, options))).toBe(expected)
  })
})

// Starting at 'light', the search goes up to 'hard' and only then down to 'trivial'. 'disabled'
// drops out because it is not enabled, 'unknown' because the catalog lacks it, and the second
// 'light' entry, listed as hard, because that model was already taken.
it('selects hosted models from the tier upwards, then downwards, where they are enabled and capable', () => {
  const metadata: OpenRouterModelMetadata = {
    contextLength: 1000,
    maxCompletionTokens: null,
    inputModalities: ['text'],
    outputModalities: ['text'],
    supportedParameters: ['tools'],
    pricing: {},
  }
  const option = (model: string): ModelOption => ({ provider: 'openrouter', model, label: model, openrouter: metadata })
  const entries = [
    openRouter('hard', 'hard'),
    openRouter('trivial', 'trivial'),
    openRouter('light', 'light'),
    openRouter('disabled', 'light'),
    openRouter('unknown', 'light'),
    openRouter('light', 'hard'),
  ]
  const catalog = ['hard', 'trivial', 'light', 'disabled'].map(option)
  const enabled = ['hard', 'trivial', 'light', 'unknown']
  expect(names(selectOpenRouterFallbacks('light', {}, entries, catalog, enabled))).toBe(
    'light/light hard/hard trivial/trivial',
  )
  // The shared metadata accepts text alone, so asking for image input leaves nobody.
  expect(selectOpenRouterFallbacks('light', { imageInput: true }, entries, catalog, enabled)).toEqual([])
})

describe('walking a chain', () => {
  // Two subscriptions stand ahead of a hosted model, which makes index 2 the paid choice.
  const chain: readonly AgentConfig[] = [
    { provider: 'claude', model: 'claude-opus-5-5' },
    { provider: 'codex', model: 'gpt-6.1-sol' },
    openRouter('x', 'hard'),
  ]

  // The order of these expectations matters: a wrapped pick spends the reset in the tracker, which
  // changes what the next call returns.
  it('returns to a subscription once for each reset before it pays for a hosted model', () => {
    const tracker = new ExhaustionTracker()
    tracker.mark('claude', 600, 0)
    tracker.mark('codex', null, 0)
    // At 500 claude is still blocked until 600, so the hosted model is next.
    expect(nextFallbackIndex(chain, tracker, 1, 500)).toEqual({ index: 2, wrapped: false })
    // A limit ends at its very moment: at 600 claude is free again.
    expect(nextFallbackIndex(chain, tracker, 1, 600)).toEqual({ index: 0, wrapped: true })
    // The reset at 600 was spent by the call before, so claude gets no second turn for it.
    expect(nextFallbackIndex(chain, tracker, 1, 700)).toEqual({ index: 2, wrapped: false })
    // The old limit has run out, so this one replaces it and brings a new reset at 900.
    tracker.mark('claude', 900, 700)
    expect(nextFallbackIndex(chain, tracker, 1, 900)).toEqual({ index: 0, wrapped: true })
  })

  it('ends when everything is used up without a known reset', () => {
    const tracker = new ExhaustionTracker()
    // The key 'openrouter' blocks hosted models as a whole, and null never runs out, not even at
    // 1e12.
    for (const key of ['claude', 'codex', 'openrouter']) tracker.mark(key, null, 0)
    expect(nextFallbackIndex(chain, tracker, 2, 1e12)).toBeNull()
  })

  it('passes over an agent whose usage figures are full, until nobody else is left', () => {
    const tracker = new ExhaustionTracker()
    // Noted from usage figures, not from a failure of claude itself, so it can still be tried as a
    // last resort.
    tracker.noteFull('claude', 600, 0)
    expect(firstFallbackIndex(chain, tracker, 0)).toBe(1)
    tracker.mark('codex', null, 0)
    tracker.mark('openrouter', null, 0)
    expect(firstFallbackIndex(chain, tracker, 0)).toBe(0)
    // Claude is picked although its limit still holds, so this is not a wrap: nothing has been
    // reset.
    expect(nextFallbackIndex(chain, tracker, 2, 0)).toEqual({ index: 0, wrapped: false })
    // It was busy, and its own word counts from now on.
    tracker.mark('claude', 300, 0, 'busy')
    // Has no effect, since figures don't replace what the agent itself reported; the limit stays
    // at 300.
    tracker.noteFull('claude', 600, 0)
    // Claude's block now rests on its own failure, so the last resort is gone too.
    expect(nextFallbackIndex(chain, tracker, 0, 0)).toBeNull()
    expect(firstFallbackIndex(chain, tracker, 300)).toBe(0)
  })

  // The Claude model served by the gemini provider draws on the separate key 'gemini/claude', so a
  // mark on 'claude' leaves it free.
  it('blocks the quota that a failure names, and nothing beside it', () => {
    const tracker = new ExhaustionTracker()
    tracker.mark('claude', 100, 0)
    const blocked = (provider: AgentConfig['provider'], model: string): boolean =>
      tracker.isExhausted({ provider, model }, 50)
    expect(blocked('claude', 'claude-sonnet-5-5')).toBe(true)
    expect(blocked('gemini', 'claude-opus-5-5-high')).toBe(false)
  })

  it('only ever extends a limit that still holds', () => {
    const tracker = new ExhaustionTracker()
    tracker.mark('codex', 100, 0)
    // Ignored, because 50 ends before the 100 that still holds; otherwise the check at 99 would
    // fail.
    tracker.mark('codex', 50, 0)
    expect(tracker.has('codex', 99)).toBe(true)
    // Null outlasts any time, so it replaces 100, and the later mark of 200 can't shorten it.
    tracker.mark('codex', null, 10)
    tracker.mark('codex', 200, 20)
    expect(tracker.has('codex', 1e12)).toBe(true)
  })
})
