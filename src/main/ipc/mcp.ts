/*
 * Answers the window's requests about MCP servers by pairing each verb with an operation and the
 * checks of its arguments. Saving under an id, deleting and logging out first cancel a login for
 * the same server, and only then change what is stored. The storage for secrets is opened before a
 * login, a test, or a save that brings a secret.
 */
import type { KivoApi } from '../../shared/api.ts'
import type { McpServerConfig, McpServerView, McpTestResult } from '../../shared/mcp.ts'
import { testConnection } from '../mcp/connectionTest.ts'
import { cancelLogin, loginToServer } from '../mcp/login/login.ts'
import { deleteServer, listServerViews, saveServer } from '../mcp/registry.ts'
import { openSecrets, openSecureStorage, removeSecret } from '../mcp/secrets.ts'
import { mcpServer, text, unchecked } from './inputs.ts'
import type { FamilyRequests } from './serve.ts'

/** A login that waits for the user ends when its server changes under it. */
export const mcpRequests: FamilyRequests<KivoApi['mcp']> = {
  list: [listServerViews],
  save: [saveAnew, mcpServer, unchecked],
  delete: [cancelling(deleteServer), text],
  login: [login, text],
  cancelLogin: [cancelLogin, text],
  logout: [cancelling(removeSecret), text],
  test: [test, text],
}

async function saveAnew(config: McpServerConfig, secret?: unknown): Promise<McpServerView> {
  // An empty secret doesn't open the storage, yet it is still handed on to saveServer.
  if (secret) await openSecureStorage(true)
  if (config.id) cancelLogin(config.id)
  return saveServer(config, secret)
}

async function login(id: string): Promise<void> {
  await openSecureStorage(true)
  await loginToServer(id)
}

async function test(id: string): Promise<McpTestResult> {
  await openSecrets(true)
  return testConnection(id)
}

function cancelling(operation: (id: string) => void): (id: string) => void {
  return (id) => {
    cancelLogin(id)
    operation(id)
  }
}
