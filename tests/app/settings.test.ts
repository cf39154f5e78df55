/*
 * Fills in the project settings in the window and checks what comes of them in the stored project,
 * in chats, checks and deployments; a last test takes a plan from its planner to a worker. The
 * tests share one app, but each opens a project of its own, which then is the last in the list and
 * is found there with at(-1). What the agents do is set with agents.play before the step that
 * starts them, and it stays set until the next call.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Project } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder } from '../support/repos.ts'

const agents = standInAgents(makeFolder())
let app: App
beforeAll(async () => {
  // Checks and deployments run through the user's shell.
  const shell = join(makeFolder({ shell: '#!/bin/sh\nexec /bin/sh -c "$2"\n' }), 'shell')
  // The script is called with flags first and the command second. It drops the flags and hands the
  // command to a plain sh, so the start-up files of the machine's own shell have no say.
  chmodSync(shell, 0o755)
  app = await startApp({ path: agents.path, env: { ...agents.env, SHELL: shell } })
})
afterAll(() => app.quit())

/**
 * An exact name keeps a short one such as "Deploy" from also matching longer names that contain
 * it.
 */
const button = (name: string | RegExp): Locator => app.page.getByRole('button', { name, exact: true })
const dialog = (): Locator => app.page.getByRole('dialog')
const tab = (name: RegExp): Locator => app.page.getByRole('tab', { name })

/** A new project whose folder holds the repository "api". */
async function openProject(): Promise<string> {
  const folder = makeFolder()
  makeEmptyRepo(join(folder, 'api')).commit('Initial commit', { 'README.md': 'Hello\n' })
  app.answerDialog(folder)
  await button('Add project folder').first().click()
  // Only once the project is listed does at(-1) mean this one and not that of an earlier test.
  await app.page.getByRole('navigation', { name: 'Projects' }).getByText(folder, { exact: true }).waitFor()
  return folder
}

/**
 * Asks the core, not the sheet, and relies on the newest project being listed last. The list must
 * not be empty.
 */
const stored = (): Promise<Project> => app.kivo(async (kivo) => (await kivo.projects.list()).at(-1)!)

test('a save keeps what others have changed while the sheet was open', async () => {
  const folder = await openProject()
  await button('Project settings').click()
  // The sheet has now read the project with its one repository. What changes from here on happens
  // behind its back.
  await dialog().getByText('This folder contains 1 git repository').waitFor()

  makeEmptyRepo(join(folder, 'web')).commit('Initial commit')
  await app.kivo(async (kivo) => {
    const { id, settings } = (await kivo.projects.list()).at(-1)!
    const reviewer = { provider: 'gemini', model: 'gemini-4-neon' } as const
    // Spreads the stored settings so that only the reviewer differs. The sheet still holds the old
    // one, and saving its whole draft would bring that back.
    await kivo.projects.update(id, { settings: { ...settings, agents: { ...settings.agents, reviewer } } })
    await kivo.repos.rescan(id)
  })
  await dialog().getByLabel('Name').fill('Ferry booking')
  await dialog().getByLabel('Documents folder').fill('./plans/')
  await dialog().getByText('Unsaved changes').waitFor()
  // With unsaved changes Escape asks first, and "Keep editing" leads back to the sheet with the
  // draft intact.
  await app.page.keyboard.press('Escape')
  await button('Keep editing').click()
  await button('Save changes').click()
  await dialog().getByText('Unsaved changes').waitFor({ state: 'detached' })

  // The name and docsDir come from the sheet, the second repository and the reviewer from outside.
  // "./plans/" is stored in its short form, "plans".
  expect(await stored()).toMatchObject({
    name: 'Ferry booking',
    settings: { docsDir: 'plans', repos: ['api', 'web'], agents: { reviewer: { provider: 'gemini' } } },
  })
  // Although the pointer rests where the message came in.
  await app.page.getByText('Settings saved').waitFor({ state: 'detached' })
  expect(await dialog().getByLabel('Documents folder').inputValue()).toBe('plans')
  // The open sheet has taken over the reviewer set from outside; the option's value joins provider
  // and model with a colon.
  expect(await dialog().getByLabel('Reviewer', { exact: true }).inputValue()).toBe('gemini:gemini-4-neon')
  await dialog().getByRole('button', { name: 'Close' }).last().click()
})

test('the chat mode cannot change under a running turn', async () => {
  await openProject()
  await button('Project settings').click()
  const mode = dialog().getByLabel('Chat mode')
  // Has to be chosen before the turn starts, because the field is locked while it runs.
  await mode.selectOption('agent')
  // The hanging step keeps the turn running until it is cancelled below.
  agents.play({ rules: [{ when: { role: 'chat' }, do: [{ hang: true }] }] })
  await app.kivo(async (kivo) => kivo.chat.send((await kivo.projects.list()).at(-1)!.id, 'Go on', []))
  await dialog().getByText('Finish the running chat turn before saving chat mode changes').waitFor()
  expect(await mode.isDisabled()).toBe(true)
  expect(await button('Save changes').isDisabled()).toBe(true)

  await app.kivo(async (kivo) => kivo.chat.cancel((await kivo.projects.list()).at(-1)!.id))
  // The click waits until the button is enabled again, so the end of the turn needs no wait of its
  // own.
  await button('Save changes').click()
  await dialog().getByText('Unsaved changes').waitFor({ state: 'detached' })
  // The choice made before the turn has outlived the lock.
  expect((await stored()).settings).toMatchObject({ chatMode: 'agent' })
  // The agents are shared, so the rule that hangs is taken back before the next test.
  agents.play({})
  await dialog().getByRole('button', { name: 'Close' }).last().click()
})

