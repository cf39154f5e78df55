/*
 * Keeps the user's MCP servers as one list in the settings, with their credentials apart in the
 * secret store. A server passes the same schema when it is saved and when the list is read, so
 * callers can rely on its shape. Saving and deleting change list and secret in one transaction.
 * For the window, list and secret are joined into views that tell whether a server can be used but
 * leave the credential out.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import * as z from 'zod'
import type { McpAuthStatus, McpServerConfig, McpServerView } from '../../shared/mcp.ts'
import { ServiceError } from '../base/errors.ts'
import { setting, writeSetting } from '../db/settings.ts'
import { transaction } from '../db/open.ts'
import { forgetMcpOverride } from '../db/projects.ts'
import { getSecret, type McpSecret, removeSecret, setSecret } from './secrets.ts'

/** A server as it is stored: valid and complete. */
export type StoredMcpServer = McpServerConfig &
  Required<Pick<McpServerConfig, 'id' | 'allowReadOnlyRoles' | 'allowAgent'>>

const SERVERS_KEY = 'mcpServers'
const MAX_TOKEN = 32_768

/** Headers that the transport itself sets. */
const RESERVED_HEADERS = [
  'host',
  'content-length',
  'content-type',
  'connection',
  'transfer-encoding',
  'mcp-session-id',
  'mcp-protocol-version',
]

const httpUrl = z
  .string()
  .trim()
  .max(4096)
  .refine((text) => {
    const url = parseUrl(text)
    const http = url?.protocol === 'http:' || url?.protocol === 'https:'
    return http && !url.username && !url.password && !text.includes('#')
  }, 'Use an http(s) URL without embedded credentials or a fragment.')

/**
 * Header names are compared in lower case, so `Host` is refused like `host`. A client ID of
 * nothing but blanks is refused, whereas empty scopes are allowed and count as not set at login.
 */
const auth = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('none') }),
  z.object({ kind: z.literal('bearer') }),
  z.object({
    kind: z.literal('header'),
    headerName: z
      .string()
      .regex(/^[\w!#$%&'*+.^`|~-]+$/)
      .refine((name) => !RESERVED_HEADERS.includes(name.toLowerCase()), 'Choose an authentication header.'),
  }),
  z.object({
    kind: z.literal('oauth'),
    clientId: z.string().trim().min(1).optional(),
    scopes: z.string().trim().optional(),
  }),
])

/**
 * The two switches default to false, so a server stored without them is kept out of read-only and
 * agent runs until the user allows it.
 */
const serverSchema = z
  .object({
    id: z.uuid(),
    name: z.string().regex(/^[\w-]{1,40}$/),
    transport: z.enum(['http', 'sse', 'stdio']),
    url: httpUrl.optional(),
    command: z.string().trim().min(1).max(4096).optional(),
    args: z.array(z.string().max(8192)).max(100).optional(),
    env: z.record(z.string().regex(/^[a-zA-Z_]\w*$/), z.string().max(8192)).optional(),
    auth,
    enabledByDefault: z.boolean(),
    allowReadOnlyRoles: z.boolean().default(false),
    allowAgent: z.boolean().default(false),
  })
  .superRefine((server, context) => {
    const refuse = (message: string): void => context.addIssue({ code: 'custom', message })
    // A command on a remote server is no error here, since validateServer drops the fields of the
    // other transport.
    if (server.transport !== 'stdio') {
      if (server.url === undefined) refuse('A remote server needs a URL.')
      return
    }
    if (server.command === undefined) refuse('A stdio server needs a command.')
    if (server.auth.kind !== 'none') refuse('Header and OAuth authentication require HTTP or SSE.')
  })

/** The server with its blanks trimmed, defaults filled in and the other transport's fields left out. */
export function validateServer(input: unknown): StoredMcpServer {
  const parsed = serverSchema.safeParse(input)
  if (!parsed.success) {
    throw new Error(
      'Invalid MCP server. Use a unique name (1–40 letters, digits, _ or -), a valid URL or command, and valid authentication settings.',
    )
  }
  const { url, command, args, env, ...common } = parsed.data
  const own = common.transport === 'stdio' ? { command, args, env } : { url }
  // The round trip through JSON drops keys that are undefined: a stdio server without `args` has
  // no such key, just as when it is read back later.
  return JSON.parse(JSON.stringify({ ...common, ...own })) as StoredMcpServer
}

