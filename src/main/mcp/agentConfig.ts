import { dirname, join } from 'node:path'
import { makePrivateFile, writePrivateFile } from '../base/privateTemp.ts'
import { shellQuote } from '../base/shellQuote.ts'
import { TEST_TOOLS_SERVER } from './builtIn.ts'
import type { ResolvedMcpServer } from './inject.ts'

/** What begins so must not reach the commands of the agent. */
export const SECRET_VARIABLE_PREFIX = 'KIVO_MCP_'

/** Names the file that Claude Code's shell reads before each command. */
export const CLAUDE_SHELL_START = 'CLAUDE_ENV_FILE'

/** The credentials of a run's servers: they travel in the agent's environment, never in a file or on a command line. */
type SecretVariables = Record<string, string>

export interface ClaudeMcpConfig {
  /** Absent when the run has no servers. */
  readonly file?: string
  /** For Claude Code's shell to read before each command: takes the credentials out of its environment. */
  readonly shellStart?: string
  readonly env: Readonly<SecretVariables>
  readonly cleanup: () => void
}

/** Writes the MCP servers of a run into a private file for Claude Code. */
export function claudeMcpConfig(servers: readonly ResolvedMcpServer[]): ClaudeMcpConfig {
  if (servers.length === 0) return { env: {}, cleanup: () => undefined }
  const env: SecretVariables = {}
  const mcpServers = Object.fromEntries(
    servers.map((server, position) => [server.name, claudeEntry(server, secretVariables(server, position, env))]),
  )
  const { file, cleanup } = makePrivateFile('mcp', 'mcp.json', JSON.stringify({ mcpServers }))
  const shellStart = join(dirname(file), 'shell-start.sh')
  try {
    writePrivateFile(shellStart, withoutVariables(Object.keys(env)))
  } catch (error) {
    cleanup()
    throw error
  }
  return { file, shellStart, env, cleanup }
}

/** The user may have a file of their own, in whose place ours is read. */
function withoutVariables(names: readonly string[]): string {
  const own = process.env[CLAUDE_SHELL_START]
  const ownLines = own ? [`if [ -r ${shellQuote(own)} ]; then . ${shellQuote(own)}; fi`] : []
  return [...ownLines, ...names.map((name) => `unset ${name}`), ''].join('\n')
}

/** Claude Code puts the value of a variable in the place of each `${NAME}`, also where the user means just that text. */
function claudeEntry(server: ResolvedMcpServer, hide: HideValue): object {
  const hidden = (values: Readonly<Record<string, string>> = {}): object =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, `\${${hide(value)}}`]))
  const literal = (text: string): string => (text.includes('${') ? `\${${hide(text)}}` : text)
  if (server.transport === 'stdio') {
    const env = hidden(server.env)
    return { type: 'stdio', command: literal(server.command ?? ''), args: (server.args ?? []).map(literal), env }
  }
  return { type: server.transport, headers: hidden(server.headers), url: literal(server.url ?? '') }
}

interface CodexMcpConfig {
  readonly args: readonly string[]
  readonly env: Readonly<SecretVariables>
}

/** The MCP servers of a run as configuration overrides on Codex's command line. */
export function codexMcpConfig(servers: readonly ResolvedMcpServer[]): CodexMcpConfig {
  const env: SecretVariables = {}
  const args = servers.flatMap((server, position) => {
    if (server.name.toLowerCase() === TEST_TOOLS_SERVER || server.transport === 'sse') return []
    const fields = codexFields(server, secretVariables(server, position, env))
    return ['-c', `mcp_servers.${server.name}={${fields.join(',')}}`]
  })
  // Codex hands its own environment on to every command of the agent. Single names, for a list would replace the user's.
  const hidden = Object.keys(env).flatMap((name) => ['-c', `shell_environment_policy.set.${name}=""`])
  return { args: [...args, ...hidden], env }
}

/** Nobody could approve a call while Codex works alone, and it would refuse each one. */
const APPROVED = `default_tools_approval_mode=${tomlString('approve')}`

function codexFields(server: ResolvedMcpServer, hide: HideValue): readonly string[] {
  if (server.transport !== 'stdio') {
    const headers = Object.entries(server.headers).map(([header, value]) => [header, hide(value)] as const)
    return ['enabled=true', `url=${tomlString(server.url ?? '')}`, `env_http_headers=${tomlTable(headers)}`, APPROVED]
  }
  const { command = '', args = [], env = {} } = server
  const variables = Object.entries(env).map(([name, value]) => [name, hide(value)] as const)
  const launch = variables.length === 0 ? [command, ...args] : launcher(command, args, variables)
  return [
    'enabled=true',
    `command=${tomlString(launch[0] ?? '')}`,
    `args=${tomlList(launch.slice(1))}`,
    `env_vars=${tomlList(variables.map(([, variable]) => variable))}`,
    APPROVED,
  ]
}

/** Codex passes variables on only under their own names, of which two servers may want different values. */
function launcher(
  command: string,
  args: readonly string[],
  variables: readonly (readonly [string, string])[],
): readonly string[] {
  const exports = variables.map(([name, variable]) => `${name}="$${variable}"`)
  return ['/bin/sh', '-c', `export ${exports.join(' ')}; exec "$0" "$@"`, command, ...args]
}

/** A text as a TOML basic string: JSON's escapes, and the one control character that JSON leaves bare. */
export function tomlString(text: string): string {
  return JSON.stringify(text).replaceAll('\u007f', '\\u007f')
}

function tomlList(texts: readonly string[]): string {
  return `[${texts.map(tomlString).join(',')}]`
}

function tomlTable(entries: readonly (readonly [string, string])[]): string {
  return `{${entries.map(([key, value]) => `${tomlString(key)}=${tomlString(value)}`).join(',')}}`
}

/** Puts a value into the environment of the agent, and gives the name of its variable. */
type HideValue = (value: string) => string

/** The variables of one server are numbered in the order in which they are asked for. */
function secretVariables({ name }: ResolvedMcpServer, position: number, env: SecretVariables): HideValue {
  let index = 0
  return (value) => {
    const variable = `${SECRET_VARIABLE_PREFIX}${name.toUpperCase().replaceAll('-', '_')}_${position}_${index++}`
    env[variable] = value
    return variable
  }
}
