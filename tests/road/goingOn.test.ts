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
