/*
 * Checks how models are added to one tier and change places in it, while the roster holds all
 * tiers in a single list. The entries carry indexes into that whole list, which is what the edits
 * work with.
 */
import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../../shared/settings.ts'
import type { AgentConfig, ModelOption } from '../../../../shared/types.ts'
import { nextModelForTier, swapped, tierEntries, withAdded, type Roster } from './rosterEdits.ts'

const { workers } = DEFAULT_SETTINGS.agents
/**
 * Its model is passed as a migrated one below, so additions go before it.
 */
const OLD: AgentConfig = { provider: 'openrouter', model: 'old', label: 'Old', tier: 'hard' }
const limits = {
  contextLength: 1000,
  maxCompletionTokens: null,
  pricing: {},
  inputModalities: [],
  outputModalities: [],
}
/**
 * 'mute' comes first but lacks 'tools', so the choice has to fall on 'able'.
 */
const MODELS: readonly ModelOption[] = [
  { provider: 'openrouter', model: 'mute', label: 'Mute', openrouter: { ...limits, supportedParameters: [] } },
  { provider: 'openrouter', model: 'able', label: 'Able', openrouter: { ...limits, supportedParameters: ['tools'] } },
]

test('a tier gets the models of all subscriptions, then a hosted one, then the first again', () => {
  let roster: Roster = [...workers, OLD]
  for (let press = 0; press < 5; press++) {
    // Computed anew per press, as an insertion moves OLD one place on. Three presses bring the
    // missing subscriptions, the fourth 'Able', and the fifth finds nothing new and repeats Opus
    // 5.5.
    const entries = tierEntries(roster, 'hard', ['old'])
    roster = withAdded(roster, entries, nextModelForTier('hard', entries, MODELS))
  }
  const labels = tierEntries(roster, 'hard', ['old']).map(({ agent }) => agent.label)
  expect(labels).toEqual(['Sol 6.1', 'Opus 5.5', 'Gemini 4 Neon (High)', 'Composer 2.5', 'Able', 'Opus 5.5', 'Old'])
  expect(roster.filter(({ tier }) => tier !== 'hard')).toEqual(workers.slice(1))
})

test('a move leaves what lies between, of other tiers, in its place', () => {
  // The hard tier now stands at index 0 and 5, with four workers of other tiers between.
  const roster: Roster = [...workers, { provider: 'claude', model: 'claude-opus-5-5', tier: 'hard' }]
  const [first, second] = tierEntries(roster, 'hard', [])
  const moved = swapped(roster, first!.index, second!.index)
  expect(moved).toEqual([roster[5], ...workers.slice(1), roster[0]])
})
