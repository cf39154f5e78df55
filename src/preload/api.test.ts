/*
 * Checks that `createApi` turns each call into the right kind of message on the right channel. A
 * fake connection writes what it is given to the shared list `told`, and the tests read it back:
 * the first looks at the newest entry, the second at all of them.
 */
import { expect, test } from 'vitest'
import type { KivoApi } from '../shared/api.ts'
import { createApi } from './api.ts'

const told: unknown[] = []
const kivo = createApi({
  // The entry is pushed before the promise is returned, so a test can read it without awaiting.
  request: async (...message) => told.push(['request', ...message]),
  send: (...message) => void told.push(['send', ...message]),
  listen: (channel) => {
    told.push(['listen', channel])
    return () => undefined
  },
})

test.each<[(kivo: KivoApi) => unknown, unknown]>([
  [({ tasks }) => tasks.update('t', { title: 'New' }), ['request', 'tasks:update', ['t', { title: 'New' }]]],
  [({ models }) => models(), ['request', 'models:list', []]],
  [({ usage }) => usage({ force: true }), ['request', 'usage:get', [{ force: true }]]],
  [({ chat }) => chat.runScheduleNow('s'), ['request', 'chat:scheduleRun', ['s']]],
  [({ remoteAccess }) => remoteAccess.retry(), ['request', 'remoteAccess.retry', []]],
  [({ terminal }) => terminal.resize('t', 80, 24), ['send', 'terminal:resize', ['t', 80, 24]]],
  [({ openrouter }) => openrouter.onChanged(() => undefined), ['listen', 'openrouter:changed']],
  [({ remoteAccess }) => remoteAccess.onDevices(() => undefined), ['listen', 'remoteAccess:devices']],
  [({ on }) => on.openChat(() => undefined), ['listen', 'ev:openChat']],
])('%s speaks on its channel', (use, expected) => {
  use(kivo)
  expect(told.pop()).toEqual(expected)
})

test('no two functions share a channel', () => {
  // Entries of earlier tests would count as channels here.
  told.length = 0
  const functions = Object.values(kivo).flatMap((family: unknown) =>
    typeof family === 'function' ? [family] : Object.values(family as object),
  ) as (() => unknown)[]
  // No arguments are needed, for only the channel is compared.
  for (const call of functions) call()
  const channels = told.map((message) => (message as string[])[1]!)
  // Two functions on one channel would leave the set smaller than the list.
  expect(new Set(channels).size).toBe(functions.length)
})
