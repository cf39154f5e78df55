import { PROJECT_TOOLS_SERVER } from '../../shared/projectTools.ts'
import { ASSISTANT_TOOLS_SERVER, BROWSER_TOOLS_SERVER, TEST_TOOLS_SERVER } from '../mcp/builtIn.ts'
import type { ResolvedMcpServer } from '../mcp/inject.ts'
import type { AgentRunOptions } from './contract.ts'

const ALWAYS_KEPT = [PROJECT_TOOLS_SERVER, ASSISTANT_TOOLS_SERVER]
const WORKER_TOOLS = [BROWSER_TOOLS_SERVER, TEST_TOOLS_SERVER]
const BUILT_IN = [...ALWAYS_KEPT, ...WORKER_TOOLS]

/** The MCP servers that a run may use: in a guarded one only those whose tools are known to be safe there. */
export function permittedMcpServers(options: AgentRunOptions, guarded: boolean): readonly ResolvedMcpServer[] {
  const { mcpServers = [], agentAllowedMcp = [], profile = 'agent', readOnly = false } = options
  if (!guarded) return mcpServers
  const allowed = new Set([
    ...ALWAYS_KEPT,
    ...(profile !== 'agent' && !readOnly ? WORKER_TOOLS : []),
    // A user's server can't take the rights of a built-in one by its name.
    ...agentAllowedMcp.filter((name) => !BUILT_IN.includes(name.toLowerCase())),
  ])
  return mcpServers.filter(({ name }) => allowed.has(name))
}

/** Codex gets the test runner as a command line in its instructions instead of a server. */
export function permittedCodexMcpServers(options: AgentRunOptions, guarded: boolean): readonly ResolvedMcpServer[] {
  return permittedMcpServers(options, guarded).filter(({ name }) => name.toLowerCase() !== TEST_TOOLS_SERVER)
}
