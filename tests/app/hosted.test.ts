/*
 * Drives the running application end to end with hosted models, whose side of the talk is a local
 * service that answers as scripted. The service starts before the application, since its port goes
 * into the environment. A test then makes a project and a card, tells the service what to answer,
 * acts through the window or app.kivo, and polls until the outcome shows. Home folder, service and
 * application are shared, so projects, runs and spending pile up from test to test. The last test
 * kills the application and puts a new one in the shared variable.
 */
import Database from 'better-sqlite3'
import { once } from 'node:events'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { OpenRouterBudget } from '../../src/shared/openrouterViews.ts'
import type { AgentConfig, Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { startKeychain } from '../support/keychain.ts'
import { openSettings } from '../support/openSettings.ts'
import { leadApplicationTo } from '../support/openrouter/application.ts'
import { KEY } from '../support/openrouter/key.ts'
import { REJECTED_KEY, startService, type Service, type Step } from '../support/openrouter/service.ts'
import { PATIENCE } from '../support/patience.ts'
import { type Files, makeFolder, makeRepo, openRepo, type TestRepo } from '../support/repos.ts'

/**
 * The model name is also how the scripted answers below tell a request of the worker from one of
 * the reviewer, so the two names must differ.
 */
const WORKER: AgentConfig = { provider: 'openrouter', model: 'anthropic/stand-in', label: 'Hosted', tier: 'standard' }
const REVIEWER: AgentConfig = { provider: 'openrouter', model: 'openai/stand-in', label: 'Other family' }

/**
 * Both starts of the application use this folder. That is how the second one finds the requests
 * which the first one left open, and why the tests can open data/kivo.db in it themselves.
 */
const home = makeFolder()
const agents = standInAgents(home)
let service: Service
let app: App
/**
 * Kept beyond beforeAll because the restart in the last test needs the same service port and
 * keychain address.
 */
let env: Readonly<Record<string, string>>
beforeAll(async () => {
  service = await startService()
  env = {
    ...agents.env,
    ...(await leadApplicationTo(service.port)),
    DBUS_SESSION_BUS_ADDRESS: await startKeychain(),
  }
  app = await startApp({ home, path: agents.path, env })
  // Callbacks for app.kivo get their values as an argument and close over nothing of this module.
  // Follow that when adding one.
  await app.kivo(
    async (kivo, { key, worker, reviewer }) => {
      await kivo.openrouter.saveKey({ key })
      await kivo.openrouter.refreshModels()
      await kivo.openrouter.setEnabledModels({ models: [worker.model, reviewer.model] })
      // This is the whole list of workers, so workerIndex 0 in the tests below means WORKER.
      await kivo.workers.set([worker])
    },
    { key: KEY, worker: WORKER, reviewer: REVIEWER },
  )
})
afterAll(async () => {
  await app.quit()
  await service.close()
})

/**
 * A function rather than a constant: app is assigned in beforeAll and replaced in the last test,
 * and the locator has to belong to the current page.
 */
const drawer = (): Locator => app.page.getByRole('complementary', { name: 'Task details' })
const dialog = (): Locator => app.page.getByRole('dialog')
const button = (name: string | RegExp): Locator => drawer().getByRole('button', { name })

/** A task of a new project, of which both worker and reviewer are hosted models. */
async function addTask(title: string, files: Files): Promise<{ readonly repo: TestRepo; readonly task: Task }> {
  const repo = makeRepo(files)
  // The answer has to be ready before projects.create, which is given no path and gets its folder
  // from the dialog.
  app.answerDialog(repo.path)
  const task = await app.kivo(
    async (kivo, { title, reviewer }) => {
      const { id, settings } = (await kivo.projects.create())!
      // Settings and agents are spread first, so the reviewer is replaced and the other settings
      // stay as they were created.
      await kivo.projects.update(id, { settings: { ...settings, agents: { ...settings.agents, reviewer } } })
      return kivo.tasks.create({ projectId: id, title, description: 'As told.' })
    },
    { title, reviewer: REVIEWER },
  )
  return { repo, task }
}

/** What the task's runs have told, by its types. */
function told({ id }: Task): Promise<readonly string[]> {
  // Events are fetched run by run at the same time, but Promise.all keeps the order of the runs,
  // so the flat list does too. A task without runs gives an empty list.
  return app.kivo(async (kivo, id) => {
    const runs = await kivo.tasks.runs(id)
    const events = await Promise.all(runs.map((run) => kivo.tasks.events(run.id)))
    return events.flat().map(({ event }) => event.type)
  }, id)
}

test('a hosted model does a card, another one reviews it, and it lands', async () => {
  // The test script tries to delete a branch of the user, and "|| true" lets it succeed even if
  // git refuses. The last expectation of this test finds the branch still there.
  const clean = '{ "scripts": { "test": "git branch -D mine || true" } }'
  const { repo } = await addTask('Count on', { 'a.txt': 'one\n', 'package.json': clean })
  repo.git('branch', 'mine')
  // One entry answers one request of the worker. The first asks for two tools at once; what they
  // return comes back in later requests as messages of the role "tool".
  const work: readonly Step[] = [
    { calls: [{ name: 'mcp__kivo_project__task_details' }, { name: 'Grep', args: { pattern: 'one' } }] },
    { calls: [{ name: 'Edit', args: { file_path: 'a.txt', old_string: 'one\n', new_string: 'one\ntwo\n' } }] },
    { calls: [{ name: 'Bash', args: { command: 'git diff --stat' } }] },
    { calls: [{ name: 'mcp__kivo_tests__run_tests', args: { command: 'npm test' } }] },
    { text: 'Counted on.' },
  ]
  let done = 0
  const verdict = { verdict: 'approve', summary: 'Well counted', comments: [] }
  // Only the worker moves the counter on. A request of the reviewer in between gets the verdict
  // and uses up no step.
  service.play(({ model }) => (model === WORKER.model ? work[done++]! : { text: JSON.stringify(verdict) }))

  await app.page.reload()
  await app.page.getByRole('article', { name: 'Count on' }).click()
  await button('Run with a specific worker').click()
  await app.page.getByRole('menuitem', { name: /^Hosted/ }).click()
  await drawer().getByText('Reviewer approved: Well counted').first().waitFor()
  // A later request repeats the earlier messages, so the same result can turn up again further on.
  // The first two are those of the first step, in the order of its calls: the task details, then
  // the match as file, line and text.
  const results = service.chats().flatMap(({ messages }) => messages.filter(({ role }) => role === 'tool'))
  expect(results.slice(0, 2)).toMatchObject([
    { content: expect.stringContaining('Count on') },
    { content: 'a.txt:1:one' },
  ])
  await button(/^Apply to main/).click()
  await dialog().getByRole('button', { name: 'Apply to main' }).click()
  await vi.waitFor(() => expect(repo.read('a.txt')).toBe('one\ntwo\n'), PATIENCE)
  // Git puts two blanks before a branch that is not checked out. Had the branch been deleted, the
  // list would be empty.
  expect(repo.git('branch', '--list', 'mine')).toBe('  mine')
})

test('a card goes on in a new session when the earlier one is too long for the model, or gone', async () => {
  const { task } = await addTask('Write a lot', { 'a.txt': '' })
  const verdict = { verdict: 'approve', summary: 'Enough', comments: [] }
  service.play(({ model, messages }) => {
    if (model !== WORKER.model) return { text: JSON.stringify(verdict) }
    // A continued session carries the earlier user message and the new one, which makes two, and
    // is refused as too long. A new session has one and gets through. So a request for changes
    // gives a failed run and then a successful one.
    const isLong = messages.filter(({ role }) => role === 'user').length > 1
    return isLong ? { status: 400, message: 'This endpoint’s maximum context length is 200000 tokens.' } : {}
  })
  // Leaves out the runs of the reviewer, so that the lists of statuses below count the worker's
  // attempts alone.
  const workerRuns = async (): Promise<readonly string[]> => {
    const runs = await app.kivo((kivo, id) => kivo.tasks.runs(id), task.id)
    const ofWorker = runs.filter(({ role }) => role === 'worker')
    // Nobody else may step in.
    expect(new Set(ofWorker.map(({ model }) => model))).toEqual(new Set([WORKER.model]))
    return ofWorker.map(({ status }) => status)
  }
  const inReview = (): Promise<void> =>
    vi.waitFor(async () => {
      const tasks = await app.kivo((kivo, id) => kivo.tasks.list(id), task.projectId)
      expect(tasks).toMatchObject([{ runState: 'waiting' }])
    }, PATIENCE)
  await app.kivo((kivo, id) => kivo.tasks.start(id, { workerIndex: 0 }), task.id)
  await inReview()
  await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'And some more'), task.id)
  // The state was "waiting" before the message as well, so it could not tell the rounds apart. The
  // growing list of runs can.
  await vi.waitFor(async () => expect(await workerRuns()).toEqual(['succeeded', 'failed', 'succeeded']), PATIENCE)
  await inReview()

  const db = new Database(join(home, 'data/kivo.db'))
  // Done behind the back of the running application: the card still has its history, but the
  // session to continue is gone. The next message therefore fails once and then succeeds in a new
  // session, which adds two more statuses to the list.
  db.exec('DELETE FROM openrouter_sessions')
  db.close()
  await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'And a last word'), task.id)
  const ended = ['succeeded', 'failed', 'succeeded', 'failed', 'succeeded']
  await vi.waitFor(async () => expect(await workerRuns()).toEqual(ended), PATIENCE)
  await inReview()
})

