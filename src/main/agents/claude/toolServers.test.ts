/*
 * Takes the module's shared set of silent servers through one run after another, so each step
 * builds on those before it.
 */
import { expect, it } from 'vitest'
import { noteServers, serverWait } from './toolServers.ts'

it('waits in full for tool servers, but for those that have kept a run waiting in vain', () => {
  const briefly = (): boolean => 'CLAUDE_CODE_MCP_STARTUP_WAIT_MS' in serverWait()
  noteServers([{ name: 'missing', status: 'failed' }], 3000)
  noteServers([{ name: 'npx', status: 'connected' }], 25_000)
  expect(briefly()).toBe(false)
  // 31 s is over the limit of 20 s; npx connecting does not clear docker.
  noteServers([{ name: 'docker', status: 'pending' }], 31_000)
  noteServers([{ name: 'npx', status: 'connected' }], 6000)
  expect(briefly()).toBe(true)
  noteServers([{ name: 'docker', status: 'connected' }], 2000)
  expect(briefly()).toBe(false)
})
