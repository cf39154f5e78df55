/*
 * Decides whether a project's MCP servers may be changed as an agent asks, and puts the change
 * into words for the user. A description starts with validation, then reads the registry and the
 * project's settings, and combines the preview with a fingerprint of the state it rests on. For a
 * new server, the action is also turned into a registry configuration, which the registry
 * validates last. A name that is taken is refused unless the request merely renews the login of
 * that very server. Refusals are thrown as errors, and the first one ends the check.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { present } from '../../../shared/json.ts'
import type { McpAuth, McpServerConfig, McpServerView } from '../../../shared/mcp.ts'
import { getProject } from '../../db/projects.ts'
import { RESERVED_MCP_NAMES } from '../../mcp/builtIn.ts'
import { getServer, listServerViews, type StoredMcpServer, validateServer } from '../../mcp/registry.ts'
import { redactMcpUrl } from '../../mcp/shownUrl.ts'
import type { ActionOf, McpAction } from './actions.ts'
import { type ApprovalDescription, description, oneLine } from './description.ts'

type NewServer = ActionOf<'mcp_add'>

const AGENT_MCP_WARNING =
  'Warning: MCP tools can read and write external services without kIVO approval. Only enable for servers you trust in Agent mode.'

const MAX_ENV_ENTRIES = 32
const MAX_ENV_VALUE = 200

/**
 * A part of the name is enough: `apiKey` matches by `key`, and `design` by `sig`.
 */
const SECRET_URL_PARAM_RE = /token|key|secret|password|auth|sig/i
const SECRET_ENV_KEY_RE = /token|secret|password|passwd|api[_-]?key|auth|credential|private/i
/**
 * The word must end the flag or stand before `=`: `--github-token=abc` and a lone `--token` match,
 * `--tokenize` doesn't. A lone flag counts because its value may follow as an argument of its own.
 */
const SECRET_ARG_FLAG_RE = /^--?(?:[\w-]*[-_])?(?:token|api[-_]?key|password|passwd|secret)(?:=|$)/i

/** Variables that decide which program runs. The preview shows only names, so nobody would see what they do. */
const EXECUTION_ENV_KEY_RE =
  /^(?:[A-Z_]*PATH|(?:GIT_|LD_|DYLD_)[A-Z_]+|BASH_ENV|ENV|SHELLOPTS|BASHOPTS|NODE_OPTIONS|(?:PERL|RUBY)[A-Z_]*)$/
/**
 * Case doesn't count here, unlike in the pattern above: `npm_config_registry` and
 * `NPM_CONFIG_REGISTRY` both match.
 */
const PACKAGE_MANAGER_KEY_RE = /^(?:npm_config|pnpm|yarn)_/i

