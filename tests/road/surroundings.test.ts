import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { startCore } from '../support/core.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

test('a repository is checked together with its neighbours, and what a task writes into them is told', async () => {
  const code = makeFolder()
  makeEmptyRepo(join(code, 'common')).commit('Files', { 'rates.txt': 'seven\n' })
  const orders = makeEmptyRepo(join(code, 'orders'))
  orders.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo().path, 'icons')
  orders.commit('Files', { 'go.mod': 'replace common => ../common\n' })
  const generate =
    'echo x > x; mkdir -p ../billing; echo x > ../billing/generated; rm -f ../common/rates.txt; echo eight > ../common/rates.txt'
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: generate }] }] })
  const { id, statusText } = await core.run(orders.path, 'Generate', {
    verifyCommands: { '.': 'grep seven ../common/rates.txt' },
  })

  expect(statusText).toBe('Reviewer approved: Looks good')
  const [worker, ...further] = core.played(orders.path).filter(({ role }) => role === 'worker')
  expect(further).toEqual([])
  expect(worker?.prompt).toContain('read-only copies of what the build needs (../common): what a command writes to')
  expect(worker?.prompt).toContain('Submodules are empty in this worktree: icons.')
  const notes = core.timeline(id).flatMap((run) => run.notes)
  expect(notes).toContainEqual(
    expect.stringMatching(/^Written beside the worktree, .*worktrees\/billing, .*\/common\.written-\d+\. /),
  )
  expect(notes).toContainEqual(expect.stringMatching(/^Verification: ✓/))
})
