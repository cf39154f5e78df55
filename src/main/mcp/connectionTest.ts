/*
 * Tries out a stored MCP server and reports its tool names or a message for the user. Transports
 * that cannot be tested here and missing logins are turned down before a connection is made. After
 * that, errors from greeting and listing become a failure result, and the connection is closed
 * either way.
 */
import { asRecord } from '../../shared/json.ts'
import type { McpTestResult } from '../../shared/mcp.ts'
import { withTimeLimit } from '../base/timeLimit.ts'
import { HttpMcpConnection, McpStatusError } from './client/http.ts'
import { resolveHeaders } from './inject.ts'
import { getServer } from './registry.ts'

const TEST_LIMIT_MS = 20_000

/** Greets a server with the stored credentials and lists its tools, as an agent would. */
export async function testConnection(id: string, limitMs = TEST_LIMIT_MS): Promise<McpTestResult> {
  const server = getServer(id)
  if (server.transport === 'sse') {
    return failure('Connection testing requires Streamable HTTP. Legacy SSE is available to Claude agents.')
  }
  if (server.transport === 'stdio') {
    return failure('Stdio servers are started by the agent CLI; test them in an agent run.')
  }
  const headers = await resolveHeaders(server)
  // Only null means a missing login. A server without authentication gives an empty object, which
  // passes.
  if (!headers) return failure('Login required. Add a token or log in first.')

  const connection = new HttpMcpConnection({ ...server, headers }, { initTimeoutMs: limitMs })
  try {
    // One limit spans greeting and listing together, so a server with many pages cannot extend it.
    const toolNames = await withTimeLimit(limitMs, undefined, (signal) => greet(connection, signal))
    return { ok: true, toolCount: toolNames.length, toolNames }
  } catch (error) {
    // A 401 gives " (HTTP 401)" and `refused: true`, a 500 only " (HTTP 500)". A timeout or a
    // malformed answer has no status and gives neither.
    const told = error instanceof McpStatusError ? error : undefined
    const status = told ? ` (HTTP ${told.status})` : ''
    const refused = told?.status === 401 || told?.status === 403
    return {
      ...failure(`MCP connection failed${status}. Check the URL and authentication, then retry.`),
      ...(refused ? { refused } : {}),
    }
  } finally {
    await connection.close()
  }
}

async function greet(connection: HttpMcpConnection, signal: AbortSignal): Promise<readonly string[]> {
  // Has to come before the listing, whose requests carry the session id received here.
  const { protocolVersion } = await connection.initialize(signal)
  if (typeof protocolVersion !== 'string') throw new Error('The server names no protocol version')
  const tools = await connection.listTools(signal)
  return tools.map((tool) => {
    const { name } = asRecord(tool)
    // One tool without a name fails the whole test, rather than being left out of the count.
    if (typeof name !== 'string') throw new Error('A tool has no name')
    return name
  })
}

function failure(error: string): McpTestResult & { readonly ok: false } {
  return { ok: false, error }
}
