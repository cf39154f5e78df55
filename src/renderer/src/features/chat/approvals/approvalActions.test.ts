/*
 * Checks which actions make the user enter a token: adding a server with bearer or header
 * authentication does, while OAuth or enabling an existing server does not.
 */
import { expect, test } from 'vitest'
import { tokenRequest } from './approvalActions.ts'

test.each([
  [{ kind: 'mcp_add', name: 'tides', auth: { kind: 'bearer' } }, { server: 'tides' }],
  [
    { kind: 'mcp_add', name: 'tides', auth: { kind: 'header', headerName: 'X-Key' } },
    { server: 'tides', header: 'X-Key' },
  ],
  [{ kind: 'mcp_add', name: 'tides', auth: { kind: 'oauth' } }, null],
  [{ kind: 'mcp_enable', serverId: 's', auth: { kind: 'bearer' } }, null],
])('%j asks for a token: %j', (action, wanted) => {
  expect(tokenRequest(action)).toEqual(wanted)
})