test('a hosted model steps in when no subscription has any usage left', async () => {
  // The rule has no condition, so whichever subscription agent is asked ends for want of quota.
  agents.play({ rules: [{ end: 'quota' }] })
  const { task, repo } = await addTask('Step in', { 'a.txt': '' })
  const plan = {
    tier: 'standard',
    workerIndex: 0,
    review: false,
    executor: 'worker',
    summary: 'Write it',
    instructions: 'Write it',
    acceptanceCriteria: [],
    verificationCommands: [],
    targetFiles: [],
    referenceFiles: [],
    images: [],
    question: '',
  }
  // The card is started without a workerIndex, so a plan is asked for first. It names worker 0 and
  // no review; the next two answers are that worker writing the file and closing.
  service.play([
    { text: JSON.stringify(plan) },
    { calls: [{ name: 'Write', args: { file_path: 'a.txt', content: 'written\n' } }] },
    { text: 'Written.' },
  ])
  await app.kivo((kivo, id) => kivo.tasks.start(id), task.id)
  const worktree = await vi.waitFor(async () => {
    const [found] = await app.kivo((kivo, id) => kivo.tasks.list(id), task.projectId)
    expect(found).toMatchObject({ column: 'review', runState: 'waiting' })
    return found!.worktreePath!
  }, PATIENCE)
  // The text is in the worktree and the user's own file is still empty, since nothing has been
  // applied yet.
  expect([repo.read('a.txt'), openRepo(worktree).read('a.txt')]).toEqual(['', 'written\n'])
})