test('commands typed here check the next task and deploy the repository', async () => {
  const folder = await openProject()
  await button('Project settings').click()
  await tab(/^Repositories/).click()
  const api = dialog().getByRole('article', { name: 'api' })
  // The relative name is found only where the worker has made its change. The absolute target lies
  // outside the repository, where the test can read it.
  await api.getByLabel('Verify commands').fill(`# the only check\ncat stand-in.txt > ${folder}/checked\n`)
  // The shell, not JavaScript, fills in the folder's name: run in the folder "api" it prints
  // "shipped api".
  await api.getByLabel('Deploy command').fill('echo shipped $(basename "$PWD")')
  await button('Save changes').click()
  await dialog().getByText('Unsaved changes').waitFor({ state: 'detached' })
  await dialog().getByRole('button', { name: 'Close' }).last().click()

  await app.kivo(async (kivo) => {
    const { id: projectId } = (await kivo.projects.list()).at(-1)!
    const { id } = await kivo.tasks.create({ projectId, title: 'Change it', description: 'As told.' })
    await kivo.tasks.start(id)
  })
  const checked = (): string => readFileSync(join(folder, 'checked'), 'utf8')
  // While the file does not exist, reading it throws, which waitFor takes as a reason to try
  // again.
  await vi.waitFor(() => expect(checked()).toMatch(/^changed by/), PATIENCE)

  // This pattern would match the "Repositories" tab of the sheet too, so the sheet has to be
  // closed by now.
  await tab(/^Repos/).click()
  await button('Deploy').click()
  await dialog().getByText('Succeeded').waitFor()
  await expect.poll(() => dialog().getByLabel('Output').textContent()).toBe('shipped api')
  await dialog().getByRole('button', { name: 'Close' }).last().click()

  const { id } = await stored()
  const [task] = await app.kivo((kivo, projectId) => kivo.tasks.list(projectId), id)
  await button('Project settings').click()
  await button('Remove project').click()
  // The settings sheet is a dialog as well; the name tells the question from it.
  const question = app.page.getByRole('dialog', { name: /^Remove/ })
  await question.getByText(`with their branches: api/.kivo/worktrees/${task!.id}.`).waitFor()
  await question.getByRole('button', { name: 'Remove project' }).click()
  // Projects of earlier tests are still listed, so the last one now has another id.
  await expect.poll(async () => (await stored()).id).not.toBe(id)
})

test('a plan is read, revised by its planner and carried out', async () => {
  const folder = await openProject()
  agents.play({ rules: [{ when: { role: 'planner' }, reply: '# Sail\n\nLeave at noon.' }] })
  await app.kivo(async (kivo) => {
    const { id: projectId } = (await kivo.projects.list()).at(-1)!
    const { id } = await kivo.tasks.create({ projectId, title: 'Plan it', description: 'As told.', mode: 'plan' })
    await kivo.tasks.start(id)
  })
  await tab(/^Documents/).click()
  // The region is named after the plan's heading. Each version below keeps "# Sail", or this
  // locator would lose the view.
  const view = app.page.getByRole('region', { name: 'Sail', exact: true })
  await view.getByText('Leave at noon.').waitFor()

  const { path } = await app.kivo(async (kivo) => {
    const { id } = (await kivo.projects.list()).at(-1)!
    return (await kivo.documents.list(id))[0]!
  })
  writeFileSync(join(folder, path), '# Sail\n\nLeave at one.')
  // The window looks at its documents again when it gets the focus. The event brings that about
  // without a reload, so the new text must come from the changed file.
  await app.page.evaluate("dispatchEvent(new Event('focus'))")
  await view.getByText('Leave at one.').waitFor()
  const toTask = view.getByRole('button', { name: 'Create task from plan' })
  await toTask.click()
  const written = dialog().getByLabel('What should be done?')
  // Leaves an edited text behind that was begun on the "Leave at one." plan; the reload comes
  // before it is sent.
  await written.fill(`${await written.inputValue()}\nTake the dog.`)
  await app.page.reload()

  // Matches by the message sent below, so only this request gets the new plan as its answer.
  agents.play({ rules: [{ when: { role: 'planner', text: 'Later, please' }, reply: '# Sail\n\nLeave at dusk.' }] })
  await view.getByPlaceholder(/^Ask for changes/).fill('Later, please')
  await view.getByPlaceholder(/^Ask for changes/).press('Control+Enter')
  await view.getByText('Leave at dusk.').waitFor()

  // Begun on the earlier plan, the text would have that one carried out.
  await toTask.click()
  await dialog().getByLabel('Start right away').check()
  // The lookahead passes over a button whose name begins with "Create task without".
  await dialog()
    .getByRole('button', { name: /^Create task(?! without)/ })
    .click()
  // Undefined until a worker has run. The check then throws and is tried again.
  const told = (): string | undefined => agents.runs().findLast(({ role }) => role === 'worker')?.prompt
  await vi.waitFor(() => expect(told()).toContain('Leave at dusk.'), PATIENCE)
})
