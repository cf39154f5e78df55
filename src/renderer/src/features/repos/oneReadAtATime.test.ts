/*
 * Checks how requests that arrive during a read are merged, by holding each read open until the
 * test lets it end.
 */
import { expect, test } from 'vitest'
import { oneReadAtATime, type ReadRequest } from './oneReadAtATime.ts'

test('what is asked for during a read becomes one silent read, which searches if anybody wanted it', async () => {
  const reads: ReadRequest[] = []
  const answers: (() => void)[] = []
  const ask = oneReadAtATime((request) => {
    // Keeping `resolve` lets the test decide when a read is over.
    reads.push(request)
    return new Promise((resolve) => answers.push(resolve))
  })

  const first = ask()
  const joined = [ask({ rescan: true }), ask(), ask({ silent: true })]
  expect(reads).toEqual([{}])
  answers[0]?.()
  // The second read starts some promise steps after the first ends, hence the polling.
  await expect.poll(() => reads.length).toBe(2)
  expect(reads[1]).toEqual({ silent: true, rescan: true })
  answers[1]?.()
  await Promise.all([first, ...joined])

  const later = ask({ silent: true })
  answers[2]?.()
  await later
  expect(reads.slice(2)).toEqual([{ silent: true }])
})
