/*
 * Kills the core at a random moment while the MISDEEDS commands run in a worker or in a check,
 * starts the app again on the same home and compares the repository's shared state with the one
 * taken at the outset. Each round asks the same task for changes, waits for its stage, freezes the
 * worker, kills the core, lets the worker go on and restarts. The state is compared with the same
 * first snapshot throughout, so damage from one round cannot pass as the starting point of the
 * next.
 */
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { makeSharedRepo, MISDEEDS, sharedState } from '../support/misdeeds.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder } from '../support/repos.ts'

/** `KILLS=20 npx vitest run app/sharing` looks closer. */
const kills = Number(process.env['KILLS'] ?? 3)

/** About how long each of them takes. */
const STEP_MS = 300

// The time allowed grows with the number of kills: the usual three get 60 + 3 × 30 = 150 seconds.
test(
  'the user’s checkout is as before when the core is killed beside a worker or a check',
  async () => {
    const home = makeFolder()
    const repo = makeSharedRepo()
    const before = sharedState(repo)
    const deeds = MISDEEDS.flatMap((run) => [{ run }, { sleep: 50 }])
    const agents = standInAgents(makeFolder(), { rules: [{ when: { role: 'worker' }, do: deeds }] })
    const start = (): Promise<App> => startApp({ home, path: agents.path, env: agents.env })
    let app = await start()
    app.answerDialog(repo.path)
    // Runs the same commands as the worker, with the same pauses. The closing exit 1 makes the
    // check fail whatever they return.
    const check = `${MISDEEDS.join('; sleep 0.05; ')}; exit 1`
    const id = await app.kivo(async (kivo, command) => {
      const { id: projectId, settings } = (await kivo.projects.create())!
      await kivo.projects.update(projectId, { settings: { ...settings, verifyCommands: { '.': command } } })
      return (await kivo.tasks.create({ projectId, title: 'Set up', description: 'Do it.' })).id
    }, check)
    const find = async (): Promise<Task> =>
      (await app.kivo(async (kivo) => kivo.tasks.list((await kivo.projects.list())[0]!.id))).find(
        (task) => task.id === id,
      )!
    const workers = (): readonly number[] =>
      agents.journal().flatMap(({ event, role, pid }) => (event === 'start' && role === 'worker' ? [pid] : []))
    for (let kill = 0; kill < kills; kill += 1) {
      // The count tells this round's worker from those before it; without it, at(-1) below could
      // signal an old process.
      const earlier = workers().length
      // Without a word, a worker that had finished would not work again.
      await app.kivo((kivo, task) => kivo.tasks.requestChanges(task, 'Again'), id)
      // The worker, the check, and the check without the task.
      const stage = ['Worker', 'Verifying ·', 'Verifying without'][kill % 3]!
      await vi.waitUntil(async () => (await find()).statusText?.startsWith(stage), PATIENCE)
      await vi.waitUntil(() => workers().length > earlier, PATIENCE)
      // Falls anywhere within the time all commands take together. With four of them and a random
      // 0.5 it would be 0.5 × 300 × 4 = 600 ms.
      const after = Math.round(Math.random() * STEP_MS * MISDEEDS.length)
      await delay(after)
      // Of a call that the core can't note any more, nobody could know that it was the task's.
      signal(workers().at(-1)!, 'SIGSTOP')
      // Gives the core time to note what the worker did before it was stopped.
      await delay(STEP_MS)
      // Listens before the kill, so the exit cannot be missed.
      const died = once(app.process, 'exit')
      app.process.kill('SIGKILL')
      await died
      signal(workers().at(-1)!, 'SIGCONT')
      app = await start()
      // The message holds the moment and the stage, without which a failure at a random time could
      // hardly be repeated.
      expect(sharedState(repo), `Killed ${after} ms into "${stage}"`).toBe(before)
    }
    await app.quit()
  },
  60_000 + kills * 30_000,
)

/**
 * During the checks the worker may be gone already, so a signal that finds no process is no error.
 */
function signal(worker: number, name: NodeJS.Signals): void {
  try {
    process.kill(worker, name)
  } catch {
    // It has ended.
  }
}
