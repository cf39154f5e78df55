/*
 * Checks that `hearLaterStarts` listens again after its socket file has been deleted, with a real
 * socket in place of mocks.
 */
import { rmSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import { showRunning } from '../../platform/instance.ts'
import { hearLaterStarts, instanceSocket } from './instance.ts'

afterEach(() => vi.unstubAllEnvs())

test('a later start is heard also when the system has cleared the temporary folder', async () => {
  vi.stubEnv('KIVO_USER_DATA', makeFolder())
  // Looks every 20 ms instead of every 30 s.
  const stop = hearLaterStarts(() => true, 20)
  await vi.waitFor(async () => expect(await showRunning(instanceSocket())).toBe(true), PATIENCE)
  rmSync(instanceSocket())
  // Without its file the socket can't be reached, until the next look finds it missing and opens
  // another.
  expect(await showRunning(instanceSocket())).toBe(false)
  await vi.waitFor(async () => expect(await showRunning(instanceSocket())).toBe(true), PATIENCE)
  stop()
})
