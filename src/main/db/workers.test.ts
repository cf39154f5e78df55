/*
 * Checks how the worker roster and the role defaults are put together from stored settings, and
 * what happens when these are missing, invalid or in an older form. The tests write raw settings
 * first, then read through the public functions, which take over the old tier map on the way.
 * Saving is checked from both sides: the roster that comes back, and how it is divided between the
 * two stored lists.
 */
import { expect, test, vi } from 'vitest'
import { useDatabase } from '../../../tests/support/database.ts'
import { DEFAULT_SETTINGS } from '../../shared/settings.ts'
import type { AgentConfig, Tier } from '../../shared/types.ts'
import { setting, writeSetting } from './settings.ts'
import {
  getGlobalRoleDefaults,
  getGlobalWorkers,
  getMigratedOpenRouterModels,
  onWorkersChanged,
  resolveWorkers,
  setGlobalRoleDefaults,
  setGlobalWorkers,
} from './workers.ts'

useDatabase()

const { workers: builtIn, orchestrator, reviewer } = DEFAULT_SETTINGS.agents
const sonnet: AgentConfig = { provider: 'claude', model: 'sonnet', tier: 'standard' }
/**
 * The label equals the model, which is also what a taken-over model gets when the catalog does not
 * list it.
 */
const hosted = (model: string, tier: Tier): AgentConfig => ({ provider: 'openrouter', model, label: model, tier })

test("a project's own workers count until a roster is saved for all", () => {
  expect(getGlobalWorkers()).toEqual(builtIn)
  expect(resolveWorkers([])).toEqual(builtIn)
  expect(resolveWorkers([sonnet])).toEqual([sonnet])
  const heard: unknown[] = []
  const end = onWorkersChanged((roster) => heard.push(roster))
  const saved: AgentConfig[] = [{ provider: 'codex', model: 'mine' }]
  expect(setGlobalWorkers(saved)).toEqual(saved)
  end()
  expect(resolveWorkers([sonnet])).toEqual(saved)
  // The limit is 1000 entries, so 1001 fails by length. The next two have the right shape as lists
  // but hold an entry that isAgentConfig turns down.
  for (const wrong of [
    [],
    Array(1001).fill(sonnet),
    [{ ...sonnet, effort: 'high' }],
    [{ ...sonnet, model: 'a b' }],
    null,
  ]) {
    expect(() => setGlobalWorkers(wrong)).toThrow('Invalid worker configuration. At least one valid model is required.')
  }
  expect(heard).toEqual([saved])
  // Written past the check in setGlobalWorkers. A stored roster with an invalid entry counts as
  // not saved, so the built-in one returns.
  writeSetting('agents.workers', [{ provider: 'nobody' }])
  expect(getGlobalWorkers()).toEqual(builtIn)
})

test('takes over the enabled and capable models of the old tier map, once', () => {
  const metadata = { contextLength: 1, maxCompletionTokens: null, inputModalities: [], outputModalities: ['text'] }
  const listed = (model: string, supportedParameters: string[]) => ({
    provider: 'openrouter',
    model,
    label: `Label ${model}`,
    openrouter: { ...metadata, supportedParameters, pricing: {} },
  })
  writeSetting('openrouter.modelTiers', {
    a: 'hard',
    b: 'unknown',
    c: 'light',
    mute: 'light',
    known: 'hard',
    off: 'hard',
  })
  // Only a and c qualify: b has an unknown tier, mute lacks a needed capability once the catalog
  // lists it, known is in the roster, and toString is no key of the map itself, only inherited.
  // The second a is dropped, and off was never enabled.
  writeSetting('openrouter.enabledModels', ['b', 'a', 'a', 'mute', 'known', 'toString', 'c'])
  writeSetting('agents.workers', [hosted('known', 'hard')])
  // Reading the model of a null entry throws inside the takeover. The error is logged and the done
  // mark is not written, so the next read after the catalog is mended tries again.
  writeSetting('openrouter.catalog', { models: [null] })
  const log = vi.spyOn(console, 'error').mockReturnValue()
  expect(getGlobalWorkers()).toEqual([hosted('known', 'hard')])
  log.mockRestore()
  writeSetting('openrouter.catalog', { models: [listed('a', ['tools']), listed('mute', [])] })
  expect(getMigratedOpenRouterModels()).toEqual(['a', 'c'])
  expect(getGlobalWorkers()).toEqual([
    hosted('known', 'hard'),
    { ...hosted('a', 'hard'), label: 'Label a' },
    hosted('c', 'light'),
  ])
  // A run gets the saved roster alone; taken-over models show up in the editor's list only.
  expect(resolveWorkers([])).toEqual([hosted('known', 'hard')])
  // The mark is set by now, so a later change to the old settings has no effect.
  writeSetting('openrouter.enabledModels', ['off'])
  expect(getMigratedOpenRouterModels()).toEqual(['a', 'c'])
})

const [m, n] = [hosted('m', 'light'), hosted('n', 'light')]
const haiku: AgentConfig = { provider: 'claude', model: 'haiku', tier: 'light' }

// Models count as unmoved only as an unbroken tail of their tier in the old order. With m before
// haiku, the light tier reads m, haiku, n, and the tail is n alone. Swapped, the tail n, m has
// places 1 and 0, so both count as moved. If nothing else is left, the whole roster is saved as
// the user's own.
test.each<[string, readonly AgentConfig[], readonly string[]]>([
  ['left where it is', [sonnet, haiku, m, n], ['m', 'n']],
  ['one moved above another worker', [sonnet, m, haiku, n], ['n']],
  ['moved to another tier', [sonnet, haiku, { ...m, tier: 'hard' }, n], ['n']],
  ['listed twice', [sonnet, haiku, m, m, n], ['n']],
  ['swapped', [sonnet, haiku, n, m], []],
  ['removed', [sonnet, haiku, n], ['n']],
  ['all that is left', [m, n], []],
])('a model taken over from older settings is the last choice until it is moved: %s', (_name, roster, migrated) => {
  writeSetting('openrouter.migratedWorkers', [m, n])
  expect(setGlobalWorkers(roster)).toEqual(roster)
  expect(getMigratedOpenRouterModels()).toEqual(migrated)
  // The roster reads the same either way, so the stored list is checked too: it must hold exactly
  // the entries that are not kept as migrated.
  expect(setting('agents.workers', [])).toEqual(roster.filter(({ model }) => !migrated.includes(model)))
})

test('each role falls back on its own', () => {
  const mine: AgentConfig = { provider: 'codex', model: 'mine' }
  writeSetting('agents.roleDefaults', { orchestrator: mine, reviewer: { provider: 'codex', model: '' } })
  expect(getGlobalRoleDefaults()).toEqual({ orchestrator: mine, reviewer })
  expect(setGlobalRoleDefaults({ orchestrator, reviewer: mine })).toEqual({ orchestrator, reviewer: mine })
  // One role missing, one key too many, and no record at all. The last check shows that the
  // refused inputs left the saved defaults as they were.
  for (const wrong of [{ orchestrator }, { orchestrator, reviewer, worker: mine }, null]) {
    expect(() => setGlobalRoleDefaults(wrong)).toThrow('Invalid role defaults. Choose valid models')
  }
  expect(getGlobalRoleDefaults()).toEqual({ orchestrator, reviewer: mine })
})
