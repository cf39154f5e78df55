/*
 * Checks which servers saveServer accepts, what becomes of their tokens, and which of them
 * resolveMcpForRun gives to a run. Tests work on a test database with a keychain that can be
 * switched off. The table near the end saves the same five servers for each row and varies the run
 * alone; the last test really starts the command that a guarded run gets.
 */
import { spawnSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import { beforeEach, expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import type { McpServerConfig } from '../../shared/mcp.ts'
import { getProject, updateProject } from '../db/projects.ts'
import { agentEnv, agentNpmCache, type Env } from '../base/env.ts'
import { type McpRunRequest, mcpRunMessage, resolveMcpForRun } from './inject.ts'
import { deleteServer, listServerViews, saveServer } from './registry.ts'
import { configureMcpStorage, removeSecret } from './secrets.ts'

useDatabase()

/**
 * Read anew at each call, so a test can lose its keychain halfway. It is back before the next one.
 */
let keychain = true
beforeEach(() => {
  keychain = true
  configureMcpStorage({
    isEncryptionAvailable: () => keychain,
    encryptString: (text) => Buffer.from(text).reverse(),
    decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
  })
})

/**
 * The first test expects the blanks around the address to be gone after saving.
 */
const remote: McpServerConfig = {
  name: 'Docs',
  transport: 'http',
  url: ' https://docs.example/mcp ',
  auth: { kind: 'bearer' },
  enabledByDefault: true,
}
const local: McpServerConfig = {
  name: 'files',
  transport: 'stdio',
  command: 'npx',
  args: ['files'],
  auth: { kind: 'none' },
  enabledByDefault: true,
}

test('a token stays with its server until address or authentication change', () => {
  const saved = saveServer(remote, 'secret')
  expect(saved).toMatchObject({ url: 'https://docs.example/mcp', hasSecret: true, authStatus: 'ok' })
  // An empty secret means "as before" and does not clear the token. The name in capitals is no
  // duplicate either, since a server is not compared with itself, and the view's extra fields are
  // dropped by the schema.
  expect(saveServer({ ...saved, name: 'DOCS' }, '')).toMatchObject({ hasSecret: true })
  // A new address could belong to someone else, so the token is removed and not sent there.
  expect(saveServer({ ...saved, url: 'https://other.example' })).toMatchObject({ authStatus: 'needs_login' })
})

test.each<[string, McpServerConfig]>([
  ['a token for a local server', { ...local, auth: { kind: 'bearer' } }],
  [
    'a local server without a command',
    { name: 'x', transport: 'stdio', auth: { kind: 'none' }, enabledByDefault: true },
  ],
  ['a password in the address', { ...remote, url: 'https://me:pw@x.example' }],
  ['a fragment', { ...remote, url: 'https://x.example/#a' }],
  ['another scheme', { ...remote, url: 'file:///etc/passwd' }],
  ['a header of the transport', { ...remote, auth: { kind: 'header', headerName: 'Host' } }],
  ['a name with blanks', { ...remote, name: 'a b' }],
])('refuses %s', (_fault, server) => {
  // Each row breaks one rule of the schema, and they all end in the same message.
  expect(() => saveServer(server)).toThrow('Invalid MCP server.')
})

test('names are unique in any letter case, and tokens are one line', () => {
  saveServer(remote)
  expect(() => saveServer({ ...local, name: 'DOCS' })).toThrow('An MCP server with this name already exists.')
  // A line break would not fit in a header. The token is checked even though this server uses
  // none.
  expect(() => saveServer(local, 'a\nb')).toThrow('Invalid authentication token.')
})

test('without a keychain nothing of a server with a token is saved', () => {
  // Saved while the keychain still works, to have a server whose secret cannot be read afterwards.
  const { id } = saveServer({ ...remote, name: 'before' }, 'secret')
  keychain = false
  expect(() => saveServer(remote, 'secret')).toThrow('System secure storage is unavailable.')
  // The refused server is missing from the list altogether, not saved without its token. The older
  // one stays but reports that it has no secret.
  expect(listServerViews()).toMatchObject([{ name: 'before', hasSecret: false, authStatus: 'needs_login' }])
  // Must not throw: a secret can be removed without a keychain too.
  removeSecret(id)
})

test('a deleted server leaves no switch behind', () => {
  const { id } = saveServer(local)
  const project = newProject()
  // Switches are kept under the server's id. The one for `other` shows that nothing else is swept
  // away.
  const mcpOverrides = { [id]: false, other: true }
  updateProject(project.id, { settings: { ...project.settings, mcpOverrides } })
  deleteServer(id)
  expect(getProject(project.id).settings.mcpOverrides).toEqual({ other: true })
})

const tools = { file: '/private/context.json', script: '/app/tools.js' }

// After the name come the changes to the request, the servers expected in this order, and one
// pattern for each skipped server, in order too.
test.each<[string, Partial<McpRunRequest>, readonly string[], readonly RegExp[]]>([
  ['a plain run', {}, ['Docs', 'files', 'kivo_project', 'events'], [/"Secret" skipped: login required\./]],
  ['codex', { provider: 'codex', testTools: tools }, ['Docs', 'files', 'kivo_project'], [/Codex requires/, /Secret/]],
  ['antigravity', { provider: 'gemini', projectTools: tools }, [], Array(5).fill(/configure it in agy instead/)],
  ['a read-only run', { readOnly: true, projectTools: tools }, ['kivo_project', 'Docs'], []],
  [
    'a guarded run',
    { agent: true, projectTools: tools },
    ['kivo_project', 'files'],
    [/"Docs" skipped: Agent runs only allow/, /"kivo_project" skipped: the name is reserved/, /events/, /Secret/],
  ],
])('%s gets the servers that fit it', async (_run, request, names, reasons) => {
  // Five servers, each with its own trait: Docs may serve read-only runs, files may serve agents,
  // `kivo_project` has a name the program uses itself, events speaks SSE, and Secret has no token.
  // With project tools given, the `kivo_project` in the answer is the program's own; in a guarded
  // run the user's is skipped as reserved.
  saveServer({ ...remote, allowReadOnlyRoles: true }, 'secret')
  saveServer({ ...local, allowAgent: true })
  saveServer({ ...local, name: 'kivo_project' })
  saveServer({ ...remote, name: 'events', transport: 'sse' }, 'secret')
  saveServer({ ...remote, name: 'Secret' })
  const { id: projectId } = newProject()
  const answer = await resolveMcpForRun({ projectId, readOnly: false, provider: 'claude', ...request })
  expect(answer.servers.map(({ name }) => name)).toEqual(names)
  expect(answer.skipped).toHaveLength(reasons.length)
  reasons.forEach((reason, index) => expect(answer.skipped[index]).toMatch(reason))
  // Upper and lower case count here: the server's name "Secret" may appear in the message, the
  // token "secret" may not.
  expect(mcpRunMessage(answer) ?? '').not.toContain('secret')
  const docs = answer.servers.find(({ name }) => name === 'Docs')
  if (docs) expect(docs.headers).toEqual({ Authorization: 'Bearer secret' })
})

test('in a guarded run the user’s server starts where no agent can have put a package for it, nor gets at files by it', async () => {
  // Prints the working directory, the npm cache and the first argument. The second `sh` fills
  // `$0`, and the blank in the argument shows whether it arrives in one piece.
  const say = { command: 'sh', args: ['-c', 'echo "$PWD $npm_config_cache $1"', 'sh', 'an argument'] }
  saveServer({ ...local, ...say, allowAgent: true })
  const { id: projectId } = newProject()
  const { servers } = await resolveMcpForRun({ projectId, readOnly: false, provider: 'claude', agent: true })
  const { command = '', args } = servers[0]!
  // Started in the temporary directory on purpose, so `/usr/bin` in the output shows that the
  // command itself moves away from where it was started.
  const started = (env: Env): string => spawnSync(command, args, { cwd: tmpdir(), env }).stdout.toString()
  // Two blanks, because the cache between them is empty: the agents' own is taken away, while
  // `/own` in the next line is left as it is.
  expect(started({ ...agentEnv(), npm_config_cache: agentNpmCache() })).toBe('/usr/bin  an argument\n')
  expect(started({ ...agentEnv(), npm_config_cache: '/own' })).toBe('/usr/bin /own an argument\n')
})
