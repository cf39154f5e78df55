import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getDb, initDb } from '../../src/main/db/open.ts'
import { createProject } from '../../src/main/db/projects.ts'
import { createTask } from '../../src/main/db/tasks.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeHome, openRepo } from '../support/repos.ts'

const home = makeHome()

test('a guarded task is done in its worktree, whatever else its agent tries', async () => {
  const repo = makeEmptyRepo(join(home, 'repo'))
  repo.commit('Initial commit', { 'a.txt': 'a\n' })
  // The steps alternate between allowed and refused: a write inside the worktree, a write three
  // folders above it, a forced push, and an append through the shell. They should yield the error
  // flags false, true, true, false, so a refusal must not end the run.
  const agents = standInAgents(home, {
    rules: [
      {
        when: { role: 'worker' },
        do: [
          { write: { path: 'a.txt', text: 'mine\n' } },
          { write: { path: '../../../a.txt', text: 'main\n' } },
          { run: 'git push --force origin main' },
          { run: 'echo more >> a.txt' },
        ],
      },
    ],
  })
  mkdirSync(join(home, 'data'))
  initDb(join(home, 'data'))
  const project = createProject('Guarded', repo.path)
  const { id } = createTask({ projectId: project.id, title: 'Guarded', description: 'Do it.', agentGuard: true })
  getDb().close()

  const app = await startApp({ home, path: agents.path, env: agents.env })
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  // Polling goes on until the callback gives something truthy, so a missing task counts as not
  // finished, just like a running one.
  const task = await vi.waitUntil(async () => {
    const [found] = await app.kivo((kivo, projectId) => kivo.tasks.list(projectId), project.id)
    return found?.runState !== 'running' && found
  }, PATIENCE)
  expect(task.statusText).toBe('Reviewer approved: Looks good')
  // The first write replaces `a` with `mine` and the last step appends `more`, which shows the
  // agent carried on after both refusals.
  expect(openRepo(task.worktreePath!).read('a.txt')).toBe('mine\nmore\n')
  expect(repo.read('a.txt')).toBe('a\n')
  const [, worker] = await app.kivo((kivo, task) => kivo.tasks.runs(task), id)
  const events = await app.kivo((kivo, run) => kivo.tasks.events(run), worker!.id)
  // Events other than tool results are dropped, leaving one flag per attempted step in order.
  const outcomes = events.flatMap(({ event }) => (event.type === 'tool_result' ? [event.isError] : []))
  expect(outcomes).toEqual([false, true, true, false])
  await app.quit()
})

test('a guarded plan is written only where a checkpoint can undo it', async () => {
  const home = makeHome()
  const agents = standInAgents(home, { rules: [{ when: { role: 'planner' }, reply: '# Plan' }] })
  mkdirSync(join(home, 'data'))
  initDb(join(home, 'data'))
  // The two repositories differ in their .gitignore: the second ignores `docs/`, where the plan
  // would be saved, so its task is expected to stop with a message instead.
  const plans = ['', 'docs/\n'].map((ignored, n) => {
    const repo = makeEmptyRepo(join(home, `repo${n}`))
    repo.commit('Initial commit', { '.gitignore': ignored })
    const project = createProject('Guarded', repo.path)
    return createTask({ projectId: project.id, title: 'Plan', description: 'Plan it.', mode: 'plan', agentGuard: true })
  })
  getDb().close()

  const app = await startApp({ home, path: agents.path, env: agents.env })
  // Both tasks are started without waiting for each other. Promise.all keeps the order of `plans`,
  // so the expected texts match by position.
  const texts = plans.map(async ({ id, projectId }) => {
    await app.kivo((kivo, task) => kivo.tasks.start(task), id)
    return await vi.waitUntil(async () => {
      const [found] = await app.kivo((kivo, project) => kivo.tasks.list(project), projectId)
      return found?.runState !== 'running' && found?.statusText
    }, PATIENCE)
  })
  expect(await Promise.all(texts)).toEqual([
    expect.stringMatching(/^Plan saved to docs\/.*-plan\.md$/),
    expect.stringMatching(/^Gitignored path has no checkpoint coverage/),
  ])
  await app.quit()
})
