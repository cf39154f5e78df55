/*
 * Three starts are asked for in one go, the request last; the first turn comes only with a later
 * `setImmediate`, when all three are queued.
 */
import { expect, test } from 'vitest'
import { inBackground, processTurn } from './processTurns.ts'

test('processes start one after the other, those of requests before those of background work', async () => {
  const order: string[] = []
  const start = async (name: string): Promise<void> => {
    await processTurn()
    order.push(name)
  }
  await Promise.all([inBackground(() => start('work')), inBackground(() => start('more work')), start('request')])
  expect(order).toEqual(['request', 'work', 'more work'])
})
