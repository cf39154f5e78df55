import { expect, test } from 'vitest'
import { plainOrder, tokenRequest } from './approvalActions.ts'

test('nothing in a command can make it look like another', () => {
  expect(plainOrder('echo \u202Emr\u202C ~ # שלום')).toBe('echo <U+202E>mr<U+202C> ~ # שלום')
})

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