test('a hosted model answers in the chat', async () => {
  service.play([{ text: JSON.stringify({ reply: 'One **card** is done.', tasks: [] }) }])
  const projectId = await app.kivo(async (kivo, chatAgent) => {
    // Takes a project that an earlier test has made, so this test cannot run alone.
    const { id, settings } = (await kivo.projects.list())[0]!
    await kivo.projects.update(id, { settings: { ...settings, chatAgent } })
    await kivo.chat.send(id, 'How far are we?', [])
    return id
  }, WORKER)
  await vi.waitFor(async () => {
    const { messages } = await app.kivo((kivo, id) => kivo.chat.history(id), projectId)
    expect(messages.at(-1)).toMatchObject({ status: 'completed', content: 'One **card** is done.' })
  }, PATIENCE)
})

test('key and budget can be changed from the window, and a wrong one is refused with a reason', async () => {
  const answers = await app.kivo(
    async ({ openrouter }, { key, rejected }) => {
      // Turns a refusal into its message inside the callback. If a call were accepted instead, its
      // result would be no such text and the comparison below would fail.
      const reasonOf = (error: unknown): string => (error instanceof Error ? error.message : '')
      const statuses = [(await openrouter.test()).status]
      await openrouter.saveKey({ key: rejected })
      // Arguments are evaluated from left to right, so the rejected key is tested before it is
      // removed. That gives "invalid", then "missing".
      statuses.push((await openrouter.test()).status, (await openrouter.removeKey()).status)
      // Puts the good key back for the tests that follow. The status is "untested" because saving
      // a key does not try it out.
      statuses.push((await openrouter.saveKey({ key })).status)
      return {
        statuses,
        budget: (await openrouter.setBudget({ limitUsd: 5 })).limitUsd,
        refusals: [
          await openrouter.saveKey({ key: 'a key' }).catch(reasonOf),
          await openrouter.setBudget({ limitUsd: -1 }).catch(reasonOf),
        ],
      }
    },
    { key: KEY, rejected: REJECTED_KEY },
  )
  expect(answers).toEqual({
    statuses: ['ok', 'invalid', 'missing', 'untested'],
    budget: 5,
    refusals: [expect.stringContaining('Invalid OpenRouter key.'), expect.stringContaining('Weekly limit must be')],
  })
})

