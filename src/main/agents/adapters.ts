/*
 * Looks up the adapter for a provider in a fixed table, so that callers handle command line tools
 * and hosted models through one contract.
 */
import type { AgentProvider } from '../../shared/types.ts'
import { openRouterAdapter } from '../openrouter/adapter.ts'
import { geminiAdapter } from './antigravity.ts'
import { claudeAdapter } from './claude.ts'
import { codexAdapter } from './codex.ts'
import type { AgentAdapter } from './contract.ts'
import { cursorAdapter } from './cursor.ts'

/**
 * `Record` makes the compiler demand an entry for each provider.
 */
const adapters: Readonly<Record<AgentProvider, AgentAdapter>> = {
  claude: claudeAdapter,
  codex: codexAdapter,
  gemini: geminiAdapter,
  cursor: cursorAdapter,
  openrouter: openRouterAdapter,
}

/** The one way to run an agent, whatever tool it is. */
export function getAdapter(provider: AgentProvider): AgentAdapter {
  return adapters[provider]
}
