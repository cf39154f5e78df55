/*
 * Kills the application with SIGKILL in the middle of its work, starts it again on the same home
 * folder and checks that nothing was lost or done twice. The first test leads tasks from creation
 * to push and kills at a random moment of a chosen step; what the application had confirmed by
 * then is noted in told, and the next start is held to it. The second test kills at an exact git
 * command, by means of a git that stands still there. Repository, remote and notes of the first
 * test belong to the module and grow over its rounds.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../support/repos.ts'

/** What the user does, and about how many milliseconds the core is busy with it. */
const STEPS = { create: 50, start: 2000, answer: 1500, apply: 400, push: 100 }
type Step = keyof typeof STEPS
/**
 * Object.keys keeps the order in which the steps are written, so the kills go through them in that
 * order.
 */
const steps = Object.keys(STEPS) as readonly Step[]

/** `KILLS=20 npx vitest run killed` looks closer. */
const kills = Number(process.env['KILLS'] ?? steps.length)

const DESCRIPTION = 'The door is grey.\nSee the picture.'

/**
 * The rule for "Blue" must come first, since the second fits any worker. The time is appended, so
 * that each task has a change of its own to land.
 */
const agents = standInAgents(makeFolder(), {
  rules: [
    { when: { role: 'worker', text: 'Blue' }, do: [{ run: 'date +%s.%N >> door.txt' }] },
    { when: { role: 'worker' }, reply: '<needs_input>Red or blue?</needs_input>' },
  ],
})
const remote = makeEmptyRepo()
const repo = makeRepo({ 'door.txt': 'grey\n', 'plan.txt': 'old\n' })
repo.git('remote', 'add', 'origin', join(remote.path, '.git'))

/** What the user has written and not committed. */
const OWN = { 'plan.txt': 'half a thought\n', 'new.txt': 'another\n' }
// Left uncommitted before the first start: one changed file that git knows and one that it does
// not. Both must look the same after each kill.
repo.write(OWN)

/** What the core has told the user. */
const told = { tasks: new Set<string>(), answered: new Set<string>(), applied: new Set<string>() }

/** Tasks that have asked although they had their answer. */
const askedAgain: string[] = []

// The time grows with the number of kills: 5 of them get 160 seconds.
test('nothing of the user gets lost, whenever the core is killed', { timeout: 60_000 + kills * 20_000 }, async () => {
  const home = makeFolder()
  const start = (): Promise<App> => startApp({ home, path: agents.path, env: agents.env })
  let app = await start()
  app.answerDialog(repo.path)
  await app.kivo((kivo) => kivo.projects.create())
  for (let kill = 0; kill < kills; kill += 1) {
    const last = steps[kill % steps.length]!
    // A moment somewhere within the step, for "start" anything from 0 to 2000 ms after it begins.
    const after = Math.round(Math.random() * STEPS[last])
    const core = app.process
    // Listens before anything can kill the process, so its end cannot be missed.
    const died = once(core, 'exit')
    // A quick machine comes to the same step twice in this time, and the second blow must not hit the next core.
    const working = work(app, (step) => {
      if (step === last) setTimeout(() => core.kill('SIGKILL'), after)
    })
    // The window can tell of the end before the process does.
    await Promise.race([died, working.catch((error: unknown) => (core.killed ? died : Promise.reject(error)))])
    // The old loop has to be over before the next start, or it could still add to the notes in
    // told.
    await working.catch(() => undefined)
    app = await start()
    await expectAllInOrder(app, `Killed ${after} ms into "${last}"`)
    expect(askedAgain).toEqual([])
  }
  await app.quit()
})

/** Takes one task after the other from its creation to the remote, until the core is gone. */
async function work(app: App, begin: (step: Step) => void): Promise<never> {
  // The next step is chosen from the state of the task alone, so the loop goes on wherever the
  // previous core was stopped.
  for (;;) {
    const [task] = (await listTasks(app)).filter(({ column }) => column !== 'done')
    if (!task) {
      begin('create')
      const { id } = await createTask(app)
      // Noted after the answer has come. A task whose creation was cut off may exist or not, and
      // either is allowed.
      told.tasks.add(id)
    } else if (task.runState === 'running') {
      await vi.waitUntil(async () => (await listTasks(app)).every(({ runState }) => runState !== 'running'), PATIENCE)
    } else if (task.runState === 'needs_input') {
      // An answer that was confirmed must survive the kill, so the same question a second time is
      // noted as a fault.
      if (told.answered.has(task.id)) askedAgain.push(task.id)
      begin('answer')
      await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'Blue'), task.id)
      told.answered.add(task.id)
    } else if (task.runState === 'waiting') {
      begin('apply')
      // The repository holds uncommitted changes of the user, so they have to be put aside for the
      // landing.
      const result = await app.kivo((kivo, id) => kivo.tasks.apply(id, { stash: true }), task.id)
      if (!result.ok) throw new Error(`${task.statusText}: ${JSON.stringify(result)}`)
      told.applied.add(task.id)
      begin('push')
      await app.kivo((kivo, id) => kivo.repos.push(id, '.'), task.projectId)
    } else {
      // Reached by new tasks, and by those which a kill has stopped in their run.
      begin('start')
      await app.kivo((kivo, id) => kivo.tasks.start(id), task.id)
    }
  }
}

function listTasks(app: App): Promise<readonly Task[]> {
  return app.kivo(async (kivo) => kivo.tasks.list((await kivo.projects.list())[0]!.id))
}

function createTask(app: App): Promise<Task> {
  return app.kivo(async (kivo, description) => {
    const [project] = await kivo.projects.list()
    // These four bytes must come back after each restart as the base64 text "iVBORw==".
    const picture = { name: 'door.png', mimeType: 'image/png', data: new Uint8Array([137, 80, 78, 71]) }
    return kivo.tasks.create({ projectId: project!.id, title: 'Paint the door', description, images: [picture] })
  }, DESCRIPTION)
}

