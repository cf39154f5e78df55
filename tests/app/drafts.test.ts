import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const agents = standInAgents(makeFolder())
let app: App
let names: readonly string[]
beforeAll(async () => {
  app = await startApp({ path: agents.path, env: agents.env })
  const projects = () => app.kivo(async (kivo) => (await kivo.projects.list()).map(({ name }) => name))
  for (let count = 0; count < 2; count++) {
    const { path } = makeRepo({ 'notes.txt': 'x' })
    app.answerDialog(path)
    await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
    await app.page.locator('nav [aria-current]').getByText(path, { exact: true }).waitFor()
  }
  names = await projects()
  await app.page.keyboard.press('Control+1')
  await app.kivo(async (kivo) => {
    const [project] = await kivo.projects.list()
    const { id } = await kivo.tasks.create({ projectId: project!.id, title: 'Waits', description: '' })
    await kivo.tasks.move(id, 'review', [id])
  })
})
afterAll(() => app.quit())

const button = (name: string): Locator => app.page.getByRole('button', { name, exact: true })
const tab = (name: string): Promise<void> => app.page.getByRole('tab', { name }).click()

/** Every place for more than a few words, and the way there. */
const FIELDS: readonly (readonly [what: string, open: () => Promise<Locator>])[] = [
  [
    'a follow-up',
    async () => {
      await tab('Tasks')
      await app.page.getByRole('article', { name: 'Waits' }).click()
      return app.page.getByRole('complementary', { name: 'Task details' }).getByRole('combobox').last()
    },
  ],
  [
    'a commit message',
    async () => {
      await tab('Repos')
      return app.page.getByLabel('Commit message')
    },
  ],
  [
    'a message to the assistant',
    async () => {
      await tab('Chat')
      return app.page.getByLabel('Message', { exact: true })
    },
  ],
  [
    'a schedule',
    async () => {
      await tab('Chat')
      if ((await button('New schedule').count()) === 0)
        await app.page.getByRole('button', { name: /^Schedules/ }).click()
      await button('New schedule').click()
      return app.page.getByLabel('Schedule prompt')
    },
  ],
  [
    'the settings of a project',
    async () => {
      await button('Project settings').click()
      await tab('Repositories')
      return app.page.getByRole('dialog').getByLabel('Verify commands')
    },
  ],
  [
    'a new task',
    async () => {
      await button('New task').first().click()
      return app.page.getByLabel('What should be done?')
    },
  ],
]

test.each(FIELDS)('%s outlives a look at another project and a page that loads anew', async (what, open) => {
  const { page } = app
  const field = await open()
  await field.fill(what)
  // The list of commands opens over everything.
  await page.keyboard.press('Control+k')
  await page.keyboard.type(names[1]!)
  await page.getByRole('option', { name: names[1]! }).first().waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Commands' }).waitFor({ state: 'detached' })
  await page.reload()
  await page.getByRole('tab', { name: 'Tasks' }).waitFor()
  await page.keyboard.press('Control+1')
  const again = await open()
  await expect.poll(() => again.inputValue(), PATIENCE).toBe(what)
  // Nothing lies over the next field then.
  await page.reload()
})

test('a new task that was begun for one project comes back in no other', async () => {
  const { page } = app
  const open = async (shortcut: string): Promise<Locator> => {
    await page.getByRole('tab', { name: 'Tasks' }).waitFor()
    await page.keyboard.press(shortcut)
    await button('New task').first().click()
    return page.getByLabel('What should be done?')
  }
  await (await open('Control+1')).fill('For the first')
  await page.reload()
  expect(await (await open('Control+2')).inputValue()).toBe('')
  await page.reload()
  expect(await (await open('Control+1')).inputValue()).toBe('For the first')
})
