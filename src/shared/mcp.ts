export type McpTransport = 'http' | 'sse' | 'stdio'

export type McpAuth =
  | { readonly kind: 'none' }
  | { readonly kind: 'bearer' }
  | { readonly kind: 'header'; readonly headerName: string }
  | { readonly kind: 'oauth'; readonly clientId?: string; readonly scopes?: string }

/** One MCP server that the user has added. */
export interface McpServerConfig {
  /** Absent on a server that is not saved yet. */
  readonly id?: string
  readonly name: string
  readonly transport: McpTransport
  readonly url?: string
  readonly command?: string
  readonly args?: readonly string[]
  readonly env?: Readonly<Record<string, string>>
  readonly auth: McpAuth
  readonly enabledByDefault: boolean
  readonly allowReadOnlyRoles?: boolean
  readonly allowAgent?: boolean
}

export type McpAuthStatus = 'n/a' | 'needs_login' | 'expired' | 'ok'

export interface McpServerView extends McpServerConfig {
  readonly id: string
  readonly hasSecret: boolean
  readonly authStatus: McpAuthStatus
  /** When an OAuth login ends, where the server said so. */
  readonly tokenExpiresAt?: number
}

export type McpTestResult =
  | { readonly ok: true; readonly toolCount: number; readonly toolNames: readonly string[] }
  | {
      readonly ok: false
      readonly error: string
      /** The server wants another login or token. */
      readonly refused?: boolean
    }
