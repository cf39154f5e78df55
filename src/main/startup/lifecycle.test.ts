/*
 * Checks the order, the time limit and the log of `endParts` with fake timers, on parts that end,
 * fail or hang.
 */
import { expect, test, vi } from 'vitest'
import { END_LIMIT_MS, endOnQuit, endParts } from './lifecycle.ts'

test('quit ends the parts in order, and names those that fail or hang without waiting for them', async () => {
  vi.useFakeTimers()
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const ended: string[] = []
  const failure = new Error('Locked')
  // Registered first but ended last, since its phase counts before the order of registration.
  endOnQuit('database', 'store', () => ended.push('database'))
  endOnQuit('agents', 'work', async () => {
    ended.push('agents told')
    await Promise.resolve()
    ended.push('agents')
  })
  // Notes that it was told, then never settles.
  endOnQuit('relay', 'work', () => new Promise(() => ended.push('relay told')))
  endOnQuit('readings', 'work', () => {
    throw failure
  })
  endOnQuit('window', 'window', () => ended.push('window'))

  const quit = endParts()
  // One millisecond before the limit, 'relay' still holds up the 'window' phase.
  await vi.advanceTimersByTimeAsync(END_LIMIT_MS - 1)
  expect(ended).toEqual(['relay told', 'agents told', 'agents'])
  await vi.advanceTimersByTimeAsync(1)
  await quit
  expect(ended.slice(3)).toEqual(['window', 'database'])
  expect(log.mock.calls).toEqual([
    ['Quit cleanup failed at "readings"', failure],
    ['Quit goes on without "relay", which has not ended after 6 s'],
  ])
  // Parts that ended in time must leave no timer running either.
  expect(vi.getTimerCount()).toBe(0)
})
