import { agentProgram } from './program.ts'

/**
 * No model here has the tier light, so standIns gives that tier the standard model:
 * standIn('claude', 'light') returns claude-sonnet-5-5 with the label "Sonnet 5.5", while
 * inferredModelTier still calls that model standard. The counter for reasoning tokens is written
 * with a dot, unlike the other four, which are single names.
 */
export const claude = agentProgram({
  name: 'Claude Code',
  command: 'claude',
  subscription: { name: 'Claude', title: 'Claude (Claude Code)' },
  modelsTitle: 'Claude (Claude Code)',
  guardName: 'Claude Code',
  colour: 'rgb(236 139 94)',

  models: {
    'claude-fable-5-2': { label: 'Fable 5.2', tier: 'hard', description: 'Most capable, slowest' },
    'claude-opus-5-5': { label: 'Opus 5.5', tier: 'hard', description: 'Planning, review, hard work' },
    'claude-sonnet-5-5': { label: 'Sonnet 5.5', tier: 'standard', description: 'Everyday coding' },
    'claude-haiku-5-5': { label: 'Haiku 5.5', tier: 'trivial', description: 'Fast, for trivial tasks' },
  },
  standIns: {
    hard: 'claude-opus-5-5',
    standard: 'claude-sonnet-5-5',
    light: 'claude-sonnet-5-5',
    trivial: 'claude-haiku-5-5',
  },

  counters: {
    inputTokens: ['input_tokens'],
    cacheReadTokens: ['cache_read_input_tokens'],
    cacheWriteTokens: ['cache_creation_input_tokens'],
    outputTokens: ['output_tokens'],
    reasoningTokens: ['output_tokens_details.thinking_tokens'],
  },
  cachedInput: 'beside',

  guarded: true,
  admission: 'By decision: a hook before every tool call, and its own sandbox. Not yet run on a Mac by this project.',
  capabilities: {
    perRunMcp: true,
    legacySse: true,
    projectTools: true,
    testServer: true,
    readOnlyEnforcement: 'tools-dontAsk',
    webSearchControl: 'explicit',
    skipProjectDocs: false,
    codexAppsControl: 'unsupported',
    referenceAccess: 'add-dir',
    noToolsMode: true,
    ephemeralSession: true,
    nativeReview: false,
    reviewerReuse: false,
    streamsText: false,
  },
  noBitmaps:
    'uses Claude Code, which has no native bitmap generation. If no image generation tool is available, images will be reported as missing.',

  accountVariable: 'CLAUDE_CONFIG_DIR',
  loginVariables: [
    'ANTHROPIC_API_KEY',
    'ANTHROPIC_AUTH_TOKEN',
    'CLAUDE_CODE_OAUTH_TOKEN',
    'CLAUDE_CODE_USE_BEDROCK',
    'CLAUDE_CODE_USE_VERTEX',
    'CLAUDE_CODE_USE_FOUNDRY',
    'CLAUDE_CODE_SIMPLE',
    'CLAUDECODE',
  ],
  resetHint: 'redeem in the Claude web app under Settings > Usage',

  instructionFile: 'CLAUDE.md',
  readsFoldersAbove: true,
})