test('a limit that is no number takes the place of the good news about the last one', async () => {
  await app.page.reload()
  const dialog = await openSettings(app, 'OpenRouter & spending')
  const limit = dialog.getByLabel('OpenRouter weekly limit in USD')
  const updated = dialog.getByText('Weekly limit updated.')
  await limit.fill('5')
  await limit.press('Enter')
  // The message has to be seen first, or its absence further down would prove nothing.
  await updated.waitFor()
  // An "e" next to the 5 leaves a text that is no number.
  await limit.press('e')
  // It waits until the last change has been saved.
  await dialog.getByRole('button', { name: 'Save', exact: true }).click()
  await updated.waitFor({ state: 'detached' })
  await dialog.getByRole('button', { name: 'Close settings' }).click()
})

test('a search that never ends holds up nobody, and ends with its task', async () => {
  // The "!" keeps the pattern from matching, so a backtracking search tries each way of splitting
  // the letters into groups: 4 ways for "aaa", 2 to the power of 49 for these 50.
  const { task } = await addTask('Search', { 'a.txt': `${'a'.repeat(50)}!\n` })
  service.play([{ calls: [{ name: 'Grep', args: { pattern: '^(a+)+$' } }] }])
  await app.kivo((kivo, id) => kivo.tasks.start(id, { workerIndex: 0 }), task.id)
  await vi.waitFor(async () => expect(await told(task)).toContain('tool'), PATIENCE)
  // Has to be answered while the search is still busy. The missing tool_result on the next line
  // shows that it was.
  await app.kivo((kivo, id) => kivo.chat.history(id), task.projectId)
  expect(await told(task)).not.toContain('tool_result')
  await app.kivo((kivo, id) => kivo.tasks.cancel(id), task.id)
  await vi.waitFor(async () => expect(await told(task)).toContain('tool_result'), PATIENCE)
})

/** Only what the provider has begun to generate has an id, by which its cost can be looked up. */
function hasUnpaidGeneration(): boolean {
  const db = new Database(join(home, 'data/kivo.db'), { readonly: true })
  try {
    // A row counts while it has an id but no actual cost yet.
    const unpaid = 'SELECT 1 FROM openrouter_requests WHERE generation_id IS NOT NULL AND actual_units IS NULL'
    return db.prepare(unpaid).get() !== undefined
  } finally {
    // The function is polled, so each call must close the connection it opened.
    db.close()
  }
}

test('what a request did cost is found out after the application was killed in its midst', async () => {
  const { task } = await addTask('Interrupted', { 'a.txt': '' })
  const spent = (): Promise<OpenRouterBudget> => app.kivo((kivo) => kivo.openrouter.budget())
  // Earlier tests may have spent something, so the amount is compared with this one and not with
  // zero.
  const before = await spent()
  // The promise never settles, so the answer never ends and its cost cannot arrive along with it.
  service.play([{ text: 'A long answer', cost: 0.5, hold: new Promise(() => undefined) }])
  await app.kivo((kivo, id) => kivo.tasks.start(id, { workerIndex: 0 }), task.id)
  await vi.waitFor(async () => expect(await spent()).toMatchObject({ pendingRequests: 1 }), PATIENCE)
  // Killed any earlier, the application might leave no generation id behind, and the next start
  // would have nothing to look the cost up by.
  await vi.waitFor(() => expect(hasUnpaidGeneration()).toBe(true), PATIENCE)
  app.process.kill('SIGKILL')
  // The old process must be gone before a new one opens the same home folder.
  await once(app.process, 'exit')
  app = await startApp({ home, path: agents.path, env })
  await vi.waitFor(async () => {
    // The growth expected is 0.25, not the 0.5 scripted for the answer that never ended. Nine
    // digits allow for the rounding of floating point sums.
    const spentUsd = expect.closeTo(before.spentUsd + 0.25, 9) as number
    expect(await spent()).toMatchObject({ spentUsd, reservedUsd: 0, pendingRequests: 0 })
  }, PATIENCE)
})
