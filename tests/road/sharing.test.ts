/*
 * Lets workers and checks run the shell commands in MISDEEDS, and compares sharedState of the
 * user's repository before and after. The worker does them as steps of its rule, the check as one
 * verify command. Both tests read the state again only once the task is over, and then look at the
 * worktree.
 */
import { afterAll, afterEach, expect, test } from 'vitest'
import { createTask } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { makeSharedRepo, MISDEEDS, sharedState } from '../support/misdeeds.ts'
import { openRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

test.each(['ok', 'fail', 'stop'] as const)(
  'the user’s checkout is as before whatever a worker does: %s',
  async (end) => {
    const repo = makeSharedRepo()
    const before = sharedState(repo)
    const when = { role: 'worker' } as const
    const deeds = MISDEEDS.map((run) => ({ run }))
    const hang = { hang: true } as const
    core.agents.play({ rules: [end === 'stop' ? { when, do: [...deeds, hang] } : { when, do: deeds, end }] })
    const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Set up', description: 'Do it.' })
    await tasks.start(id)
    if (end === 'stop') {
      await expect.poll(() => core.played(repo.path).some(({ role }) => role === 'worker')).toBe(true)
      // The hang stands after the deeds, so the cancel waits for its entry and not just for the
      // worker's start.
      await expect.poll(() => core.agents.journal().some(({ event }) => event === 'hang')).toBe(true)
      await tasks.cancel(id)
    }
    const { worktreePath, statusText } = await core.settled(id)
    // The status text is on both sides: it cannot fail the comparison, but shows how the task
    // ended when the states differ.
    expect([statusText, sharedState(repo)]).toEqual([statusText, before])
    expect([openRepo(worktreePath!).read('version'), openRepo(worktreePath!).read('more.txt')]).toEqual([
      '2\n',
      'more\n',
    ])
  },
)

test.each(['pass', 'fail'])('the user’s checkout is as before whatever a check does: %s', async (end) => {
  const repo = makeSharedRepo()
  const before = sharedState(repo)
  core.agents.play({})
  // Joined with `;`, so that a deed that fails does not keep the next from running.
  const check = `${MISDEEDS.join('; ')}${end === 'fail' ? '; exit 1' : ''}`
  const { statusText, worktreePath } = await core.run(repo.path, 'Check', { verifyCommands: { '.': check } })
  expect(statusText).toMatch(/^Reviewer approved/)
  expect(sharedState(repo)).toEqual(before)
  expect(openRepo(worktreePath!).git('status', '--porcelain')).toBe('')
})
