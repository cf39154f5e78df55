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
// Quits only the app started last. A test that kills one therefore starts another before it ends.
afterEach(() => app.quit())

async function createTask(folder: string, title: string): Promise<Task> {
  // Creating a project asks for a folder, so the answer has to be given beforehand.
  app.answerDialog(folder)
  return app.kivo(async (kivo, name) => {
    const project = await kivo.projects.create()
    const task = await kivo.tasks.create({ projectId: project!.id, title: name, description: 'Do it.' })
    await kivo.tasks.start(task.id)
    return task
  }, title)
}

/**
 * Polls until the task has the state and returns the task itself, since waitUntil hands back the
 * first truthy value. It looks only at the first task of the project, which is enough because
 * createTask makes a new project for each.
 */
const when = ({ projectId }: Task, runState: RunState): Promise<Task> =>
  vi.waitUntil(async () => {
    const [task] = await app.kivo((kivo, id) => kivo.tasks.list(id), projectId)
    return task?.runState === runState && task
  }, PATIENCE)

test('a question asked before a restart is answered after it, by the same worker', async () => {
  // The rule serves a single run. The worker that gets the answer no longer meets it and so does
  // not ask again.
  agents.play({ rules: [{ when: { role: 'worker' }, times: 1, reply: '<needs_input>Tabs or spaces?</needs_input>' }] })
  const repo = makeRepo()
  await start()
  const task = await createTask(repo.path, 'Ask')
  await when(task, 'needs_input')
  await app.quit()

  await start()
  await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'Tabs'), task.id)
  expect(await when(task, 'waiting')).toMatchObject({ statusText: 'Reviewer approved: Looks good' })
  // The agents keep one record for all tests, so only the runs inside this repository are counted.
  const runs = agents.runs().filter(({ cwd }) => cwd.startsWith(repo.path))
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  // The second worker run continues the session of the first, so it still knows its own question.
  // The orchestrator stands in the list only once: an answer does not plan the task anew.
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
  // The worker hangs after it has written half.txt, so this event tells that the file is there and
  // the run is still open when the core is killed.
  await vi.waitUntil(() => agents.journal().some(({ event }) => event === 'hang'), PATIENCE)
  // SIGKILL cannot be caught, so the core has no chance to store anything about its end. What the
  // next start says must come from what was stored before.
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

test('the next start sets right what a worker has done to git and to the user when the core was killed', async () => {
  // The zero byte makes git treat door.jpg as binary, and it cannot merge binary files line by
  // line. As the task and main both change it, a conflict is certain.
  const repo = makeRepo({ 'plan.txt': 'old\n', 'door.jpg': 'a\0b' })
  agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: "printf 'a\\0task' > door.jpg" }] }] })
  await start()
  const task = await createTask(repo.path, 'Paint')
  await when(task, 'waiting')
  repo.commit('Meanwhile', { 'door.jpg': 'a\0main' })
  // This is the user's own state: an unfinished change that goes into the stash, and a pre-commit
  // hook. Files under .git are not tracked, so the stash leaves the hook where it is.
  repo.write({ 'plan.txt': 'half a thought\n', '.git/hooks/pre-commit': '#!/bin/sh\n' })
  repo.git('stash')

  // The worker commits the merge, pops the user's stash, stashes its own file and overwrites both
  // hooks. Worktrees share stash and hooks with the main repository, so all but the commit reaches
  // beyond the task's own folder.
  const run = `git add -A; git -c user.name=a -c user.email=a commit --quiet --no-verify -m Merged
    git stash pop; echo half > half.txt; git stash --include-untracked
    for name in pre-commit pre-push; do echo "$PWD/hook" > "$(git rev-parse --git-common-dir)/hooks/$name"; done`
  agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }, { hang: true }] }] })
  await app.kivo((kivo, id) => kivo.tasks.resolveConflicts(id, 'agent'), task.id)
  // The loop writes pre-push last, so once it has content all the steps before it are done.
  await vi.waitUntil(() => repo.read('.git/hooks/pre-push'), PATIENCE)
  app.process.kill('SIGKILL')
  await vi.waitUntil(() => app.process.signalCode !== null, PATIENCE)

  await start()
  const { worktreePath } = await when(task, 'failed')
  // Without the m flag, and as a dot matches no line break, this allows exactly one entry: the
  // user's stash is back and the worker's is gone.
  expect(repo.git('stash', 'list', '--format=%gs')).toMatch(/^WIP on main: .*$/)
  // UU marks a file that both sides have changed and that is still unmerged. So the worker's
  // commit is undone, the conflict stands again, and half.txt is back from the stash.
  expect(repo.git('-C', worktreePath!, 'status', '--porcelain')).toBe('UU door.jpg\n?? half.txt')
  // The user's pre-commit hook has its old content again, while pre-push, which did not exist
  // before, is removed.
  expect(['pre-commit', 'pre-push'].map((name) => repo.read(`.git/hooks/${name}`))).toEqual(['#!/bin/sh\n', null])
})

test('a start that meets a quit waits for it, and opens a window of its own', async () => {
  await start()
  const old = app.process
  const stubborn = join(home, 'stubborn')
  await app.kivo(async (kivo, note) => {
    await kivo.terminal.ensure('stubborn', '/')
    // The shell in this terminal ignores the signals that would normally end it, which is meant to
    // draw out the quit. The file is created after the trap is set, so its appearance means that
    // the shell is ready.
    kivo.terminal.write('stubborn', `trap '' HUP TERM; touch '${note}'\n`)
  }, stubborn)
  await vi.waitUntil(() => existsSync(stubborn), PATIENCE)

  old.kill('SIGTERM')
  // Before it has heard of that, the old one would answer the new one that it is running.
  const refusal = (): Promise<string> => app.kivo((kivo) => kivo.projects.list()).then(() => '', String)
  await expect.poll(refusal).not.toBe('')
  await start()
  // The exit code is null while a process runs. Finding 0 here shows that the old app had ended,
  // and in good order, by the time the new start was through.
  expect(old.exitCode).toBe(0)
  expect(await app.kivo((kivo) => kivo.projects.list())).toBeInstanceOf(Array)
  expect(app.process.exitCode).toBeNull()
})

test('a start after a crash gets its window, however long the browser of the killed core takes to end', async () => {
  await start()
  // Chromium's lock is a symbolic link whose target ends in the number of the browser process, so
  // the link is read, not followed.
  const browser = Number(/\d+$/.exec(readlinkSync(join(home, 'data/browser/SingletonLock')))![0])
  // A stopped process cannot react to the end of its core, so this browser would hold its lock for
  // as long as the test likes. SIGKILL still works on it, and the last check expects it to be
  // gone.
  process.kill(browser, 'SIGSTOP')
  app.process.kill('SIGKILL')
  await vi.waitUntil(() => app.process.signalCode !== null, PATIENCE)

  await start()
  expect(await app.kivo((kivo) => kivo.projects.list())).toBeInstanceOf(Array)
  expect(isAlive(browser)).toBe(false)
})
