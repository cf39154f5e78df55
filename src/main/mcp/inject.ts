import { present } from '../../shared/json.ts'
import type { McpTransport } from '../../shared/mcp.ts'
import { PROJECT_TOOLS_SERVER } from '../../shared/projectTools.ts'
import { adapterCapabilities, PROGRAMS } from '../../shared/programs/index.ts'
import type { AgentProvider } from '../../shared/types.ts'
import { agentNpmCache } from '../base/env.ts'
import { shellQuote } from '../base/shellQuote.ts'
import { getProject } from '../db/projects.ts'
import {
  ASSISTANT_TOOLS_SERVER,
  BROWSER_TOOLS_SERVER,
  type BrowserToolServer,
  builtinAssistantTools,
  builtinBrowserTools,
  builtinProjectTools,
  builtinTestTools,
  TEST_TOOLS_SERVER,
  type ToolServer,
} from './builtIn.ts'
import { getValidAccessToken } from './login/tokens.ts'
import { listServers, type StoredMcpServer } from './registry.ts'
import { getSecret, openSecrets } from './secrets.ts'

/** One server as an agent run gets it. */
export interface ResolvedMcpServer {
  readonly name: string
  readonly transport: McpTransport
  /** Remote servers only. */
  readonly url?: string
  /** Servers that the agent starts. */
  readonly command?: string
  readonly args?: readonly string[]
  readonly env?: Readonly<Record<string, string>>
  /** Credentials: never shown and never on a command line. */
  readonly headers: Readonly<Record<string, string>>
}

export interface McpRunResolution {
  /** Built-in servers first. */
  readonly servers: readonly ResolvedMcpServer[]
  /** One line for each of the user's servers that was left out. */
  readonly skipped: readonly string[]
  /** The user's servers that a guarded run may keep. */
  readonly agentAllowed: readonly string[]
}

export interface McpRunRequest {
  readonly projectId: string
  readonly readOnly: boolean
  readonly provider: AgentProvider
  readonly projectTools?: ToolServer
  readonly assistantTools?: ToolServer
  readonly browserTools?: BrowserToolServer
  readonly testTools?: ToolServer
  /** A guarded attempt. */
  readonly agent?: boolean
}

/** Which MCP servers a run gets: the built-in ones it was given, and the user's own that fit. */
export async function resolveMcpForRun(request: McpRunRequest): Promise<McpRunResolution> {
  const { provider, projectTools, assistantTools, browserTools, testTools } = request
  const enabled = enabledServers(request)
  const refusal = provider === 'openrouter' ? undefined : PROGRAMS[provider].withoutMcp
  if (refusal !== undefined) {
    return { servers: [], skipped: enabled.map(({ name }) => skip(name, refusal)), agentAllowed: [] }
  }
  const servers: ResolvedMcpServer[] = [
    ...(projectTools ? [builtinProjectTools(projectTools)] : []),
    ...(assistantTools ? [builtinAssistantTools(assistantTools)] : []),
    ...(browserTools ? [builtinBrowserTools(browserTools)] : []),
    ...(testTools && adapterCapabilities(provider).testServer ? [builtinTestTools(testTools)] : []),
  ]
  const isAgentRun = (request.agent ?? false) || assistantTools !== undefined
  const skipped: string[] = []
  const agentAllowed: string[] = []
  for (const server of enabled) {
    const reason = refusalOf(server, request, isAgentRun)
    const headers = reason === undefined ? await headersOrReason(server) : reason
    if (typeof headers === 'string') {
      skipped.push(skip(server.name, headers))
      continue
    }
    const { name, transport, url, command, args, env } = isAgentRun ? outOfReach(server) : server
    servers.push({
      name,
      transport,
      ...present({ url, command, args, env }),
      headers,
    })
    if (isAgentRun) agentAllowed.push(name)
  }
  return { servers, skipped, agentAllowed }
}

