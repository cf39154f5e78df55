/*
 * Checks that live changes and stored runs join into one feed, and that later changes build on it.
 */
import { expect, test } from 'vitest'
import type { LiveRunEvent, Run } from '../../../../shared/types.ts'
import { applyChanges, EMPTY_FEED, withLoaded } from './runFeed.ts'

const run = (id: string, status: Run['status'] = 'succeeded') => ({ id, status }) as Run
const event = (runId: string, id: number): LiveRunEvent => ({
  id,
  runId,
  taskId: 'task',
  ts: 0,
  event: { type: 'text', text: `${id}` },
})

test('what happens while the stored runs are on their way is neither lost nor doubled', () => {
  // Event 3 of b is also among the stored ones, and event 4 arrives twice; each must appear once.
  const live = applyChanges(EMPTY_FEED, [
    { event: event('b', 3) },
    { run: run('b', 'failed') },
    { event: event('b', 4) },
    { event: event('b', 4) },
    { run: run('c', 'running') },
    { event: event('c', 5) },
  ])
  const feed = withLoaded(live, {
    runs: [run('a'), run('b', 'running')],
    events: { a: [event('a', 1)], b: [event('b', 2), event('b', 3)] },
  })
  // The live status of b wins over the stored one, and c, known only from live changes, comes
  // after the stored runs.
  expect(feed.runs).toEqual([run('a'), run('b', 'failed'), run('c', 'running')])
  expect(Object.entries(feed.events).map(([id, list]) => [id, list.map((record) => record.id)])).toEqual([
    ['b', [2, 3, 4]],
    ['c', [5]],
    ['a', [1]],
  ])
  const later = applyChanges(feed, [{ event: event('c', 6) }, { run: run('c') }])
  // The very same array, not just an equal one: RunSection is memoised and would otherwise draw b
  // again for an event of c.
  expect(later.events['b']).toBe(feed.events['b'])
  expect(later.runs.map(({ status }) => status)).toEqual(['succeeded', 'failed', 'succeeded'])
})
