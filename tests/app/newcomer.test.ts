/*
 * Walks through the window as a first-time user would, once with agent tools on the path and once
 * without. In the first walk, scripted agents ask a question, take the answer and a change
 * request, and the result is applied to main and pushed to a bare remote. The rules decide by role
 * and prompt text what an agent does, so the words typed into the window must contain the texts
 * that the rules look for. In the second walk a task and the chat must both name the missing tool,
 * and a hosted model that cannot be used brings a message of its own.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { NO_AGENT_TOOL, NO_HOSTED_MODEL } from '../../src/shared/noAgentTool.ts'
import { standInAgents, type Rule } from '../support/agents/standIns.ts'
import { startApp } from '../support/app.ts'
import { makeEmptyRepo, makeFolder, type TestRepo } from '../support/repos.ts'

const QUESTION = 'Red or blue?'

const ASSIGNMENT = {
  repo: 'shop',
  newRepo: false,
  title: 'Paint the door',
  tier: 'light',
  workerIndex: 0,
  review: true,
  executor: 'worker',
  summary: 'Paint the door',
  instructions: 'Paint the door as in the picture.',
  acceptanceCriteria: [],
  verificationCommands: [],
  targetFiles: [],
  referenceFiles: [],
  images: [],
}

/**
 * The last rule fits a worker with any prompt, including those that the two rules above it are
 * meant for, so it stands after them. The first run therefore asks the question, 'Blue, please'
 * writes "blue" and 'A bit darker' writes "dark blue".
 */
const rules: readonly Rule[] = [
  { when: { role: 'title' }, reply: { title: 'Paint the door' } },
  {
    when: { role: 'dispatcher' },
    reply: { summary: 'The door is in the shop', assignments: [ASSIGNMENT], question: '' },
  },
  { when: { role: 'worker', text: 'Blue, please' }, do: [{ write: { path: 'door.txt', text: 'blue\n' } }] },
  { when: { role: 'worker', text: 'A bit darker' }, do: [{ write: { path: 'door.txt', text: 'dark blue\n' } }] },
  { when: { role: 'worker' }, do: [{ say: 'Looking at the door' }], reply: `<needs_input>${QUESTION}</needs_input>` },
]

/** A repository in the folder whose branch is known to a bare remote. */
function makeClone(folder: string, name: string): { readonly clone: TestRepo; readonly remote: TestRepo } {
  const remote = makeEmptyRepo()
  // By default git refuses a push to the branch that a non-bare repository has checked out. Marked
  // as bare, this one takes the push to main.
  remote.git('config', 'core.bare', 'true')
  const clone = makeEmptyRepo(join(folder, name))
  clone.commit('Initial commit', { 'door.txt': 'grey\n' })
  clone.git('remote', 'add', 'origin', join(remote.path, '.git'))
  // The upstream gives later commits something to be counted against: after one applied commit the
  // window is expected to show '1 unpushed'.
  clone.git('push', '--quiet', '--set-upstream', 'origin', 'main')
  return { clone, remote }
}