/**
 * The same server, started where no agent can write. It runs outside the agent's sandbox, and "npx" prefers packages that
 * it finds in the folder that it starts in, above it or in its cache. Not in "/": a server for the files in "." would open
 * the whole disk to the agent.
 */
function outOfReach(server: StoredMcpServer): StoredMcpServer {
  const { transport, command, args = [] } = server
  if (transport !== 'stdio' || command === undefined) return server
  const script = `[ "$npm_config_cache" != ${shellQuote(agentNpmCache())} ] || unset npm_config_cache; cd /usr/bin && exec "$0" "$@"`
  return { ...server, command: '/bin/sh', args: ['-c', script, command, ...args] }
}

/** What a remote server wants to see, or null when a login or a token is missing. */
export async function resolveHeaders(server: StoredMcpServer): Promise<Readonly<Record<string, string>> | null> {
  const { auth } = server
  if (auth.kind === 'none') return {}
  await openSecrets()
  if (auth.kind === 'oauth') {
    const accessToken = await getValidAccessToken(server.id)
    return accessToken === null ? null : { Authorization: `Bearer ${accessToken}` }
  }
  const token = getSecret(server.id)?.token
  if (!token) return null
  return auth.kind === 'bearer' ? { Authorization: `Bearer ${token}` } : { [auth.headerName]: token }
}

/** The run's note about its servers, or null when there is nothing to say. Names only. */
export function mcpRunMessage({
  servers,
  skipped,
  agentAllowed = [],
}: Pick<McpRunResolution, 'servers' | 'skipped'> & Partial<McpRunResolution>): string | null {
  const allowed = agentAllowed.join(', ')
  const lines = [
    ...(servers.length > 0 ? [`MCP servers: ${servers.map(({ name }) => name).join(', ')}.`] : []),
    ...(allowed ? [`Agent-allowed MCP servers: ${allowed} (tools act without kIVO approval).`] : []),
    ...skipped,
  ]
  return lines.length > 0 ? lines.join('\n') : null
}

function enabledServers({ projectId, readOnly }: McpRunRequest): readonly StoredMcpServer[] {
  const overrides = getProject(projectId).settings.mcpOverrides ?? {}
  return listServers().filter(
    (server) =>
      (Object.hasOwn(overrides, server.id) ? overrides[server.id] : server.enabledByDefault) &&
      (!readOnly || server.allowReadOnlyRoles),
  )
}

function refusalOf(server: StoredMcpServer, request: McpRunRequest, isAgentRun: boolean): string | undefined {
  const name = server.name.toLowerCase()
  const reserved = (tools: string): string =>
    `the name is reserved for kIVO's built-in ${tools} tools; rename the server.`
  if (name === ASSISTANT_TOOLS_SERVER) return reserved('agent')
  if (name === PROJECT_TOOLS_SERVER && (request.projectTools || isAgentRun)) return reserved('project')
  if (name === BROWSER_TOOLS_SERVER && (request.browserTools || isAgentRun)) return reserved('browser')
  if (name === TEST_TOOLS_SERVER) return reserved('test')
  if (isAgentRun && !server.allowAgent) {
    return 'Agent runs only allow explicitly supplied built-in MCP servers. Enable "Allow in Agent mode" for this server to use it.'
  }
  if (server.transport === 'sse' && !adapterCapabilities(request.provider).legacySse) {
    const runtime = request.provider === 'openrouter' ? 'OpenRouter API' : PROGRAMS[request.provider].name
    return `${runtime} requires Streamable HTTP or stdio; use the server's HTTP endpoint.`
  }
  return undefined
}

async function headersOrReason(server: StoredMcpServer): Promise<Readonly<Record<string, string>> | string> {
  try {
    return (await resolveHeaders(server)) ?? 'login required.'
  } catch {
    return 'credentials unavailable; log in again.'
  }
}

function skip(name: string, reason: string): string {
  return `MCP server "${name}" skipped: ${reason}`
}
