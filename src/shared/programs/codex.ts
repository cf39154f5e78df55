import { agentProgram } from './program.ts'

export const codex = agentProgram({
  name: 'Codex',
  command: 'codex',
  subscription: { name: 'Codex', title: 'Codex (ChatGPT)' },
  modelsTitle: 'ChatGPT (Codex)',
  guardName: 'Codex CLI',
  colour: 'rgb(61 220 151)',

  // Codex notes its own list, which goes before this one.
  models: {
    'gpt-6.1-sol': { label: 'GPT-6.1 Sol', shortLabel: 'Sol 6.1', tier: 'hard' },
    'gpt-6.1-terra': { label: 'GPT-6.1 Terra', shortLabel: 'Terra 6.1', tier: 'standard' },
    'gpt-6-luna': { label: 'GPT-6 Luna', shortLabel: 'Luna 6', tier: 'trivial' },
  },
  standIns: { hard: 'gpt-6.1-sol', standard: 'gpt-6.1-terra', light: 'gpt-6.1-terra', trivial: 'gpt-6-luna' },

  counters: {
    inputTokens: ['input_tokens'],
    cacheReadTokens: ['cached_input_tokens'],
    cacheWriteTokens: ['cache_write_input_tokens'],
    outputTokens: ['output_tokens'],
    reasoningTokens: ['reasoning_output_tokens'],
  },
  cachedInput: 'included',

  guarded: true,
  admission: 'By decision: deny rules and its workspace-write sandbox. Not yet run on a Mac by this project.',
  capabilities: {
    perRunMcp: true,
    legacySse: false,
    projectTools: true,
    testServer: false,
    readOnlyEnforcement: 'sandbox-read-only',
    webSearchControl: 'explicit',
    skipProjectDocs: true,
    codexAppsControl: 'optional',
    referenceAccess: 'read-only-fs',
    noToolsMode: false,
    ephemeralSession: true,
    nativeReview: false,
    reviewerReuse: false,
    streamsText: false,
  },

  accountVariable: 'CODEX_HOME',
  loginVariables: ['CODEX_API_KEY', 'CODEX_ACCESS_TOKEN', 'OPENAI_API_KEY', 'OPENAI_BASE_URL', 'OPENAI_API_BASE'],
  resetHint: 'redeem via /usage in Codex',

  instructionFile: 'AGENTS.md',
})
