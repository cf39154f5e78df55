import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { makeRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

test('a worker hears why the last run failed, and can remove what an earlier one has left', async () => {
  const repo = makeRepo()
  core.agents.play({
    rules: [
      { when: { role: 'worker', text: 'lib/ is a git repository of its own' }, do: [{ run: 'rm -rf lib' }] },
      { when: { role: 'worker' }, do: [{ run: `echo x > x && git clone -q '${repo.path}' lib` }] },
    ],
  })
  const { id, statusText } = await core.run(repo.path, 'Learn')
  expect(statusText).toContain('lib/ is a git repository of its own')
  await tasks.requestChanges(id, 'Go on')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(repo.git('ls-files')).toBe('README.md\nx')
})

test.each([
  ['reset', (commit: string) => ['reset', '-q', '--hard', `${commit}~1`]],
  ['revert', (commit: string) => ['revert', '--no-edit', commit]],
])('agents know that the user has taken a landed change back by %s', async (_, takeBack) => {
  const repo = makeRepo()
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: 'echo shed > shed' }] }] })
  const { id } = await core.run(repo.path, 'Paint')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  const commit = repo.git('rev-parse', '--short', 'HEAD')
  repo.git(...takeBack(commit))
  expect(existsSync(join(repo.path, 'shed'))).toBe(false)

  const again = `git diff ${commit}~1 ${commit} | git apply && echo green >> shed`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: again }] }] })
  await tasks.requestChanges(id, 'Make it green')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const [orchestrator, worker, reviewer] = core.played(repo.path).slice(-3)
  for (const run of [orchestrator, worker]) {
    expect(run?.prompt).toContain(`taken it back`)
    expect(run?.prompt).toContain(commit)
  }
  for (const run of [orchestrator, worker, reviewer])
    expect(run?.prompt).not.toMatch(/already (applied|merged|on main)/)
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(repo.git('show', 'HEAD:shed')).toBe('shed\ngreen')
})
