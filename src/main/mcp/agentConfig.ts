import { makePrivateFile } from '../base/privateTemp.ts'
import { AGENT_TOOLS_SERVER, BROWSER_TOOLS_SERVER, TEST_TOOLS_SERVER } from './builtIn.ts'
import type { ResolvedMcpServer } from './inject.ts'

/** Header values travel in the agent's environment, never in a file or on a command line. */
type HeaderVariables = Record<string, string>

export interface ClaudeMcpConfig {
  /** Absent when the run has no servers. */
  readonly file?: string
  readonly env: Readonly<HeaderVariables>
  readonly cleanup: () => void
}

/** Writes the MCP servers of a run into a private file for Claude Code. */
export function claudeMcpConfig(servers: readonly ResolvedMcpServer[]): ClaudeMcpConfig {
  if (servers.length === 0) return { env: {}, cleanup: () => undefined }
  const env: HeaderVariables = {}
  const mcpServers = Object.fromEntries(
    servers.map((server, position) => [server.name, claudeEntry(server, headerVariables(server, position, env))]),
  )
  return { ...makePrivateFile('mcp', 'mcp.json', JSON.stringify({ mcpServers })), env }
}

function claudeEntry(server: ResolvedMcpServer, variables: readonly HeaderVariable[]): object {
  if (server.transport === 'stdio') {
    return { type: 'stdio', command: server.command, args: server.args ?? [], env: server.env ?? {} }
  }
  const headers = Object.fromEntries(variables.map(({ header, variable }) => [header, `\${${variable}}`]))
  return { type: server.transport, url: server.url, headers }
}

export interface CodexMcpConfig {
  readonly args: readonly string[]
  readonly env: Readonly<HeaderVariables>
}

const APPROVED_SERVERS = [BROWSER_TOOLS_SERVER, AGENT_TOOLS_SERVER]

/** The MCP servers of a run as configuration overrides on Codex's command line. */
export function codexMcpConfig(servers: readonly ResolvedMcpServer[]): CodexMcpConfig {
  const env: HeaderVariables = {}
  const args = servers.flatMap((server, position) => {
    if (server.name.toLowerCase() === TEST_TOOLS_SERVER || server.transport === 'sse') return []
    const fields = codexFields(server, headerVariables(server, position, env))
    return ['-c', `mcp_servers.${server.name}={${fields.join(',')}}`]
  })
  return { args, env }
}

function codexFields(server: ResolvedMcpServer, variables: readonly HeaderVariable[]): readonly string[] {
  if (server.transport !== 'stdio') {
    const headers = variables.map(({ header, variable }) => [header, variable] as const)
    return ['enabled=true', `url=${tomlString(server.url ?? '')}`, `env_http_headers=${tomlTable(headers)}`]
  }
  return [
    'enabled=true',
    `command=${tomlString(server.command ?? '')}`,
    `args=[${(server.args ?? []).map(tomlString).join(',')}]`,
    `env=${tomlTable(Object.entries(server.env ?? {}))}`,
    ...(APPROVED_SERVERS.includes(server.name) ? [`default_tools_approval_mode=${tomlString('approve')}`] : []),
  ]
}

/** A text as a TOML basic string: JSON's escapes, and the one control character that JSON leaves bare. */
export function tomlString(text: string): string {
  return JSON.stringify(text).replaceAll('\u007f', '\\u007f')
}

function tomlTable(entries: readonly (readonly [string, string])[]): string {
  return `{${entries.map(([key, value]) => `${tomlString(key)}=${tomlString(value)}`).join(',')}}`
}

interface HeaderVariable {
  readonly header: string
  readonly variable: string
}

function headerVariables(
  { name, headers }: ResolvedMcpServer,
  position: number,
  env: HeaderVariables,
): readonly HeaderVariable[] {
  return Object.entries(headers).map(([header, value], index) => {
    const variable = `KIVO_MCP_${name.toUpperCase().replaceAll('-', '_')}_${position}_${index}`
    env[variable] = value
    return { header, variable }
  })
}
