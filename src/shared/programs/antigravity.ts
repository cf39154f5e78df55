import { agentProgram, type ProgramModel } from './program.ts'

/**
 * Each standIns value must also be a key of models: standIn looks it up there without a check of
 * its own, and taking the label from a missing entry would throw. The tier of a model is what
 * inferredModelTier returns, found by a key such as gemini:gemini-4-neon-high.
 */
export const antigravity = agentProgram({
  name: 'Antigravity',
  command: 'agy',
  subscription: { name: 'Gemini', title: 'Gemini (Antigravity CLI)' },
  modelsTitle: 'Gemini (Antigravity CLI)',
  guardName: 'Gemini CLI',
  colour: 'rgb(76 141 246)',

  models: {
    'gemini-4-neon-xhigh': {
      label: 'Gemini 4 Neon (XHigh)',
      tier: 'hard',
      description: 'Most capable, deep reasoning',
    },
    'gemini-4-neon-high': { label: 'Gemini 4 Neon (High)', tier: 'hard', description: 'Planning, review, hard work' },
    'gemini-4-neon-medium': { label: 'Gemini 4 Neon (Medium)', tier: 'standard', description: 'Everyday coding' },
    'gemini-4-hydrogen-high': {
      label: 'Gemini 4 Hydrogen (High)',
      tier: 'hard',
      description: 'Strong alternative for hard work',
    },
    'gemini-3.8-flash-high': { label: 'Gemini 3.8 Flash (High)', tier: 'light', description: 'Fast everyday coding' },
    'gemini-3.8-flash-low': {
      label: 'Gemini 3.8 Flash (Low)',
      tier: 'trivial',
      description: 'Fastest, for trivial tasks',
    },
    'claude-opus-5-5-high': claudeModel('Claude Opus 5.5 High', 'hard', 'hard work'),
    'claude-opus-5-5-medium': claudeModel('Claude Opus 5.5 Medium', 'hard', 'planning and review'),
    'claude-opus-5-5-low': claudeModel('Claude Opus 5.5 Low', 'hard', 'lighter reasoning'),
    'claude-sonnet-5-5-high': claudeModel('Claude Sonnet 5.5 High', 'standard', 'harder coding'),
    'claude-sonnet-5-5-medium': claudeModel('Claude Sonnet 5.5 Medium', 'standard', 'everyday coding'),
    'claude-sonnet-5-5-low': claudeModel('Claude Sonnet 5.5 Low', 'standard', 'quick coding'),
  },
  standIns: {
    hard: 'gemini-4-neon-high',
    standard: 'gemini-4-neon-medium',
    light: 'gemini-3.8-flash-high',
    trivial: 'gemini-3.8-flash-low',
  },

  counters: {
    inputTokens: ['input_tokens'],
    cacheReadTokens: ['cache_read_tokens'],
    cacheWriteTokens: ['cache_write_tokens'],
    outputTokens: ['output_tokens'],
    reasoningTokens: ['thinking_tokens'],
  },

  guarded: false,
  admission: 'By decision: runs without any guard.',
  capabilities: {
    perRunMcp: false,
    legacySse: false,
    projectTools: false,
    testServer: false,
    readOnlyEnforcement: 'settings-and-seatbelt',
    webSearchControl: 'unsupported',
    skipProjectDocs: false,
    codexAppsControl: 'unsupported',
    referenceAccess: 'add-dir',
    noToolsMode: false,
    ephemeralSession: false,
    nativeReview: true,
    reviewerReuse: false,
    streamsText: true,
  },
  withoutMcp: 'Antigravity CLI (agy) does not support per-run MCP injection; configure it in agy instead.',

  loginVariables: ['GEMINI_API_KEY', 'GOOGLE_API_KEY'],
})

/**
 * Being a function declaration, it can be called above its own place. For 'Claude Opus 5.5 Low'
 * the label becomes "Claude Opus 5.5 Low (agy)".
 */
function claudeModel(label: string, tier: ProgramModel['tier'], use: string): ProgramModel {
  return { label: `${label} (agy)`, tier, description: `Claude via Antigravity, separate quota; ${use}` }
}