/**
 * Without the setting the list is empty. One entry that does not fit the schema makes the whole
 * call throw.
 */
export function listServers(): readonly StoredMcpServer[] {
  return z.array(serverSchema).parse(setting<unknown>(SERVERS_KEY, [])) as readonly StoredMcpServer[]
}

/**
 * Throws for an unknown id and does not return null, so a caller that may meet a deleted server
 * has to catch it.
 */
export function getServer(id: string): StoredMcpServer {
  const server = listServers().find((entry) => entry.id === id)
  if (!server) throw new ServiceError('not_found', 'MCP server not found.')
  return server
}

export function listServerViews(): readonly McpServerView[] {
  return listServers().map(serverView)
}

/** A server for the window: whether it can be used, without its secret. */
function serverView(server: StoredMcpServer): McpServerView {
  // Servers without authentication do not touch the secret store at all.
  const secret = server.auth.kind === 'none' ? null : getSecret(server.id)
  const expiresAt = server.auth.kind === 'oauth' ? secret?.expiresAt : undefined
  return {
    ...server,
    hasSecret: Boolean(secret?.token || secret?.accessToken),
    authStatus: authStatus(server, secret, Date.now()),
    ...(expiresAt === undefined ? {} : { tokenExpiresAt: expiresAt }),
  }
}

/** Adds or changes a server. Its credential stays only while address, transport and authentication stay. */
export function saveServer(input: McpServerConfig, secret?: unknown): McpServerView {
  // An empty id counts as none and gets a new one. An id that is given but not in the list adds
  // the server under that id.
  const server = validateServer({ ...input, id: input.id || randomUUID() })
  const stored = listServers()
  const previous = stored.find((entry) => entry.id === server.id)
  const others = stored.filter((entry) => entry !== previous)
  if (others.some((entry) => entry.name.toLowerCase() === server.name.toLowerCase())) {
    throw new Error('An MCP server with this name already exists.')
  }
  // No secret, null and an empty text all mean that the stored token stays. A bad one throws here,
  // before anything is written.
  const token = secret === undefined || secret === null ? '' : requireToken(secret)
  const authOf = ({ url, transport, auth: how }: StoredMcpServer) => ({ url, transport, how })
  // Name and switches are not compared: `Docs` renamed to `DOCS` keeps its token, while another
  // address, header name or set of scopes loses it.
  const changed = previous !== undefined && !isDeepStrictEqual(authOf(previous), authOf(server))
  // All or nothing: if the token cannot be stored, the server is not saved either. The old secret
  // has to go first, or a token given together with a new address would be removed again.
  transaction(() => {
    if (changed || server.auth.kind === 'none') removeSecret(server.id)
    // For an OAuth server a given token is ignored, as its secret comes from a login.
    if (token !== '' && (server.auth.kind === 'bearer' || server.auth.kind === 'header'))
      setSecret(server.id, { token })
    // A changed server moves to the end of the list.
    writeSetting(SERVERS_KEY, [...others, server])
  })
  return serverView(server)
}

/** Its secret and every project's switch for it go too. */
export function deleteServer(id: string): void {
  // An id that is not in the list changes nothing there and raises no error.
  transaction(() => {
    writeSetting(
      SERVERS_KEY,
      listServers().filter((server) => server.id !== id),
    )
    removeSecret(id)
    forgetMcpOverride(id)
  })
}

function requireToken(secret: unknown): string {
  // Line breaks and NUL cannot stand in a header value. The empty text passes, and saveServer
  // takes it for no change.
  if (typeof secret === 'string' && secret.length <= MAX_TOKEN && !/[\r\n\0]/.test(secret)) return secret
  throw new Error('Invalid authentication token.')
}

function authStatus(server: StoredMcpServer, secret: McpSecret | null, now: number): McpAuthStatus {
  if (server.auth.kind === 'none') return 'n/a'
  if (server.auth.kind !== 'oauth') return secret?.token ? 'ok' : 'needs_login'
  // A refused renewal sets `needsLogin`, which counts before the end of the token is looked at.
  if (!secret?.accessToken || secret.needsLogin) return 'needs_login'
  // A token ends at the very millisecond: with `expiresAt` 1000 it is `ok` at 999 and `expired` at
  // 1000. Without an end it stays `ok`. Expired is not yet a lost login, for a refresh token may
  // still renew it.
  return secret.expiresAt !== undefined && secret.expiresAt <= now ? 'expired' : 'ok'
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}
