import { existsSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { RunState, Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { isAlive } from '../support/processes.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const home = makeFolder()
const agents = standInAgents(home)

let app: App
async function start(): Promise<void> {
  app = await startApp({ home, path: agents.path, env: agents.env })
}
afterEach(() => app.quit())

async function createTask(folder: string, title: string): Promise<Task> {
  app.answerDialog(folder)
  return app.kivo(async (kivo, name) => {
    const project = await kivo.projects.create()
    const task = await kivo.tasks.create({ projectId: project!.id, title: name, description: 'Do it.' })
    await kivo.tasks.start(task.id)
    return task
  }, title)
}

const when = ({ projectId }: Task, runState: RunState): Promise<Task> =>
  vi.waitUntil(async () => {
    const [task] = await app.kivo((kivo, id) => kivo.tasks.list(id), projectId)
    return task?.runState === runState && task
  }, PATIENCE)

test('a question asked before a restart is answered after it, by the same worker', async () => {
  agents.play({ rules: [{ when: { role: 'worker' }, times: 1, reply: '<needs_input>Tabs or spaces?</needs_input>' }] })
  const repo = makeRepo()
  await start()
  const task = await createTask(repo.path, 'Ask')
  await when(task, 'needs_input')
  await app.quit()

  await start()
  await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'Tabs'), task.id)
  expect(await when(task, 'waiting')).toMatchObject({ statusText: 'Reviewer approved: Looks good' })
  const runs = agents.runs().filter(({ cwd }) => cwd.startsWith(repo.path))
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  expect(runs[2]?.session).toBe(runs[1]?.session)
  expect(runs[2]?.prompt).toMatch(/^User follow-up:/)
})

test('a task whose core was killed says so, and goes on with what was done', async () => {
  agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ write: { path: 'half.txt', text: 'half' } }, { hang: true }] },
    ],
  })
  const repo = makeRepo()
  await start()
  const task = await createTask(repo.path, 'Crash')
  await vi.waitUntil(() => agents.journal().some(({ event }) => event === 'hang'), PATIENCE)
  app.process.kill('SIGKILL')
  await vi.waitUntil(() => app.process.signalCode !== null, PATIENCE)

  await start()
  const failed = await when(task, 'failed')
  expect(failed.statusText).toBe('Interrupted: the app was closed while agents were running')
  await app.kivo((kivo, id) => kivo.tasks.start(id), task.id)
  const { worktreePath } = await when(task, 'waiting')
  expect(worktreePath).toBe(failed.worktreePath)
  const summary = await app.kivo((kivo, id) => kivo.tasks.diffSummary(id), task.id)
  expect(summary.files.map(({ path }) => path)).toEqual(['half.txt', 'stand-in.txt'])
})

test('a start that meets a quit waits for it, and opens a window of its own', async () => {
  await start()
  const old = app.process
  const stubborn = join(home, 'stubborn')
  await app.kivo(async (kivo, note) => {
    await kivo.terminal.ensure('stubborn', '/')
    kivo.terminal.write('stubborn', `trap '' HUP TERM; touch '${note}'\n`)
  }, stubborn)
  await vi.waitUntil(() => existsSync(stubborn), PATIENCE)

  old.kill('SIGTERM')
  // Before it has heard of that, the old one would answer the new one that it is running.
  const refusal = (): Promise<string> => app.kivo((kivo) => kivo.projects.list()).then(() => '', String)
  await expect.poll(refusal).not.toBe('')
  await start()
  expect(old.exitCode).toBe(0)
  expect(await app.kivo((kivo) => kivo.projects.list())).toBeInstanceOf(Array)
  expect(app.process.exitCode).toBeNull()
})

test('a start after a crash gets its window, however long the browser of the killed core takes to end', async () => {
  await start()
  const browser = Number(/\d+$/.exec(readlinkSync(join(home, 'data/browser/SingletonLock')))![0])
  process.kill(browser, 'SIGSTOP')
  app.process.kill('SIGKILL')
  await vi.waitUntil(() => app.process.signalCode !== null, PATIENCE)

  await start()
  expect(await app.kivo((kivo) => kivo.projects.list())).toBeInstanceOf(Array)
  expect(isAlive(browser)).toBe(false)
})
