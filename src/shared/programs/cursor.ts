/*
 * Describes the cursor-agent command as data for agentProgram. The index of programs lists it
 * last, so it also ends SUBSCRIPTION_ORDER. Unlike the other programs, it names two fields for
 * each token counter, one in camel case and one with underscores.
 */
import { agentProgram } from './program.ts'

/**
 * Two models have the tier standard, but standIns can name just one for each tier: grok-4.7-high
 * stands in, and grok-4.7-medium is left to be chosen by hand. standIn('cursor', 'trivial')
 * returns the model auto with the label "Auto". A model that is renamed in models must be renamed
 * in standIns as well, or standIn finds no entry to take the label from.
 */
export const cursor = agentProgram({
  name: 'Cursor Agent',
  command: 'cursor-agent',
  subscription: { name: 'Cursor', title: 'Cursor (cursor-agent)' },
  modelsTitle: 'Cursor (cursor-agent)',
  guardName: 'Cursor CLI',
  colour: 'rgb(245 78 0)',

  models: {
    'composer-2.5': { label: 'Composer 2.5', tier: 'hard', description: 'Most capable Cursor coding model' },
    'composer-2.5-fast': { label: 'Composer 2.5 Fast', tier: 'light', description: 'Fast everyday coding' },
    'grok-4.7-high': { label: 'Grok 4.7 (High)', tier: 'standard', description: 'Planning, review, hard work' },
    'grok-4.7-medium': { label: 'Grok 4.7 (Medium)', tier: 'standard', description: 'Everyday coding' },
    'grok-4.7-low': { label: 'Grok 4.7 (Low)', tier: 'trivial', description: 'Fast, for trivial tasks' },
    auto: { label: 'Auto', tier: 'trivial', description: 'Cursor picks the model' },
  },
  standIns: { hard: 'composer-2.5', standard: 'grok-4.7-high', light: 'composer-2.5-fast', trivial: 'auto' },

  counters: {
    inputTokens: ['inputTokens', 'input_tokens'],
    cacheReadTokens: ['cacheReadTokens', 'cache_read_tokens'],
    cacheWriteTokens: ['cacheWriteTokens', 'cache_write_tokens'],
    outputTokens: ['outputTokens', 'output_tokens'],
    reasoningTokens: ['reasoningTokens', 'thinking_tokens'],
  },

  guarded: false,
  admission: 'By decision: runs without any guard.',
  capabilities: {
    perRunMcp: false,
    legacySse: false,
    projectTools: false,
    testServer: false,
    readOnlyEnforcement: 'mode-ask-and-seatbelt',
    webSearchControl: 'unsupported',
    skipProjectDocs: false,
    codexAppsControl: 'unsupported',
    referenceAccess: 'add-dir',
    noToolsMode: false,
    ephemeralSession: false,
    nativeReview: false,
    reviewerReuse: false,
    streamsText: true,
  },
  withoutMcp:
    'Cursor Agent (cursor-agent) does not support per-run MCP injection; configure it in ~/.cursor/mcp.json instead.',

  loginVariables: ['CURSOR_API_KEY'],
})
