/*
 * Pins the pure decisions that pick a worker, a stronger successor, a reviewer and the path of a
 * follow-up, and that compare findings between review rounds. A small factory builds the agents,
 * and one shared roster serves the worker and escalation cases, which expect positions in it.
 * Tables cover thresholds, so their rows sit on or close to a limit.
 */
import { expect, test } from 'vitest'
import type { AgentConfig, AgentProvider, Tier } from '../../shared/types.ts'
import {
  findingsLedger,
  followUpRoute,
  pickEscalatedWorker,
  pickWorker,
  resolvedFindings,
  reviewerFor,
  similar,
} from './routing.ts'

/**
 * Without a tier the key is left out, and routing then counts the agent as standard.
 */
const agent = (provider: AgentProvider, tier?: Tier, model = `${provider}-${tier}`): AgentConfig => ({
  provider,
  model,
  ...(tier ? { tier } : {}),
})

/**
 * Order matters: the expected indexes below are positions in this list.
 */
const roster = [agent('openrouter', 'light'), agent('codex', 'hard'), agent('claude', 'light'), agent('gemini')]

// Suggestion 0 loses for light work because a subscription worker of that tier exists, which
// removes the openrouter one from the pool. An unknown tier has rank -1, so the search starts at
// hard.
test.each<[Tier, number | undefined, number]>([
  ['light', undefined, 2],
  ['light', 0, 2],
  ['light', 1, 2],
  ['trivial', undefined, 2],
  ['standard', undefined, 3],
  ['hard', 1, 1],
  ['unknown' as Tier, undefined, 1],
])('for %s work with suggestion %s takes worker %i', (tier, suggestion, index) => {
  expect(pickWorker(roster, tier, suggestion)).toEqual({ worker: roster[index], index })
})

test('a roster without the tier gives the nearest more capable worker, else a less capable one', () => {
  const hosted = [agent('openrouter', 'hard'), agent('openrouter', 'hard', 'second'), agent('claude', 'trivial')]
  expect(pickWorker(hosted, 'standard', 1).index).toBe(1)
  expect(pickWorker(hosted.slice(2), 'standard').index).toBe(0)
  expect(() => pickWorker([], 'light')).toThrow('No workers configured for this project')
})

test('a reviewer of another family judges the change when there is a capable one', () => {
  const [claude, codexHard, codexLight, gemini] = [
    agent('claude'),
    agent('codex', 'hard'),
    agent('codex', 'light'),
    agent('gemini'),
  ]
  const reviewer = (workers: readonly AgentConfig[], worker = claude, crossFamily = true): AgentConfig =>
    reviewerFor(claude, worker, workers, crossFamily)
  // Hard beats standard whatever the order of the list.
  expect(reviewer([gemini, codexHard])).toBe(codexHard)
  expect(reviewer([codexLight, gemini])).toBe(gemini)
  // A light worker is not capable enough and an openrouter one never counts, so the configured
  // reviewer stays.
  expect(reviewer([codexLight, agent('openrouter', 'hard')])).toBe(claude)
  expect(reviewer([codexHard], claude, false)).toBe(claude)
  expect(reviewer([codexHard], gemini)).toBe(claude)
})

test('a worker hands over only to a more capable one of the roster', () => {
  expect(pickEscalatedWorker(roster, agent('claude', 'light'))).toEqual({
    worker: roster[3],
    from: 'light',
    to: 'standard',
  })
  expect(pickEscalatedWorker(roster, agent('gemini'))).toEqual({ worker: roster[1], from: 'standard', to: 'hard' })
  expect(pickEscalatedWorker(roster, agent('codex', 'hard'))).toBeNull()
  expect(pickEscalatedWorker(roster, agent('cursor', 'light'))).toBeNull()
  // The search for a standard worker falls back to the same light one, whose rank is no higher.
  expect(pickEscalatedWorker([agent('claude', 'light')], agent('claude', 'light'))).toBeNull()
})

// Shared words are divided by all distinct words, and 0.6 is enough: the first pair gives 5/6, the
// second 4/7.
test.each([
  ['Missing null check in parser', 'missing null check in the parser.', true],
  ['Fix the null check in parser', 'Fix null check in lexer', false],
  ['Ärger mit Größen', 'ärger mit größen!', true],
  ['Add tests', 'Add docs', false],
  ['?', 'Add docs', false],
])('%j and %j say the same: %s', (one, other, same) => {
  expect(similar(one, other)).toBe(same)
})

test('findings are matched with those of earlier rounds', () => {
  const earlier = [
    ['Missing tests', 'Wrong name'],
    ['Missing tests.', 'Typo in title'],
  ]
  expect(findingsLedger(earlier, ['missing tests', 'Race at start'])).toEqual([
    { text: 'missing tests', status: 'repeated', firstSeenRound: 1 },
    { text: 'Race at start', status: 'new' },
  ])
  // Only the last earlier round counts, so "Wrong name" from round 1 is not listed.
  expect(resolvedFindings(earlier, ['missing tests'])).toEqual(['Typo in title'])
  expect(resolvedFindings([], ['missing tests'])).toEqual([])
})

// Both limits are inclusive, and "rewrites" passes because the pattern matches whole words.
test.each([
  ['Please rewrite the header', 0, 'orchestrate'],
  ['It rewrites the header', 0, 'resume'],
  [' /PLAN it', 0, 'orchestrate'],
  ['Split it into two', 0, 'orchestrate'],
  ['x'.repeat(1200), 2, 'resume'],
  ['x'.repeat(1201), 0, 'orchestrate'],
  ['Use this', 3, 'orchestrate'],
])('the follow-up %.30j with %i files goes to %s', (text, files, route) => {
  expect(followUpRoute(text, files)).toBe(route)
})
