/*
 * Runs the app as a user would, through its window, and asks its core directly through app.kivo,
 * whose callbacks get outside values as arguments. One app serves the tests in turn; it sits in a
 * variable because the first test quits it and starts it anew on the same home. The home, the
 * agents and the record of their runs outlive that restart, so a test finds what earlier ones have
 * saved and sets its own roster where that matters.
 */
import { chmodSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { SubscriptionAccount, Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

/**
 * The last check of the accounts test looks for these names in what the agents were given. Only
 * the names count, so the values can be anything.
 */
const API_KEYS = { ANTHROPIC_API_KEY: 'a', OPENAI_API_KEY: 'o', GEMINI_API_KEY: 'g', OPENROUTER_API_KEY: 'r' }

const home = makeFolder()
const agents = standInAgents(home)
/** Stands in for each system's program that keeps the computer awake, and notes its process. */
const waking = `#!/bin/sh\necho $$ > ${home}/awake\necho held\nexec sleep 600\n`
const waker = makeFolder({ 'systemd-inhibit': waking, caffeinate: waking })
// Without the executable bit neither program could be launched from the PATH.
for (const name of ['systemd-inhibit', 'caffeinate']) chmodSync(join(waker, name), 0o755)

let app: App
const start = async (): Promise<void> => {
  app = await startApp({ home, path: [...agents.path, waker], env: { ...agents.env, ...API_KEYS } })
}
beforeAll(start)
afterAll(() => app.quit())

/**
 * Reads again and again until the matcher that follows holds or the time for polling is up.
 */
const eventually = <Value>(read: () => Value | Promise<Value>) => expect.poll(read)

test('a saved roster shows in the open window and survives a restart', async () => {
  const { page } = app
  app.answerDialog(makeRepo().path)
  await page.getByRole('button', { name: 'Add project folder' }).first().click()
  await page.getByRole('tab', { name: 'Tasks' }).waitFor()
  await app.kivo(async (kivo) => {
    const [project] = await kivo.projects.list()
    await kivo.tasks.create({ projectId: project!.id, title: 'Pick a worker', description: '' })
  })
  await page.getByRole('article', { name: 'Pick a worker' }).click()
  await page.getByRole('button', { name: 'Run with a specific worker' }).click()
  const menu = page.getByText('Sonnet 5.5', { exact: true })
  // Seeing the entry first makes the later count of zero mean that it has gone, not that the menu
  // had never opened.
  await menu.waitFor()

  const roster = [{ provider: 'claude', model: 'claude-opus-5-5', tier: 'hard', label: 'The only one' }] as const
  expect(await app.kivo((kivo, workers) => kivo.workers.set(workers), roster)).toEqual(roster)
  await page.getByText('The only one').waitFor()
  expect(await menu.count()).toBe(0)

  await app.quit()
  await start()
  expect(await app.kivo((kivo) => kivo.workers.get())).toEqual(roster)
})

test('new work runs under the account that was logged in and chosen, older work under its own, and no agent gets an API key', async () => {
  app.answerDialog(makeRepo().path)
  const projectId = await app.kivo(async (kivo) => {
    // With a single entry in the roster, workerIndex 0 below can only be this Codex worker.
    await kivo.workers.set([{ provider: 'codex', model: 'gpt-6.1-sol' }])
    return (await kivo.projects.create())!.id
  })
  const newTask = (title: string): Promise<Task> =>
    app.kivo(async (kivo, input) => kivo.tasks.create({ ...input, description: 'Do it.' }), { projectId, title })
  /** The Codex home of the task's latest worker, once nobody works on the task any more. */
  const codexHome = async ({ id }: Task): Promise<string | undefined> => {
    const state = async () =>
      (await app.kivo((kivo, project) => kivo.tasks.list(project), projectId)).find((task) => task.id === id)?.runState
    await eventually(state).toBe('waiting')
    // Takes the latest worker of any task, so it is right only while the tasks here run one after
    // another.
    return agents.runs().findLast(({ role }) => role === 'worker')?.env['CODEX_HOME']
  }
  const run = (task: Task): Promise<void> => app.kivo((kivo, id) => kivo.tasks.start(id, { workerIndex: 0 }), task.id)

  const older = await newTask('Older')
  await run(older)
  expect(await codexHome(older)).toBeUndefined()

  const { account } = await app.kivo((kivo) => kivo.subscriptions.add('codex'))
  const listed = async (): Promise<SubscriptionAccount | undefined> =>
    (await app.kivo((kivo) => kivo.subscriptions.list())).codex.find(({ id }) => id === account.id)
  // The account gets its details some time after add has returned, hence the polling. Logging in
  // does not yet choose it: active stays false until setActive.
  await eventually(listed).toMatchObject({ email: 'a@b.c', label: 'a@b.c', status: 'ok', active: false })
  await app.kivo((kivo, id) => kivo.subscriptions.setActive('codex', id), account.id)

  const newer = await newTask('Newer')
  await run(newer)
  expect(await codexHome(newer)).toBe(account.configDir)
  await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'Once more'), older.id)
  // Undefined proves a new run as well: without one, the latest worker would still be that of
  // Newer, with the account's folder.
  expect(await codexHome(older)).toBeUndefined()

  const left = await app.kivo((kivo, id) => kivo.subscriptions.remove(id), account.id)
  // Removing the active account makes the default one active again and deletes the removed one's
  // folder.
  expect(left.codex).toMatchObject([{ isDefault: true, active: true }])
  expect(existsSync(account.configDir!)).toBe(false)
  const seen = agents.runs().flatMap(({ env }) => Object.keys(env))
  expect(seen.filter((name) => name in API_KEYS)).toEqual([])
})

test('a reloaded page gets the end of what a chatty terminal has printed', async () => {
  const ensure = (): Promise<string> => app.kivo((kivo, folder) => kivo.terminal.ensure('chatty', folder), home)
  expect(await ensure()).toBe('')
  // Without an echo and with an empty prompt nothing follows "done", which the anchored pattern
  // below needs.
  await app.kivo(async (kivo) => kivo.terminal.write('chatty', 'stty -echo; PS1=; seq 500000; echo "done"\n'))
  await eventually(ensure).toMatch(/\n500000\r\ndone\r\n$/)
  await app.page.reload()
  await app.page.waitForFunction('globalThis.kivo !== undefined')
  // seq prints 2,888,895 digits and, with two characters to end each line, 3,888,895 characters in
  // all. That is far beyond the limit, so exactly 262,144 are left.
  expect(await ensure()).toHaveLength(262_144)
})

test('keep-awake that is ended from outside turns both switches off, told once', async () => {
  // Listens before anything is switched, so that the number of messages is known.
  await app.page.evaluate(`globalThis.told = []; kivo.on.keepAwakeChanged((state) => told.push(state))`)
  await app.kivo((kivo) => kivo.keepAwake.setUntilFinished(true))
  await app.kivo((kivo) => kivo.keepAwake.set(true))
  const note = join(home, 'awake')
  // The script's exec keeps its process number, so the noted one is that of the running sleep. A
  // note that is still empty gives 0, which keeps the wait going.
  const pid = await vi.waitUntil(() => existsSync(note) && Number(readFileSync(note, 'utf8')), PATIENCE)
  process.kill(pid, 'SIGKILL')
  const off = { enabled: false, supported: true, untilFinished: false }
  // Turning on the two switches accounts for the first two messages. What slice(2) leaves came
  // after the kill: a single message with both off.
  await eventually(() => app.page.evaluate('told.slice(2)')).toEqual([off])
  expect(await app.kivo((kivo) => kivo.keepAwake.get())).toEqual(off)
})
