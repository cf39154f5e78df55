/*
 * Shows the agent the project's MCP servers and sends the user notifications. Server views are
 * reduced to harmless fields before they leave, and notifications are spaced out per project by a
 * map that lives as long as the process.
 */
import { getProject } from '../../db/projects.ts'
import { listServerViews } from '../../mcp/registry.ts'
import { redactMcpUrl } from '../../mcp/shownUrl.ts'
import type { McpServerView } from '../../../shared/mcp.ts'
import { AssistantToolError } from '../turns/assistantTools.ts'
import type { Tools } from './toolCall.ts'

const NOTIFICATION_INTERVAL_MS = 60_000

/** When each project's user was last notified, by whichever turn. */
const lastNotification = new Map<string, number>()

export const otherTools: Tools<'list_mcp_servers' | 'notify_user'> = {
  list_mcp_servers(_input, { session }) {
    const { mcpOverrides = {} } = getProject(session.projectId).settings
    return { servers: listServerViews().map((server) => describeServer(server, mcpOverrides)) }
  },

  async notify_user({ message }, { session, options }) {
    const { projectId } = session
    const now = Date.now()
    // A project without an entry gives an infinite distance and passes. After 59,999 ms the call
    // is refused, after 60,000 ms it goes through.
    if (now - (lastNotification.get(projectId) ?? -Infinity) < NOTIFICATION_INTERVAL_MS) {
      throw new AssistantToolError('limit', 'Only one notification per minute per project is allowed')
    }
    // Set before the wait, so a second call meanwhile is refused. A failed delivery uses up the
    // minute, too.
    lastNotification.set(projectId, now)
    return { delivered: await options.notify(projectId, message) }
  },
}

/** Arguments, environment and queries may hold secrets. */
function describeServer(server: McpServerView, overrides: Readonly<Record<string, boolean>>): object {
  // A project's override wins even when it is `false`; `enabledByDefault` counts only where the
  // project has no entry.
  const { id, name, transport, command, args = [], url = '', auth, authStatus, enabledByDefault, allowAgent } = server
  return {
    id,
    name,
    transport,
    ...(transport === 'stdio' ? { command, argCount: args.length } : { url: redactMcpUrl(url) }),
    authKind: auth.kind,
    ...(auth.kind === 'header' ? { headerName: auth.headerName } : {}),
    authStatus,
    enabledForProject: Object.hasOwn(overrides, id) ? overrides[id] : enabledByDefault,
    allowAgent,
  }
}
