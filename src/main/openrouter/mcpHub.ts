import { isRecord, type JsonRecord } from '../../shared/json.ts'
import { PROJECT_TOOLS_SERVER } from '../../shared/projectTools.ts'
import { ASSISTANT_TOOLS_SERVER, RESERVED_MCP_NAMES } from '../mcp/builtIn.ts'
import type { McpConnection } from '../mcp/client/connection.ts'
import { HttpMcpConnection } from '../mcp/client/http.ts'
import { StdioMcpConnection } from '../mcp/client/stdio.ts'
import type { ResolvedMcpServer } from '../mcp/inject.ts'
import { withGitCalls } from '../toolchain/gitCalls.ts'
import { flatToolName, type FunctionTool } from './chatTools.ts'
import { formatMcpCallResult } from './mcpResult.ts'
import { truncateToolOutput, type ToolOutcome } from './toolOutcome.ts'

interface McpToolBinding {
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
  readonly requireAssistantTools?: boolean
  readonly signal?: AbortSignal
}

/** Far above what our own servers answer: one answer stays in every later request of the run, and of those that resume it. */
const MAX_OUTPUT_BYTES = 1_048_576

/** What a server says of itself is paid for with every request of the run. */
const MAX_INSTRUCTIONS_BYTES = 4096

/** The servers that a run may use. A guarded one keeps our own, and those of the user's that are allowed for it. */
export function filterPermittedMcpServers(
  servers: readonly ResolvedMcpServer[] | undefined,
  guarded: boolean,
  allowedUserServers: readonly string[] = [],
): readonly ResolvedMcpServer[] {
  if (!guarded) return servers ?? []
  const allowed = allowedUserServers.filter((name) => !RESERVED_MCP_NAMES.includes(name.toLowerCase()))
  const permitted = new Set([PROJECT_TOOLS_SERVER, ASSISTANT_TOOLS_SERVER, ...allowed])
  return (servers ?? []).filter(({ name }) => permitted.has(name))
}

/** The MCP servers of one run, their tools and their connections. */
export class OpenRouterMcpHub {
  /** What the servers say of their tools, for the system prompt. */
  readonly instructions: string[] = []
  /** What was left out, a sentence each. */
  readonly warnings: string[] = []

  readonly #allowImages: boolean
  readonly #initTimeoutMs: number | undefined
  /** By server. */
  readonly #connections = new Map<string, McpConnection>()
  /** By flat name. */
  readonly #bindings = new Map<string, McpToolBinding>()

  constructor(allowImages: boolean, initTimeoutMs?: number) {
    this.#allowImages = allowImages
    this.#initTimeoutMs = initTimeoutMs
  }

  get tools(): readonly FunctionTool[] {
    return [...this.#bindings.values()].map(({ definition }) => definition)
  }

  /** Rejects only when a server is missing that the run can't do without. A run that is stopped gets what came up. */
  async connect(servers: readonly ResolvedMcpServer[], options: McpHubOptions): Promise<void> {
    const taken = new Set(options.reservedToolNames)
    for (const server of servers) {
      if (options.signal?.aborted) return
      if (server.transport === 'sse') {
        this.#warn(`MCP server "${server.name}" skipped: OpenRouter API requires Streamable HTTP or stdio.`)
        continue
      }
      try {
        await this.#add(server, taken, options)
      } catch (error) {
        if (server.name === ASSISTANT_TOOLS_SERVER) {
          await this.close()
          throw new Error(`Required MCP server "${server.name}" failed to initialize: ${messageOf(error)}`, {
            cause: error,
          })
        }
        console.warn(`MCP server "${server.name}" was skipped: ${messageOf(error)}`)
        this.#warn(`MCP server "${server.name}" could not start and was skipped.`)
      }
    }
    if (options.requireAssistantTools && !this.#connections.has(ASSISTANT_TOOLS_SERVER)) {
      await this.close()
      throw new Error('Required kivo_agent MCP server is unavailable.')
    }
  }

  getBinding(flatName: string): McpToolBinding | undefined {
    return this.#bindings.get(flatName)
  }

  /** Never rejects. */
  async call(flatName: string, args: JsonRecord, signal?: AbortSignal): Promise<ToolOutcome> {
    const binding = this.#bindings.get(flatName)
    const connection = binding && this.#connections.get(binding.serverName)
    if (!connection) return { isError: true, output: `Unknown MCP tool: ${flatName}` }
    const outcome = await connection.callTool(binding.originalName, args, signal).then(
      (result) => formatMcpCallResult(result, this.#allowImages),
      (error: unknown): ToolOutcome => {
        return { isError: true, output: `MCP tool ${binding.displayName} failed: ${messageOf(error)}` }
      },
    )
    return { ...outcome, output: truncateToolOutput(outcome.output, MAX_OUTPUT_BYTES) }
  }

  async close(): Promise<void> {
    const connections = [...this.#connections.values()]
    this.#connections.clear()
    this.#bindings.clear()
    await Promise.allSettled(connections.map((connection) => connection.close()))
  }

  async #add(server: ResolvedMcpServer, taken: Set<string>, { cwd, signal }: McpHubOptions): Promise<void> {
    const limits = { initTimeoutMs: this.#initTimeoutMs }
    const env = withGitCalls(cwd ?? '', server.env ?? {})
    const connection =
      server.transport === 'stdio'
        ? new StdioMcpConnection({ ...server, env }, cwd, limits)
        : new HttpMcpConnection(server, limits)
    try {
      await connection.initialize(signal)
      const tools = await connection.listTools(signal)
      this.#connections.set(server.name, connection)
      const { instructions } = connection
      if (instructions) {
        this.instructions.push(`[MCP ${server.name}] ${truncateToolOutput(instructions, MAX_INSTRUCTIONS_BYTES)}`)
      }
      for (const tool of tools) this.#bind(server.name, tool, taken)
    } catch (error) {
      this.#connections.delete(server.name)
      await connection.close().catch(() => undefined)
      throw error
    }
  }

  #bind(serverName: string, tool: unknown, taken: Set<string>): void {
    if (!isRecord(tool) || typeof tool['name'] !== 'string') return
    const { name: originalName, description, inputSchema } = tool
    const flatName = flatToolName(`mcp__${serverName}`, originalName)
    const displayName = `${serverName}.${originalName}`
    if (taken.has(flatName)) {
      if (serverName === ASSISTANT_TOOLS_SERVER) {
        throw new Error(`Duplicate MCP tool name "${flatName}" on required server "${serverName}".`)
      }
      this.#warn(`MCP tool "${displayName}" skipped due to name collision.`)
      return
    }
    taken.add(flatName)
    const definition: FunctionTool = {
      type: 'function',
      function: {
        name: flatName,
        ...(typeof description === 'string' && description !== '' ? { description } : {}),
        parameters: parametersOf(inputSchema),
      },
    }
    this.#bindings.set(flatName, { flatName, serverName, originalName, displayName, definition })
  }

  #warn(message: string): void {
    this.warnings.push(message)
  }
}

function parametersOf(schema: unknown): JsonRecord {
  if (!isRecord(schema)) return { type: 'object', properties: {} }
  return 'type' in schema ? schema : { type: 'object', ...schema }
}

function messageOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'unknown error'
}
