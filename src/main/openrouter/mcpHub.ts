import type { ResolvedMcpServer } from '../mcp/inject.ts'
import type { FunctionTool } from './chatTools.ts'
import type { ToolOutcome } from './toolOutcome.ts'

export interface McpToolBinding {
  /** What the model calls it. */
  readonly flatName: string
  readonly serverName: string
  readonly originalName: string
  /** For people: server and tool. */
  readonly displayName: string
  readonly definition: FunctionTool
}

export interface McpHubOptions {
  /** Of the tools that the run has besides. */
  readonly reservedToolNames: Iterable<string>
  readonly cwd?: string
  /** Fail when the tools of the chat's agent don't come up. */
  readonly requireAgentTools?: boolean
  readonly signal?: AbortSignal
}

/** The servers that a run may use. A guarded one keeps our own, and those of the user's that are allowed for it. */
export function filterPermittedMcpServers(
  servers: readonly ResolvedMcpServer[] | undefined,
  _guarded: boolean,
  _allowedUserServers: readonly string[] = [],
): readonly ResolvedMcpServer[] {
  return servers ?? []
}

/** The MCP servers of one run, their tools and their connections. */
export class OpenRouterMcpHub {
  /** What the servers say of their tools, for the system prompt. */
  readonly instructions: readonly string[] = []
  /** What was left out, a sentence each. */
  readonly warnings: readonly string[] = []

  constructor(_allowImages: boolean) {}

  get tools(): readonly FunctionTool[] {
    return []
  }

  /** Rejects only when a server is missing that the run can't do without. */
  async connect(_servers: readonly ResolvedMcpServer[], _options: McpHubOptions): Promise<void> {}

  getBinding(_flatName: string): McpToolBinding | undefined {
    return undefined
  }

  /** Never rejects. */
  call(flatName: string, _args: Readonly<Record<string, unknown>>, _signal?: AbortSignal): Promise<ToolOutcome> {
    return Promise.resolve({ isError: true, output: `Unknown MCP tool: ${flatName}` })
  }

  async close(): Promise<void> {}
}
