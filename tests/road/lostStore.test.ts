import { expect, test, vi } from 'vitest'
import { getDb } from '../../src/main/db/open.ts'
import { createTask } from '../../src/main/db/tasks.ts'
import { isRunning } from '../../src/main/orchestration/control.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { makeRepo } from '../support/repos.ts'

test('a task whose end cannot be stored still ends, and nothing else with it', async () => {
  const core = startCore()
  const { id } = createTask({ projectId: core.project(makeRepo().path).id, title: 'Lost', description: '' })
  const told = vi.spyOn(console, 'error').mockReturnValue()
  await tasks.start(id)
  getDb().close()
  // An error that nobody catches would fail the test.
  await vi.waitUntil(() => !isRunning(id), { timeout: 20_000 })
  expect(told).toHaveBeenCalledWith('A task could not be settled', expect.any(Error))
})