async function expectAllInOrder(app: App, moment: string): Promise<void> {
  const tasks = await listTasks(app)
  const ids = tasks.map(({ id }) => id)
  // There may be more tasks than were confirmed, but none of the confirmed ones may be missing.
  expect(ids, moment).toEqual(expect.arrayContaining([...told.tasks]))
  for (const { id, column, runState, title, description, attachments } of tasks) {
    expect({ title, description }, moment).toEqual({ title: 'Paint the door', description: DESCRIPTION })
    // No agent has outlived the kill, so a task that still claims to run would wait forever.
    expect(runState, moment).not.toBe('running')
    // Checked in this direction alone: a landing can be finished although its confirmation never
    // arrived.
    if (told.applied.has(id)) expect(column, moment).toBe('done')
    const attachment = attachments[0]!.id
    const picture = await app.kivo((kivo, of) => kivo.tasks.attachmentData(of.id, of.attachment), { id, attachment })
    expect(picture, moment).toBe('data:image/png;base64,iVBORw==')
  }

  repo.git('fsck', '--no-dangling')
  // " M" means changed but not staged, "??" unknown to git. A leftover of a landing would appear
  // as a further line.
  expect(repo.git('status', '--porcelain'), moment).toBe(' M plan.txt\n?? new.txt')
  for (const [path, text] of Object.entries(OWN)) expect(repo.read(path), moment).toBe(text)
  // What was put aside for a landing must have been given back.
  expect(repo.git('stash', 'list'), moment).toBe('')
  // Every task lands once: whoever was told of a commit finds it, and no task comes twice.
  const landed = repo.git('log', '--format=%b', 'main').match(/kivo task \w+/g) ?? []
  expect(new Set(landed).size, moment).toBe(landed.length)
  for (const id of told.applied) expect(landed, moment).toContain(`kivo task ${id}`)
}

/** A git that stands still as soon as its arguments hold the given text. */
function makeHoldingGit(): { readonly folder: string; readonly holdAt: (text: string | null) => Promise<unknown> } {
  // The path of the real git is found before the script exists, so the script cannot end up
  // calling itself.
  const git = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim()
  const folder = makeFolder()
  const [hold, held] = [join(folder, 'hold'), join(folder, 'held')]
  // While the file hold exists, its text is searched for in the arguments. On a match the script
  // leaves the file held as a sign and turns into a sleep, so the command itself is never carried
  // out. Anything else goes to the real git.
  const script = `#!/bin/sh
if [ -e '${hold}' ]; then
  case "$*" in *"$(cat '${hold}')"*) touch '${held}'; exec sleep 600 ;; esac
fi
exec '${git}' "$@"
`
  writeFileSync(join(folder, 'git'), script)
  chmodSync(join(folder, 'git'), 0o755)
  return {
    folder,
    holdAt(text) {
      // The sign of an earlier stop must go first, or the wait would end at once.
      rmSync(held, { force: true })
      if (text === null) rmSync(hold)
      else writeFileSync(hold, text)
      return text === null ? Promise.resolve() : vi.waitUntil(() => existsSync(held), PATIENCE)
    },
  }
}

test('the next start finishes a discard, and says on the card what became of a landing', async () => {
  const home = makeFolder()
  const main = makeRepo({ a: '1\n' })
  const { folder, holdAt } = makeHoldingGit()
  const workers = standInAgents(makeFolder())
  // The folder comes first in the path, so its git is found before the real one.
  const start = (): Promise<App> => startApp({ home, path: [folder, ...workers.path], env: workers.env })
  let app = await start()
  app.answerDialog(main.path)
  await app.kivo((kivo) => kivo.projects.create())
  const finish = async (): Promise<Task> => {
    const { id } = await createTask(app)
    await app.kivo((kivo, task) => kivo.tasks.start(task), id)
    return vi.waitUntil(
      async () => (await listTasks(app)).find((task) => task.id === id && task.runState === 'waiting'),
      PATIENCE,
    ) as Promise<Task>
  }
  const killAt = async (text: string, begin: () => Promise<unknown>): Promise<void> => {
    // The text to stop at is written before the action begins, and awaited after it.
    const held = holdAt(text)
    // The call gets no answer once the core is killed, so its rejection is expected.
    begin().catch(() => undefined)
    await held
    const died = once(app.process, 'exit')
    app.process.kill('SIGKILL')
    await died
    // Otherwise the next start would stand still at the same command.
    await holdAt(null)
  }

  const discarded = await finish()
  await killAt('branch -D', () => app.kivo((kivo, id) => kivo.tasks.discard(id), discarded.id))
  // The kill came before the branch was deleted, which leaves the next start something to finish.
  expect(main.git('branch', '--list', 'kivo/*')).toContain(discarded.branch)
  app = await start()
  expect(await listTasks(app)).toMatchObject([{ worktreePath: null, branch: null, statusText: 'Changes discarded' }])
  expect(main.git('branch', '--list', 'kivo/*')).toBe('')

  const landing = await finish()
  await killAt('read-tree -m', () => app.kivo((kivo, id) => kivo.tasks.apply(id), landing.id))
  const index = join(main.path, '.git/index')
  // With an unreadable index the interrupted landing cannot be taken back, so the card has to give
  // the reason.
  writeFileSync(index, 'broken')
  app = await start()
  await app.page.getByText(/^An interrupted landing could not be taken back: Git can’t read the index/).waitFor()
  rmSync(index)
  // Builds a new index from the last commit in place of the broken one.
  main.git('reset', '--quiet')
  await app.quit()
}, 240_000)
