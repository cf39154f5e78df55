/*
 * Checks how stored settings are read and which are accepted. Reading is lenient: an unusable
 * documents folder or scan depth falls back to a default, and a depth out of range is clamped.
 * Validation is strict, and on success gives back the very object it got.
 */
import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS, docsDir, normalizeDocsDir, repoScanDepth } from './settings.ts'
import { validateProjectSettings } from './settingsSchema.ts'

test.each([
  [' ./docs/plans/ ', 'docs/plans'],
  ['notes//a/./b', 'notes/a/b'],
  ['a\\b', 'a/b'],
  ['..', null],
  ['/abs', null],
  ['C:\\x', null],
  ['a/../b', null],
  ['.git/x', null],
  ['.github', null],
  ['src/.GIT', null],
  ['./', null],
  ['a\nb', null],
  [7, null],
])('documents folder %j becomes %j', (value, expected) => {
  // A path with ".." is refused, not resolved, and ".git" is recognised in upper case too.
  expect(normalizeDocsDir(value)).toBe(expected)
})

test('settings without a usable documents folder use "docs"', () => {
  expect(docsDir({ docsDir: '../x' })).toBe('docs')
  expect(docsDir({})).toBe('docs')
})

test.each([
  [undefined, 1],
  ['3', 1],
  [Number.NaN, 1],
  [Infinity, 1],
  [-2, 1],
  [2.7, 2],
  [9, 5],
])('scan depth %j counts as %i', (depth, expected) => {
  // Infinity is not finite and so gives 1, whereas 9 is clamped to 5.
  expect(repoScanDepth({ repoScanDepth: depth })).toBe(expected)
})

const { agents } = DEFAULT_SETTINGS
const worker = { provider: 'claude', model: 'm' }

test.each<[string, unknown]>([
  ['an extra field', { ...DEFAULT_SETTINGS, extra: 1 }],
  ['an extra role', { ...DEFAULT_SETTINGS, agents: { ...agents, extra: worker } }],
  ['an extra field of a worker', { ...DEFAULT_SETTINGS, agents: { ...agents, workers: [{ ...worker, key: 'k' }] } }],
  ['an unknown provider', { ...DEFAULT_SETTINGS, chatAgent: { ...worker, provider: 'other' } }],
  ['a model with a blank', { ...DEFAULT_SETTINGS, chatAgent: { ...worker, model: 'a b' } }],
  ['a model that is too long', { ...DEFAULT_SETTINGS, chatAgent: { ...worker, model: 'm'.repeat(257) } }],
  ['half a review round', { ...DEFAULT_SETTINGS, maxReviewRounds: 1.5 }],
  ['null for an optional field', { ...DEFAULT_SETTINGS, chatAgent: null }],
  ['a missing field', { agents }],
])('refuses settings with %s', (_fault, settings) => {
  // The message is the same for every fault, so a row's base has to be valid apart from what its
  // title names.
  expect(() => validateProjectSettings(settings)).toThrow('Invalid project settings. Choose a supported provider')
})

test('gives valid settings back as they came', () => {
  // Depth 12 passes because the schema asks only for an integer; the limit of 5 applies on
  // reading.
  const settings = { ...DEFAULT_SETTINGS, mcpOverrides: { a: false }, repoScanDepth: 12 }
  expect(validateProjectSettings(settings)).toBe(settings)
})
