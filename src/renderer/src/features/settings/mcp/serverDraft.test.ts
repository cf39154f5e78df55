/*
 * Checks how a draft becomes the config that is saved, and when a saved token may stay. Both tests
 * work on plain values, without a form or a core.
 */
import { expect, test } from 'vitest'
import type { McpServerView } from '../../../../../shared/mcp.ts'
import { configOf, draftOf, keepsToken, newAuth, withTransport } from './serverDraft.ts'

/**
 * The header name equals the one newAuth('header') gives, which the second test relies on.
 */
const saved: McpServerView = {
  id: 'a',
  name: 'docs',
  transport: 'http',
  url: 'https://docs.example/mcp',
  auth: { kind: 'header', headerName: 'X-API-Key' },
  enabledByDefault: true,
  hasSecret: true,
  authStatus: 'ok',
}

test('a local server is saved with its lines as arguments, and without what belongs to remote ones', () => {
  const { server } = draftOf()
  const local = {
    ...draftOf(withTransport({ ...server, name: 'files', command: 'npx' }, 'stdio')),
    args: '-y\nfiles\n',
  }
  // The draft still has its empty url; configOf takes it out. The line break at the end yields a
  // third, empty argument.
  const { url, auth, args, env } = configOf(local)
  expect({ url, auth, args, env }).toEqual({
    url: undefined,
    auth: { kind: 'none' },
    args: ['-y', 'files', ''],
    env: {},
  })
  // Splitting '' would give [''], one empty argument, so configOf treats it apart.
  expect(configOf({ ...local, args: '' }).args).toEqual([])
  expect(() => configOf({ ...local, env: '{' })).toThrow('Environment must be a JSON object')
})

test('a token is known to stay only while it goes to the same place in the same way', () => {
  expect(keepsToken({ ...saved, name: 'other' }, [saved])).toBe(true)
  expect(keepsToken({ ...saved, auth: newAuth('header') }, [saved])).toBe(true)
  // A new address, a new kind of authentication, or no saved secret is each enough for false.
  expect(keepsToken({ ...saved, url: 'https://other.example' }, [saved])).toBe(false)
  expect(keepsToken({ ...saved, auth: newAuth('bearer') }, [saved])).toBe(false)
  expect(keepsToken(saved, [{ ...saved, hasSecret: false }])).toBe(false)
})
