import { asRecord } from '../../../../../shared/json.ts'
import type { McpAuth, McpServerConfig, McpServerView, McpTransport } from '../../../../../shared/mcp.ts'

/** A server as it is being edited. */
export interface ServerDraft {
  readonly server: McpServerConfig
  /** The token or header value. Empty keeps a saved one. */
  readonly secret: string
  /** One argument a line. */
  readonly args: string
  /** As JSON. */
  readonly env: string
}

const NEW_SERVER: McpServerConfig = {
  name: '',
  transport: 'http',
  url: '',
  auth: { kind: 'oauth' },
  enabledByDefault: true,
  allowReadOnlyRoles: false,
  allowAgent: false,
}

export function draftOf(server: McpServerConfig = NEW_SERVER): ServerDraft {
  const { args = [], env = {} } = server
  return { server, secret: '', args: args.join('\n'), env: JSON.stringify(env, null, 2) }
}

/** What is saved of a draft. */
export function configOf({ server, args, env }: ServerDraft): McpServerConfig {
  if (server.transport !== 'stdio') return server
  const { url: _remote, ...local } = server
  return { ...local, args: args === '' ? [] : args.split('\n'), env: parseEnvironment(env) }
}

/** The core looks at its shape. */
function parseEnvironment(text: string): Readonly<Record<string, string>> {
  try {
    return JSON.parse(text) as Readonly<Record<string, string>>
  } catch {
    throw new Error('Environment must be a JSON object of non-secret string values.')
  }
}

/** Commands of this computer ask for no login. */
export function withTransport(server: McpServerConfig, transport: McpTransport): McpServerConfig {
  return { ...server, transport, ...(transport === 'stdio' ? { auth: { kind: 'none' } } : {}) }
}

export function newAuth(kind: McpAuth['kind']): McpAuth {
  return kind === 'header' ? { kind, headerName: 'X-API-Key' } : { kind }
}

/** Whether the token of a server stays when the draft is saved: it goes with a change of where it is sent, and how. */
export function keepsToken(server: McpServerConfig, saved: readonly McpServerView[]): boolean {
  const before = saved.find(({ id }) => id === server.id)
  return (
    before !== undefined &&
    before.hasSecret &&
    before.url === server.url &&
    before.transport === server.transport &&
    isSameAuth(before.auth, server.auth)
  )
}

function isSameAuth(one: McpAuth, other: McpAuth): boolean {
  const [before, after] = [asRecord(one), asRecord(other)]
  return Object.keys({ ...before, ...after }).every((field) => before[field] === after[field])
}
