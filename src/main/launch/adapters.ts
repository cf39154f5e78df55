/*
 * Maps each provider to the adapter that runs its agents, so that callers can ask getAdapter by
 * provider.
 */
import type { AgentProvider } from '../../shared/types.ts'
import { openRouterAdapter } from '../openrouter/adapter.ts'
import { geminiAdapter } from '../agents/antigravity/adapter.ts'
import { claudeAdapter } from '../agents/claude/adapter.ts'
import { codexAdapter } from '../agents/codex/adapter.ts'
import type { AgentAdapter } from '../agents/contract.ts'
import { cursorAdapter } from '../agents/cursor/adapter.ts'

/**
 * The Record over AgentProvider demands an entry for each provider: a new one doesn't compile
 * until its adapter stands here.
 */
const adapters: Readonly<Record<AgentProvider, AgentAdapter>> = {
  claude: claudeAdapter,
  codex: codexAdapter,
  gemini: geminiAdapter,
  cursor: cursorAdapter,
  openrouter: openRouterAdapter,
}

/** The one way to run an agent, whatever program it is. */
export function getAdapter(provider: AgentProvider): AgentAdapter {
  return adapters[provider]
}
