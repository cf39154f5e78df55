import type { AgentProvider } from '../../shared/types.ts'
import { openRouterAdapter } from '../openrouter/adapter.ts'
import { geminiAdapter } from '../agents/antigravity.ts'
import { claudeAdapter } from '../agents/claude.ts'
import { codexAdapter } from '../agents/codex.ts'
import type { AgentAdapter } from '../agents/contract.ts'
import { cursorAdapter } from '../agents/cursor.ts'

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
