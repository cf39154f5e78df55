/*
 * Takes one repository through the landing of a card onto the user's own uncommitted edits to the
 * same file. A scripted agent works on two cards; landing the first leaves door.txt in conflict,
 * which then blocks the second card and a commit. The conflict is resolved twice, once by the
 * assistant, which is undone again, and once by an edit from outside, after which the second card
 * lands and the rest is committed. The steps form one chain, each needing the state that the last
 * one left.
 */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const home = makeFolder()
const agents = standInAgents(home)
const repo = makeRepo({ 'door.txt': 'grey\n', 'hinge.txt': 'dry\n', 'log.txt': '' })
let app: App
beforeAll(async () => {
  app = await startApp({ home, path: agents.path, env: agents.env })
})
afterAll(() => app.quit())

test('whose own edits a landing has met goes on by the assistant, an editor and the repositories', async () => {
  const { page } = app
  const button = (name: string | RegExp, within: Page | Locator = page): Locator =>
    within.getByRole('button', { name, exact: true })
  const card = (column: string, name: string): Locator =>
    page.getByRole('region', { name: column, exact: true }).getByRole('article', { name })
  const openTab = (name: string | RegExp): Promise<void> => page.getByRole('tab', { name }).click()
  const dialog = page.getByRole('dialog')
  const toast = page.getByRole('region', { name: /^Notifications/ })
  const said = 'Ask the assistant to resolve the conflicts with your own changes in door.txt'

  app.answerDialog(repo.path)
  await app.kivo(async (kivo) => {
    // Claude Code's guard leaves links to the user.
    const tool = { provider: 'codex', model: 'gpt-6.1-sol', label: 'Command line', tier: 'standard' } as const
    await kivo.workers.set([tool])
    const { id: projectId, settings } = (await kivo.projects.create())!
    const agents = { ...settings.agents, reviewer: tool }
    await kivo.projects.update(projectId, { settings: { ...settings, chatMode: 'agent', chatAgent: tool, agents } })
  })
  agents.play({
    rules: [
      { when: { role: 'worker', text: 'Paint' }, do: [{ run: 'echo blue > door.txt' }] },
      { when: { role: 'worker', text: 'Oil' }, do: [{ run: 'echo oiled > hinge.txt' }] },
    ],
  })
  await app.kivo(async (kivo) => {
    const { id: projectId } = (await kivo.projects.list())[0]!
    for (const title of ['Paint the door', 'Oil the hinge']) {
      const { id } = await kivo.tasks.create({ projectId, title, description: title })
      await kivo.tasks.start(id)
    }
  })
  await page.reload()
  // The button on the card opens a dialog whose own button has the same name, so each is looked up
  // in its place.
  const apply = async (title: string): Promise<void> => {
    await button('Apply to main', card('Review', title)).click()
    await button('Apply to main', dialog).click()
  }
  await card('Review', 'Oil the hinge').waitFor()
  // The card turns grey into blue and the user turns it into green, so the same line collides. No
  // card touches log.txt, which must come through unharmed.
  repo.write({ 'door.txt': 'green\n', 'log.txt': 'Painted.\n' })
  await apply('Paint the door')
  await button('Stash my changes & apply', dialog).click()
  await dialog.getByText(said).waitFor()
  await button('Close', dialog).last().click()
  await card('Review', 'Paint the door').getByText(said).waitFor()
  // Kept with its conflict marks, to compare with after the undo.
  const marked = repo.read('door.txt')!

  // This card changes hinge.txt alone, yet it can't land while door.txt is in conflict.
  await apply('Oil the hinge')
  await dialog.getByText('The main checkout has conflicts in door.txt').waitFor()
  await page.keyboard.press('Escape')

  await openTab(/^Repos/)
  await button('Stage all').click()
  await toast.getByText('Conflicts are open in door.txt').waitFor()
  await page.getByLabel('Commit message').fill('Keep a log')
  await button('Commit 1 file').click()
  await toast.getByText('Commit failed').waitFor()
  // `UU` is a file that both sides changed and that git holds as unmerged, and git refuses a
  // commit as long as there is one. log.txt stays staged all the same.
  expect(repo.git('status', '--porcelain')).toBe('UU door.txt\nM  log.txt')

  await openTab('Chat')
  agents.play({ rules: [{ do: [{ write: { path: 'door.txt', text: 'blue-green\n' } }, { run: 'git add door.txt' }] }] })
  await page.getByRole('combobox', { name: 'Message' }).fill('Resolve it for me')
  await button('Send').click()
  const reply = page.getByRole('log').getByRole('article', { name: 'Assistant' }).last()
  await button(/^Undo/, reply).waitFor()
  expect(repo.git('status', '--porcelain')).toBe('M  door.txt\nM  log.txt')
  await button(/^Undo/, reply).click()
  await button('Restore files').click()
  await reply.getByText(/^Undone/).waitFor()
  // The undo brings back more than the text: the agent's `git add` had marked the file as
  // resolved, and now it is unmerged again.
  expect([repo.read('door.txt'), repo.git('status', '--porcelain')]).toEqual([marked, 'UU door.txt\nM  log.txt'])

  // Only the text changes here, while git still has the file as unmerged. Without conflict marks
  // in it the next landing goes through and leaves it staged.
  repo.write({ 'door.txt': 'turquoise\n' })
  await openTab('Tasks')
  await apply('Oil the hinge')
  await button('Stash my changes & apply', dialog).click()
  await dialog.getByText('Applied to main as').waitFor()
  await page.keyboard.press('Escape')
  expect(repo.git('status', '--porcelain')).toBe('M  door.txt\nM  log.txt')

  await openTab(/^Repos/)
  await button('Commit 2 files').click()
  await vi.waitFor(() => expect(repo.git('status', '--porcelain')).toBe(''), PATIENCE)
  await openTab('Tasks')
  await card('Review', 'Paint the door').click()
  await button('Approve', card('Review', 'Paint the door')).click()
  await card('Done', 'Paint the door').waitFor()
})
