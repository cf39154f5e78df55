/*
 * Checks the pure functions behind the project draft: comparing contents, laying a user's edits
 * over settings that changed meanwhile, cleaning settings before they are stored, and going back
 * to default agents. The merge tests work with three versions of one project, namely stored,
 * before and edited, and expect the stored value wherever before and edited agree.
 */
import { describe, expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../../../shared/settings.ts'
import type { AgentConfig, Project, ProjectSettingsData } from '../../../../../shared/types.ts'
import { cleanSettings, isBadDocsDir, sameContent, withDefaultAgents, withEdits } from './projectEdits.ts'

/**
 * The given settings lie over the defaults one field deep, so a test that passes `agents` must
 * spread the default agents itself. Id, path and creation time are fixed, so that two projects
 * differ only in name and settings.
 */
const project = (settings: Partial<ProjectSettingsData> = {}, name = 'Ferry'): Project => ({
  id: 'ferry',
  name,
  path: '/ferry',
  createdAt: 1,
  settings: { ...DEFAULT_SETTINGS, ...settings },
})
/**
 * The two agents have different providers, so a result that took the wrong one is noticed.
 */
const sol: AgentConfig = { provider: 'codex', model: 'gpt-6.1-sol' }
const neon: AgentConfig = { provider: 'gemini', model: 'gemini-4-neon' }

// Key order, undefined fields and empty records make no difference, at any depth. An empty string
// and true do count as values, and lists are compared by position. Null is treated as an empty
// record, which still differs from the number 0.
test.each([
  [{ a: 1, b: undefined }, { a: 1 }, true],
  [{ a: 1, b: [{ c: 2, d: 3 }] }, { b: [{ d: 3, c: 2 }], a: 1 }, true],
  [{ texts: {} }, {}, true],
  [{ docsDir: '' }, {}, false],
  [{ on: true }, {}, false],
  [['a', 'b'], ['b', 'a'], false],
  [{ a: null }, { a: 0 }, false],
])('%j and %j say the same: %j', (a, b, same) => {
  expect(sameContent(a, b)).toBe(same)
})

describe('edits over settings that have changed meanwhile', () => {
  const before = project({ mcpOverrides: { maps: true }, repoDescriptions: { api: 'Old' } })

  // The user changed the name, the orchestrator and the text for 'web', so these come from
  // `edited`. The reviewer, `maps` and the text for 'api' are equal in `before` and `edited`, so
  // the stored values win, and `repos` survives although neither of them knows it.
  test('lay over them only what the user has changed', () => {
    const edited = project(
      {
        ...before.settings,
        agents: { ...DEFAULT_SETTINGS.agents, orchestrator: sol },
        repoDescriptions: { api: 'Old', web: 'New' },
      },
      'Boats',
    )
    const stored = project({
      agents: { ...DEFAULT_SETTINGS.agents, reviewer: neon },
      mcpOverrides: { maps: false },
      repoDescriptions: { api: 'Newer' },
      repos: ['api', 'web'],
    })
    expect(withEdits(stored, before, edited)).toMatchObject({
      name: 'Boats',
      settings: {
        agents: { orchestrator: sol, reviewer: neon },
        mcpOverrides: { maps: false },
        repoDescriptions: { api: 'Newer', web: 'New' },
        repos: ['api', 'web'],
      },
    })
  })

  test('never mix one agent out of two', () => {
    const opus = DEFAULT_SETTINGS.agents.reviewer
    // Only the model differs from the default, while the stored reviewer has another provider.
    // Merging field by field would pair that provider with this model; the agent must come whole
    // from the edited side.
    const edited = project({
      agents: { ...DEFAULT_SETTINGS.agents, reviewer: { ...opus, model: 'claude-sonnet-5-5' } },
    })
    const stored = project({ agents: { ...DEFAULT_SETTINGS.agents, reviewer: sol } })
    expect(withEdits(stored, project(), edited).settings.agents.reviewer).toEqual({
      ...opus,
      model: 'claude-sonnet-5-5',
    })
  })

  test('take away what the user has taken away', () => {
    const { settings } = withEdits(before, before, project({}))
    // The field is missing in the edited settings but present before, so the merge takes undefined
    // and drops it. The repository texts are merged separately and come back as an empty record,
    // which is why the next check expects {} and not absence.
    expect(settings).not.toHaveProperty('mcpOverrides')
    expect(settings.repoDescriptions).toEqual({})
  })
})

test('what is stored is clean, except for deploy commands', () => {
  // Blank entries go: 'web' disappears, and the descriptions vanish as a whole because nothing is
  // left in them. Verify commands are trimmed only at the ends, so the indentation before 'b'
  // stays, while ' make ' keeps its spaces.
  const cleaned = cleanSettings({
    ...DEFAULT_SETTINGS,
    docsDir: ' ./plans/ ',
    deployCommands: { api: ' make ', web: '  ' },
    verifyCommands: { api: '\n a\n  b \n' },
    repoDescriptions: { api: '\n' },
  })
  expect(cleaned).toEqual({
    ...DEFAULT_SETTINGS,
    docsDir: 'plans',
    deployCommands: { api: ' make ' },
    verifyCommands: { api: 'a\n  b' },
  })
  expect(cleanSettings({ ...DEFAULT_SETTINGS, docsDir: ' ' })).toEqual(DEFAULT_SETTINGS)
  // A blank folder is not bad, since it means that none was chosen; going up with '..' and the
  // '.github' folder are refused.
  expect(
    ['../plans', '.github/plans', ' ', 'plans'].map((docsDir) => isBadDocsDir({ ...DEFAULT_SETTINGS, docsDir })),
  ).toEqual([true, true, false, false])
})

test('default agents leave the repositories and the chat mode alone', () => {
  // `kept` must come through unchanged, and the fields in `dropped` must fall back to the
  // defaults, so the expected value below leaves `dropped` out.
  const kept = { chatMode: 'agent', repos: ['api'], deployCommands: { api: 'make' } } as const
  const dropped = {
    docsDir: 'plans',
    verifyCommands: { api: 'test' },
    chatAgent: sol,
    verifyGates: false,
    autoStart: false,
  }
  // The role defaults replace only the roles they name; the other agents stay as in the default
  // settings.
  expect(
    withDefaultAgents({ ...DEFAULT_SETTINGS, ...kept, ...dropped }, { orchestrator: sol, reviewer: neon }),
  ).toEqual({
    ...DEFAULT_SETTINGS,
    ...kept,
    agents: { ...DEFAULT_SETTINGS.agents, orchestrator: sol, reviewer: neon },
  })
})
