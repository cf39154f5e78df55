import { afterAll, beforeAll, expect, test } from 'vitest'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const agents = standInAgents(makeFolder())

let app: App
beforeAll(async () => {
  app = await startApp({ path: agents.path, env: agents.env })
  app.answerDialog(makeRepo({ 'prices.ts': 'export {}\n' }).path)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  await app.page.getByRole('tab', { name: 'Chat' }).click()
})
afterAll(() => app.quit())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const composer = () => app.page.getByRole('combobox', { name: 'Message' })
const log = () => app.page.getByRole('log')
const reply = () => log().getByRole('article', { name: 'Assistant' }).last()
const conversations = () => app.page.getByRole('region', { name: 'Conversations' })

test('a reply comes in while the user writes on, and can be stopped', async () => {
  await log().getByRole('heading', { name: 'Think it through with AI' }).waitFor()
  agents.play({
    rules: [
      {
        when: { text: 'prices' },
        do: [{ say: 'Looking' }, { sleep: 1500 }],
        reply: { reply: 'There **are** none.', tasks: [] },
      },
      { do: [{ hang: true }] },
    ],
  })
  await composer().fill('Where are the prices?')
  await composer().press('Enter')
  await reply().getByText('Preparing reply…').waitFor()

  expect(await composer().inputValue()).toBe('')
  await composer().pressSequentially('And the taxes?')
  expect(await button('Stop').isEnabled()).toBe(true)

  await reply().getByText('There are none.').waitFor()
  expect(await composer().inputValue()).toBe('And the taxes?')
  await conversations()
    .getByRole('button', { name: /Where are the prices\?.*2 msgs/ })
    .waitFor()

  await composer().press('Enter')
  await button('Stop').click()
  await reply().getByText('Stopped by you.').waitFor()
  await button('Send').waitFor()
  expect(await log().getByRole('article').count()).toBe(4)
})