/** What gives away a credential: how access tokens begin, and how they stand in headers, addresses and queries. */
const CREDENTIALS: readonly RegExp[] = [
  /^(?:sk|gh[posu]|github_pat|xapp|xox[bp]|glpat)[-_]/i,
  /(?:^|\s)bearer\s+\S/i,
  /authorization\s*:/i,
  /^eyJ[\w-]*\.[\w-]*\./,
  /:\/\/[^/?#:@\s]*:[^/?#@\s]+@/,
  /[?&](?:access_token|token|api[-_]?key|key|client_secret|secret|password|sig)=[^&#\s]/i,
]

function looksLikeSecret(value: string): boolean {
  // Two of the patterns are bound to the start of the text, so a leading space would hide a token
  // from them.
  const text = value.trim()
  return CREDENTIALS.some((pattern) => pattern.test(text))
}

/** Fails with a sentence when the servers can't be changed so, or when a credential would lie in the open. */
export function validateMcpAction(projectId: string, action: McpAction): void {
  getProject(projectId)
  // Switching a server on or off only takes one that can be looked up. The rules below are for new
  // servers.
  if (action.kind !== 'mcp_add') return void getServer(action.serverId)
  const { name, transport, url, command = '', args, env } = action
  // The reserved names must be kept in lower case for this to find them: `KIVO_Agent` is looked up
  // as `kivo_agent`.
  if (RESERVED_MCP_NAMES.includes(name.toLowerCase())) refuse(`MCP server name "${name}" is reserved by kIVO.`)
  if (serverNamed(name) && !serverToRenew(action)) refuse(`An MCP server named "${name}" already exists.`)
  if (transport === 'stdio') {
    if (command.trim() === '') refuse('A stdio MCP server requires a command.')
    if (url !== undefined) refuse('A stdio MCP server must not specify a URL.')
  } else {
    if (!url?.trim()) refuse('An HTTP/SSE MCP server requires a URL.')
    // Even an empty command, list or record is refused here, since it is its presence that counts.
    if (action.command !== undefined || args || env) {
      refuse('An HTTP/SSE MCP server must not specify command, args, or env.')
    }
  }
  if (url !== undefined) checkUrl(url)
  if (env) checkEnv(env)
  for (const arg of args ?? []) checkArgument(arg)
  // Comes last, so that the more telling sentences above win. The random id serves this check
  // alone and is not kept.
  validateServer({ ...serverOf(action), id: randomUUID() })
}

/** The server that an approved action adds. It reaches only those projects that switch it on. */
export function serverOf({ name, transport, url, command, args, env, auth, allowAgent }: NewServer): McpServerConfig {
  // Two settings are out of the agent's hands and stay false whatever it asks for.
  // `enableForProject` is missing because it concerns the project, not the server.
  return {
    name,
    transport,
    ...present({ url, command, args, env }),
    auth: auth as McpAuth,
    enabledByDefault: false,
    allowReadOnlyRoles: false,
    allowAgent,
  }
}

/**
 * Approving demands a token by this answer, the preview announces it, and a renewal then skips the
 * look at the login status. OAuth needs none, as its login happens in the browser.
 */
export function needsToken({ auth }: NewServer): boolean {
  return auth.kind === 'bearer' || auth.kind === 'header'
}

/**
 * Whatever goes into the state of a description makes the approval stale when it changes, so each
 * kind of action puts in only what its approval depends on.
 */
export function describeMcpAction(projectId: string, action: McpAction): ApprovalDescription {
  validateMcpAction(projectId, action)
  if (action.kind === 'mcp_add') {
    // If a server that this action would renew appears after the request, `known` turns from null
    // into its id, and the fingerprint no longer matches.
    const known = serverToRenew(action)?.id ?? null
    return description({ action, known }, describeNewServer(action, known !== null))
  }
  const server = getServer(action.serverId)
  const { id, name, transport, url, command } = server
  // Only the override of this one server counts. Changes to others leave the approval valid.
  const override = getProject(projectId).settings.mcpOverrides?.[id] ?? null
  if (action.kind === 'mcp_disable') {
    // Whatever it starts by now.
    return description({ action, name, transport, override }, [
      `Disable MCP server for this project: ${name} (${id})`,
      `Transport: ${transport}`,
      'The server configuration is kept; only this project override is disabled.',
    ])
  }
  // The whole stored server is in the state, so a change to a part that the preview leaves out
  // still counts. The address is redacted because a stored one hasn't passed the checks for an
  // agent's request.
  return description({ action, server, override }, [
    `Enable MCP server: ${name} (${id})`,
    `Transport: ${transport}`,
    ...(url ? [`URL: ${redactMcpUrl(url)}`] : command ? [`Command: ${command}`] : []),
    'Enable for this project: yes',
    `Allow in Agent mode: ${yesNo(action.allowAgent)} (server setting, applies to all projects; currently ${yesNo(server.allowAgent)})`,
    ...(action.allowAgent ? [AGENT_MCP_WARNING] : []),
  ])
}

/**
 * These lines go into the preview as plain strings, which are never shortened: a command that is
 * too long makes the description fail.
 */
function describeNewServer(action: NewServer, isKnown: boolean): readonly string[] {
  const { name, transport, url, command = '', args = [], env = {}, auth, enableForProject, allowAgent } = action
  // Sorted, so the order in which the agent wrote them doesn't show. Values stay out of the
  // preview but are part of the fingerprint through the action.
  const keys = Object.keys(env).sort()
  const start = [
    `Command: ${oneLine(command)}`,
    ...(args.length > 0 ? [`Args: ${args.map(argumentText).join(' ')}`] : []),
    ...(keys.length > 0 ? [`Env keys: ${keys.join(', ')}`] : []),
  ]
  return [
    `${isKnown ? 'Log in anew to' : 'Add'} MCP server: ${name}`,
    `Transport: ${transport}`,
    ...(transport === 'stdio' ? start : [`URL: ${url}`]),
    `Auth: ${authSummary(auth)}`,
    `Enable for this project: ${yesNo(enableForProject)}`,
    `Allow in Agent mode: ${yesNo(allowAgent)}`,
    ...(needsToken(action) ? ['You will be asked for the token when approving; the agent never sees it.'] : []),
    ...(auth.kind === 'oauth' ? ['Approving will open your browser to complete OAuth login.'] : []),
    ...(allowAgent ? [AGENT_MCP_WARNING] : []),
  ]
}

/** Each ends where the user sees it end. */
function argumentText(arg: string): string {
  // Without the quotes, the one argument `a b` would look like the two arguments `a` and `b`, and
  // an empty one would vanish.
  return /^[^\s"]+$/.test(arg) ? arg : JSON.stringify(arg)
}

function authSummary(auth: NewServer['auth']): string {
  if (auth.kind === 'header') return `header (${auth.headerName})`
  if (auth.kind !== 'oauth') return auth.kind
  const clientId = auth.clientId === undefined ? '' : ` (clientId: ${auth.clientId})`
  return `oauth${clientId}${auth.scopes === undefined ? '' : ` (scopes: ${auth.scopes})`}`
}

function serverNamed(name: string): McpServerView | undefined {
  return listServerViews().find((server) => server.name.toLowerCase() === name.toLowerCase())
}

/** The server that is there already and only needs a new login. Nobody but its maker knows whether a token still holds. */
export function serverToRenew(action: NewServer): StoredMcpServer | undefined {
  const known = serverNamed(action.name)
  // With a token the login status isn't asked, since a token can fail unnoticed. Otherwise the
  // server must be known to need a login.
  if (!known || (!needsToken(action) && known.authStatus !== 'needs_login')) return undefined
  const server = getServer(known.id)
  // Takes the same way through validation as a saved server, so that like is compared with like.
  const asked = validateServer({ ...serverOf(action), id: server.id })
  const place = ({ transport, url, auth }: StoredMcpServer) => ({ transport, url, auth })
  // The same name at another address gives undefined, and validation then refuses the name as
  // taken. `auth` is an object, hence the deep comparison.
  return isDeepStrictEqual(place(server), place(asked)) ? server : undefined
}

function checkUrl(text: string): void {
  if (!URL.canParse(text)) refuse('Invalid MCP server URL.')
  const url = new URL(text)
  if (url.protocol !== 'http:' && url.protocol !== 'https:') refuse('MCP server URL must use http or https.')
  if (url.username || url.password) refuse('MCP server URL must not include embedded credentials.')
  // Looks at the text because `url.hash` is empty for an address that ends in a bare `#`.
  if (text.includes('#')) refuse('MCP server URL must not include a URL fragment.')
  // The parameters come decoded, so `?q=Bearer%20abc` is tested as `Bearer abc`. The message names
  // the parameter and keeps the value out.
  for (const [name, value] of url.searchParams) {
    if (SECRET_URL_PARAM_RE.test(name) || looksLikeSecret(value)) {
      refuse(`MCP server URL must not include secret query parameters ("${name}").`)
    }
  }
}

function checkEnv(env: Readonly<Record<string, string>>): void {
  const entries = Object.entries(env)
  if (entries.length > MAX_ENV_ENTRIES) refuse(`MCP server env supports at most ${MAX_ENV_ENTRIES} entries.`)
  for (const [key, value] of entries) {
    if (SECRET_ENV_KEY_RE.test(key)) {
      refuse(`MCP server env key "${key}" looks like a secret; never pass secrets in env.`)
    }
    if (EXECUTION_ENV_KEY_RE.test(key) || PACKAGE_MANAGER_KEY_RE.test(key)) {
      refuse(`MCP server env key "${key}" can change which program runs; agents may not set it.`)
    }
    // A value of exactly 200 characters still passes. The message gives the key alone, so a secret
    // isn't repeated in it.
    if (value.length > MAX_ENV_VALUE || looksLikeSecret(value)) {
      refuse(`MCP server env value for "${key}" looks like a secret or exceeds ${MAX_ENV_VALUE} characters.`)
    }
  }
}

function checkArgument(arg: string): void {
  if (SECRET_ARG_FLAG_RE.test(arg)) {
    refuse('MCP server args must not include credential flags (--token, --api-key, --password, --secret).')
  }
  const equals = arg.indexOf('=')
  // The part after the first `=` is tested by itself, too: `--pat=ghp_abc` doesn't begin like a
  // token, but `ghp_abc` does.
  if (looksLikeSecret(arg) || (equals !== -1 && looksLikeSecret(arg.slice(equals + 1)))) {
    refuse('MCP server args must not include tokens or credentials.')
  }
}

function yesNo(value: boolean): string {
  return value ? 'yes' : 'no'
}

/**
 * The return type `never` tells TypeScript that nothing runs after a call, so the checks need no
 * `return` or `else`.
 */
function refuse(message: string): never {
  throw new Error(message)
}
