/*
 * Plays the MCP server settings with a list held in a closure, which each write replaces with a
 * new array. Whether a server has a secret decides its login status on saving, and logging out
 * takes both away. A login is a promise tied to cancelLogin through a shared cancel function. No
 * event is sent, so the views have to list again after a change.
 */
import type { KivoApi } from '../../shared/api.ts'
import type { McpServerView } from '../../shared/mcp.ts'

/**
 * Spread first in each server, so an entry can override it, as harbour-docs does with hasSecret.
 */
const common = { enabledByDefault: true, hasSecret: false }

const SERVERS: readonly McpServerView[] = [
  {
    ...common,
    id: '1',
    name: 'harbour-docs',
    transport: 'http',
    url: 'https://docs.ferry.example/mcp',
    auth: { kind: 'oauth' },
    hasSecret: true,
    authStatus: 'ok',
  },
  {
    ...common,
    id: '2',
    name: 'tickets',
    transport: 'sse',
    url: 'https://tickets.ferry.example/projects/ferry-booking/integrations/agents/events',
    auth: { kind: 'bearer' },
    authStatus: 'needs_login',
  },
  {
    ...common,
    id: '3',
    name: 'charts',
    transport: 'stdio',
    command: 'npx',
    args: ['-y', '@ferry/charts'],
    auth: { kind: 'none' },
    authStatus: 'n/a',
  },
]

/** Keeps the servers for as long as the page stands. A login waits until it is cancelled. */
export function fakeMcp(empty: boolean): KivoApi['mcp'] {
  let servers = empty ? [] : SERVERS
  let cancel = (): void => undefined
  return {
    list: async () => servers,
    save: async (config, secret) => {
      const id = config.id ?? String(Date.now())
      const known = servers.find((server) => server.id === id)
      // The secret itself is not stored, just the fact that there is one. Saving without a secret
      // keeps the earlier answer, so renaming a server does not log it out; a new server without
      // one starts at 'needs_login'.
      const hasSecret = Boolean(secret) || (known?.hasSecret ?? false)
      const saved: McpServerView = { ...config, id, hasSecret, authStatus: hasSecret ? 'ok' : 'needs_login' }
      // Compares by identity. For a new id known is undefined and nothing is filtered out; an
      // edited server moves to the end of the list.
      servers = [...servers.filter((server) => server !== known), saved]
      return saved
    },
    delete: async (id) => {
      servers = servers.filter((server) => server.id !== id)
    },
    login: () =>
      new Promise((_resolve, reject) => {
        // The promise has no way to resolve. The executor runs at once, so cancel is in place by
        // the time login returns; before that it does nothing.
        cancel = () => reject(new Error('OAuth login cancelled or timed out.'))
      }),
    cancelLogin: async () => cancel(),
    logout: async (id) => {
      servers = servers.map((server) =>
        server.id === id ? { ...server, hasSecret: false, authStatus: 'needs_login' } : server,
      )
    },
    // A failed test is an answer with ok false, not a rejection. The id alone decides it, whatever
    // has been saved since.
    test: async (id) =>
      id === '1'
        ? { ok: true, toolCount: 3, toolNames: ['search', 'read', 'list'] }
        : { ok: false, error: 'Login required. Add a token or log in first.' },
  }
}
