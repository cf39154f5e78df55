import type { AgentRuntime } from './program.ts'

/** Hosted models have no program of their own: kIVO runs them. */
export const hosted: AgentRuntime = {
  modelsTitle: 'OpenRouter (API key · direct API)',
  guardName: 'OpenRouter API runtime',
  colour: 'rgb(167 139 250)',
  capabilities: {
    perRunMcp: true,
    legacySse: false,
    projectTools: true,
    testServer: true,
    readOnlyEnforcement: 'api-tools-only',
    webSearchControl: 'forced-off',
    skipProjectDocs: true,
    codexAppsControl: 'forced-off',
    referenceAccess: 'read-only-fs',
    noToolsMode: true,
    ephemeralSession: true,
    nativeReview: false,
    reviewerReuse: false,
    streamsText: false,
  },
  noBitmaps:
    'runs on the OpenRouter API, which does not support native image generation. Requested images will be reported as missing.',
}
