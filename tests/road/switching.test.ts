/*
 * Runs tasks while tools are missing or have used up their limit, and checks which tool takes over
 * and what the notes say of it. The rules decide how each tool ends, and the order of the played
 * runs shows the switches.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
// Taken away before the first test, so that no task here finds `codex`.
rmSync(join(core.agents.path[0]!, 'codex'))
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/** The last note of each run. */
const notes = (taskId: string): readonly string[] => core.timeline(taskId).flatMap((run) => run.notes.at(-1) ?? [])

test('a tool that is not installed is replaced without a word', async () => {
  core.agents.play({})
  const task = await core.run(makeRepo().path, 'Missing')
  expect(notes(task.id).join('\n')).not.toMatch(/Codex|Sol|Terra|Luna|ENOENT/)
  expect(task).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
})

test('an agent whose usage limit ends meanwhile gets one more turn when nobody else is left', async () => {
  const repo = makeRepo()
  const hourIsOver = join(makeFolder(), 'over')
  const spent = { end: 'quota', message: 'Usage limit reached' } as const
  core.agents.play({
    rules: [
      { when: { tool: 'claude' }, times: 1, end: 'quota', resetsIn: 3600 },
      { when: { tool: 'cursor-agent' }, do: [{ run: `until [ -e ${hourIsOver} ]; do sleep 0.02; done` }], ...spent },
      spent,
    ],
  })
  // Only the date is faked. Timers stay real, or the polling below would stand still.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const running = core.run(repo.path, 'Wait')
  await vi.waitUntil(() => core.played(repo.path).some(({ tool }) => tool === 'cursor-agent'), PATIENCE)
  // One second past the 3600 that claude has to wait. The clock must move before the file lets
  // cursor-agent end, so that the limit is over when the next tool is chosen.
  vi.setSystemTime(Date.now() + 3_601_000)
  writeFileSync(hourIsOver, '')
  const task = await running
  expect(core.played(repo.path).map(({ tool }) => tool)).toEqual(['claude', 'agy', 'cursor-agent', 'claude'])
  expect(notes(task.id)).toContain(
    'Composer 2.5 hit its usage limit — Opus 5.5 usage limit has reset, switching back to Opus 5.5',
  )
  expect(task.runState).toBe('failed')
})
