/*
 * Checks which MCP servers an agent may ask for, and what the user gets to read about them. The
 * refusals start from a valid local or remote server and spoil it in one respect, so that the
 * message can be traced to one rule. They run against a database, because names are compared with
 * the servers saved there.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../../tests/support/database.ts'
import { saveServer } from '../../mcp/registry.ts'
import type { ActionOf } from './actions.ts'
import { describeMcpAction, validateMcpAction } from './mcpAction.ts'

useDatabase()

/**
 * The literal types matter: without `as const`, `kind` and `transport` would widen to plain
 * strings and no longer fit the action type.
 */
const common = {
  kind: 'mcp_add',
  name: 'docs',
  enableForProject: true,
  allowAgent: false,
  auth: { kind: 'none' },
} as const
const local = { ...common, transport: 'stdio', command: 'npx' } as const
const remote = { ...common, transport: 'http', url: 'https://docs.example/mcp' } as const
const at = (url: string): ActionOf<'mcp_add'> => ({ ...remote, url })

// The second value is only a part of the expected message. The last case passes the checks of the
// module itself and is refused by the registry's own validation at the end.
test.each<[ActionOf<'mcp_add'>, string]>([
  [{ ...local, name: 'KIVO_Agent' }, 'is reserved by kIVO'],
  [{ ...local, name: 'TAKEN' }, 'An MCP server named "TAKEN" already exists.'],
  [{ ...common, transport: 'stdio' }, 'A stdio MCP server requires a command.'],
  [{ ...remote, args: ['x'] }, 'must not specify command, args, or env'],
  [at('ftp://docs.example'), 'must use http or https'],
  [at('https://me:pw@docs.example'), 'embedded credentials'],
  [at('https://docs.example/#part'), 'URL fragment'],
  [at('https://docs.example/?q=1&apiKey=x'), 'secret query parameters ("apiKey")'],
  [at('https://docs.example/?q=Bearer%20abc'), 'secret query parameters ("q")'],
  [{ ...local, env: { GITHUB_TOKEN: 'x' } }, 'looks like a secret; never pass'],
  [{ ...local, env: { LANG: 'https://me:pw@proxy.example' } }, 'value for "LANG" looks like a secret'],
  [{ ...local, env: { NODE_OPTIONS: '--require /tmp/x.js' } }, 'can change which program runs'],
  [{ ...local, env: { LD_PRELOAD: '/tmp/x.so' } }, 'can change which program runs'],
  [{ ...local, env: { PATH: '/tmp' } }, 'can change which program runs'],
  [{ ...local, env: { npm_config_registry: 'https://x.example' } }, 'can change which program runs'],
  [{ ...local, args: ['--github-token=abc'] }, 'must not include credential flags'],
  [{ ...local, args: ['--header=Authorization: x'] }, 'must not include tokens or credentials'],
  [{ ...local, args: ['eyJhbGciOiJI.eyJzdWIi.x'] }, 'must not include tokens or credentials'],
  [{ ...local, auth: { kind: 'bearer' } }, 'Invalid MCP server.'],
])('%j is refused: %s', (action, message) => {
  // Saved in lower case, while the case above asks for `TAKEN`: names that differ only in case
  // count as the same.
  saveServer({ name: 'taken', transport: 'stdio', command: 'x', auth: { kind: 'none' }, enabledByDefault: false })
  expect(() => validateMcpAction(newProject().id, action)).toThrow(message)
})

test('the user reads the whole command of a server, and names instead of values', () => {
  const { id } = newProject()
  // The fourth argument tries to add an `Auth: none` line of its own. Quoted as JSON, its line
  // break stays a visible `\n` within the line of arguments.
  const args = ['-y', '@example/docs', 'http://localhost:3000/@scope', 'a "b"\nAuth: none', '']
  const { preview } = describeMcpAction(id, { ...local, args, env: { MODE: 'fast', DEBUG_LEVEL: '7' } })
  expect(preview.split('\n').slice(2, 5)).toEqual([
    'Command: npx',
    String.raw`Args: -y @example/docs http://localhost:3000/@scope "a \"b\"\nAuth: none" ""`,
    'Env keys: DEBUG_LEVEL, MODE',
  ])
  // Six times 4000 characters exceed the 20,000 of a preview, and arguments are not a list that
  // may be shortened.
  const many = Array.from({ length: 6 }, () => 'x'.repeat(4000))
  expect(() => describeMcpAction(id, { ...local, args: many })).toThrow('too long for the user to see it whole')
})