test('a newcomer gets from an empty window to a pushed commit', async () => {
  const folder = join(makeFolder(), 'company')
  mkdirSync(folder)
  const { clone, remote } = makeClone(folder, 'shop')
  // A second repository in the same folder makes the dispatcher's choice matter: its assignment
  // names 'shop', and only that clone is checked for the commit.
  makeClone(folder, 'website')
  const agents = standInAgents(makeFolder(), { rules })
  const app = await startApp({ path: agents.path, env: agents.env })
  const { page } = app
  // A string matches any part of the accessible name, regardless of case, so callers pass an
  // anchored pattern or narrow the search with within where several buttons could fit.
  const button = (name: string | RegExp, within: Locator | typeof page = page): Locator =>
    within.getByRole('button', { name })
  const dialog = page.getByRole('dialog')
  const drawer = page.getByRole('complementary', { name: 'Task details' })

  // The answer has to be in place before the click that asks for a folder.
  app.answerDialog(folder)
  await button('Add project folder').last().click()

  await button('New task').first().click()
  const description = dialog.getByLabel('What should be done?')
  await description.fill('Paint the door like this')
  await copyPicture(page)
  // Filling the description has left the focus there, so the paste lands in it. The picture must
  // be visible before the form is sent, since pasting takes effect only after a moment.
  await page.keyboard.press('Control+V')
  await dialog.getByRole('img').waitFor()
  await dialog.getByLabel('Start right away').check()
  await description.press('Control+Enter')
  await dialog.waitFor({ state: 'detached' })

  await page.getByRole('article', { name: 'Paint the door', exact: true }).click()
  await drawer.getByRole('tab', { name: /^Question/ }).waitFor()
  await drawer.getByText(QUESTION).first().waitFor()
  // The path is taken from the prompt of the latest worker run, which shows that the agent was
  // told of a file it can open. Bytes 1 to 3 of a PNG file spell its name; byte 0 is not ASCII and
  // is left out.
  const picture = /\S+\.png/.exec(agents.runs().findLast(({ role }) => role === 'worker')!.prompt)
  expect(readFileSync(picture![0]).subarray(1, 4).toString()).toBe('PNG')
  await drawer.getByPlaceholder(/^Type your answer/).fill('Blue, please')
  await button('Send answer', drawer).click()

  await button(/^Apply to main/, drawer).waitFor()
  await drawer.getByRole('tab', { name: /^Changes/ }).click()
  await drawer.getByText('+blue', { exact: true }).waitFor()
  await drawer.getByPlaceholder(/^Tell the agent what to change/).fill('A bit darker')
  await page.keyboard.press('Control+Enter')
  // The selected Output tab is the sign that the second round has begun. Without this wait, the
  // next one could be satisfied by the 'Apply to main' button still standing from the first round.
  await drawer.getByRole('tab', { name: /^Output/, selected: true }).waitFor()
  await button(/^Apply to main/, drawer).waitFor()
  await drawer.getByRole('tab', { name: /^Changes/ }).click()
  await drawer.getByText('+dark blue', { exact: true }).waitFor()

  // Two buttons carry this name, one in the drawer and one in the dialog that it opens, so each
  // click says where to look.
  await button(/^Apply to main/, drawer).click()
  await button('Apply to main', dialog).click()
  await dialog.getByText('Applied to main as').waitFor()
  await page.keyboard.press('Escape')
  // Git lists the newest commit first. There is one new commit although the worker wrote the file
  // in two rounds, and its subject is the title of the task.
  expect(clone.git('log', '--format=%s')).toBe('Paint the door\nInitial commit')
  expect(clone.read('door.txt')).toBe('dark blue\n')

  await page.getByRole('tab', { name: /^Repos/ }).click()
  await page.getByText('1 unpushed').click()
  await button('Push (1)').click()
  await page.getByText('Pushed', { exact: true }).waitFor()
  expect(remote.git('rev-parse', 'main')).toBe(clone.git('rev-parse', 'main'))
  expect(await app.quit()).toBe(0)
})

/** Puts a small picture on the clipboard of the window. */
function copyPicture(page: Page): Promise<void> {
  // The function runs in the page, where nothing from this module is in reach, so it draws the
  // picture itself. Without a type, toBlob makes a PNG, which has to agree with the type named in
  // the clipboard item.
  return page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 })
    canvas.getContext('2d')!.fillRect(5, 5, 20, 10)
    const picture = new Promise<Blob>((resolve) => canvas.toBlob((blob) => resolve(blob!)))
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })])
  })
}

test('a newcomer without any agent tool is told what to install, and nothing else', async () => {
  const app = await startApp()
  const { page } = app
  const drawer = page.getByRole('complementary', { name: 'Task details' })
  const repo = makeEmptyRepo()
  repo.commit('First', { a: '1' })
  app.answerDialog(repo.path)
  await page.getByRole('button', { name: 'Add project folder' }).last().click()
  await page.getByRole('button', { name: 'New task' }).first().click()
  await page.getByRole('dialog').getByLabel('What should be done?').fill('Paint')
  await page.getByRole('dialog').getByLabel('Start right away').check()
  await page.getByRole('dialog').getByLabel('What should be done?').press('Control+Enter')
  await page.getByRole('article').getByText(NO_AGENT_TOOL).waitFor()
  await page.getByRole('article').click()
  await drawer.getByRole('tab', { name: /^Summary/ }).click()
  await drawer.getByText(NO_AGENT_TOOL).first().waitFor()
  const text = await drawer.innerText()
  // The message must replace the raw failure: neither the error of a program that could not be
  // started nor a remark about a missing summary may show beside it.
  expect(text).not.toMatch(/No summary reported|ENOENT|spawn/)

  await page.getByRole('tab', { name: 'Chat' }).click()
  await page.getByPlaceholder(/^Ask about/).fill('Hello')
  // Until the chat has been read, the key does nothing.
  await page.getByRole('button', { name: 'Send', exact: true }).click({ trial: true })
  // The trial click above runs Playwright's checks, among them that the button is enabled, but
  // does not click. The message is sent by this key, which goes to the field filled before.
  await page.keyboard.press('Enter')
  // A notice may say the same of the task.
  await page.getByRole('log').getByText(NO_AGENT_TOOL).waitFor()

  // Who works with hosted models alone has nothing to install.
  await app.kivo(async (kivo) => {
    // With a hosted model enabled, the same task started again must give the other message, the
    // one about models instead of tools.
    await kivo.openrouter.setEnabledModels({ models: ['maker/gone'] })
    const [project] = await kivo.projects.list()
    const [task] = await kivo.tasks.list(project!.id)
    await kivo.tasks.start(task!.id)
  })
  await page.getByText(NO_HOSTED_MODEL.key).first().waitFor()
  await app.quit()
})
