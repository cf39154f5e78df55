/*
 * Plays a user at the chat window of one running app, with scripted agents that answer, hang or
 * wait for a file to appear. The tests share the app, its project and its composer, so each starts
 * where the one before stopped, and some clear away what would be in the next one's way. What the
 * user does goes through the page, while settings and turns that only prepare a scene go through
 * `app.kivo`. Several tests hold an agent or a read back at a known moment, act in between, and
 * then let it go on.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ProjectSettingsData } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const agents = standInAgents(makeFolder())
const repo = makeRepo({ 'prices.ts': 'export {}\n' }).path

let app: App
beforeAll(async () => {
  app = await startApp({ path: agents.path, env: agents.env })
  app.answerDialog(repo)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  await app.page.getByRole('tab', { name: 'Chat' }).click()
})
afterAll(() => app.quit())

/**
 * Exact names keep `New` apart from the conversations called New conversation, and `Send` apart
 * from `Sending…`.
 */
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const composer = () => app.page.getByRole('combobox', { name: 'Message' })
/** Until the message can be sent, the key does nothing. */
async function sendByKey(): Promise<void> {
  // A trial click waits until the button is visible, enabled and not covered, and then doesn't
  // press it.
  await button('Send').click({ trial: true })
  await composer().press('Enter')
}
const log = () => app.page.getByRole('log')
const reply = () => log().getByRole('article', { name: 'Assistant' }).last()
/** For the page. */
const isInSight = (element: Element): boolean => {
  const view = element.closest('[role=log]')!.getBoundingClientRect()
  const { top } = element.getBoundingClientRect()
  // Only the upper edge counts: an element that begins inside the log passes even if its end is
  // cut off below.
  return top >= view.top && top < view.bottom
}
const conversations = () => app.page.getByRole('region', { name: 'Conversations' })

test('a reply comes in while the user writes on, and can be stopped', async () => {
  await log().getByRole('heading', { name: 'Think it through with AI' }).waitFor()
  const goOn = join(makeFolder(), 'go-on')
  // The first rule serves a single run, so the second question falls through to the rule that
  // hangs until it is stopped.
  agents.play({
    rules: [
      {
        // The next agent is told of the prices as well.
        times: 1,
        do: [{ run: `until [ -e '${goOn}' ]; do sleep 0.1; done` }],
        reply: { reply: 'There **are** none.', tasks: [] },
      },
      { do: [{ hang: true }] },
    ],
  })
  await composer().fill('Where are the prices?')
  await sendByKey()
  await reply().getByText('Using a tool…').waitFor()

  expect(await composer().inputValue()).toBe('')
  await composer().pressSequentially('And the taxes?')
  expect(await button('Stop').isEnabled()).toBe(true)

  writeFileSync(goOn, '')
  await reply().getByText('There are none.').waitFor()
  expect(await composer().inputValue()).toBe('And the taxes?')
  await conversations()
    .getByRole('button', { name: /Where are the prices\?.*2 msgs/ })
    .waitFor()

  await sendByKey()
  await button('Stop').click()
  await reply().getByText('Stopped by you.').waitFor()
  await button('Send').waitFor()
  expect(await log().getByRole('article').count()).toBe(4)
})

test('a text that is too long to send stays whole', async () => {
  await composer().fill('x'.repeat(40_000))
  // 40,000 characters with 8,000 too many put the limit at 32,000. The text is neither cut nor
  // sent, and is cleared for the tests that follow.
  await app.page.getByText('8,000 characters too long to send').waitFor()
  expect(await button('Send').isEnabled()).toBe(false)
  expect((await composer().inputValue()).length).toBe(40_000)
  await composer().fill('')
})

test('notices leave a message free that is being written, and else what stands above it', async () => {
  const { page } = app
  await page.keyboard.press('Control+`')
  // Each call adds a file to bring up a notice, so a poll has one to measure even when an earlier
  // one is gone. It then compares the lower end of the list of notices with the upper edge of the
  // composer, both measured in the viewport.
  const overlap = async (): Promise<boolean> => {
    const file = { name: 'prices.zip', mimeType: 'application/zip', buffer: Buffer.from('x') }
    await page.locator('input[type=file]').last().setInputFiles(file)
    const end = await page.locator('[data-sonner-toaster]').evaluate((list) => list.getBoundingClientRect().bottom)
    return end > (await composer().boundingBox())!.y
  }
  // With a draft of eight lines the notices must end above the composer. With an empty one they
  // may reach over it, and are expected to.
  await composer().fill('1\n2\n3\n4\n5\n6\n7\n8')
  await expect.poll(overlap, PATIENCE).toBe(false)
  await composer().fill('')
  await expect.poll(overlap, PATIENCE).toBe(true)
  await page.keyboard.press('Control+`')
  // Under the pointer they would stay, right where the next message is sent.
  await page.mouse.move(0, 0)
  await expect.poll(() => page.locator('[data-sonner-toast]').count(), PATIENCE).toBe(0)
})

test('files stay with the conversation that they were added to', async () => {
  agents.play({ rules: [{ reply: { reply: 'Read.', tasks: [] } }] })
  await button('New').click()
  await conversations().locator('[aria-current]', { hasText: 'New conversation' }).waitFor()
  const field = { name: 'plan.txt', mimeType: 'text/plain', buffer: Buffer.from('Doors first') }
  await app.page.locator('input[type=file]').last().setInputFiles(field)
  await composer().fill('Read the plan')
  await app.page.getByRole('tab', { name: 'Tasks' }).click()
  await app.page.getByRole('tab', { name: 'Chat' }).click()
  await button('Remove attachment').waitFor({ state: 'attached' })
  // As slow as a large file from a distant disk.
  await app.page.evaluate(`
    const read = Blob.prototype.arrayBuffer
    Blob.prototype.arrayBuffer = async function () {
      await new Promise((resolve) => (globalThis.finishReading = resolve))
      delete globalThis.finishReading
      return read.call(this)
    }
  `)
  await sendByKey()
  await button('Sending…').waitFor()
  await button('New').click()
  await vi.waitFor(async () => expect(await composer().inputValue()).toBe(''), PATIENCE)
  // `finishReading` exists only while a read is waiting. Until then the call throws, and waitFor
  // tries again.
  await vi.waitFor(() => app.page.evaluate('finishReading()'), PATIENCE)
  await button('Send').waitFor()
  await button('Remove attachment').waitFor({ state: 'attached' })

  await conversations()
    .getByRole('button', { name: /^New conversation/ })
    .nth(1)
    .click()
  await expect.poll(() => composer().inputValue()).toBe('Read the plan')
  // Leaving during the send posted nothing: the log is empty, and the text is still there to be
  // sent again.
  expect(await log().getByRole('article').count()).toBe(0)
  await sendByKey()
  // The slowed read stays in the page until a reload, so the second send has to be released too.
  await vi.waitFor(() => app.page.evaluate('finishReading()'), PATIENCE)
  await reply().getByText('Read.', { exact: true }).waitFor()
  await log().getByText('plan.txt').waitFor()
  await expect.poll(() => button('Remove attachment').count()).toBe(0)
})

test('another mode leaves alone what was changed elsewhere meanwhile', async () => {
  // Lays the patch over the settings as stored now and gives back what is stored afterwards. With
  // an empty patch it serves as a way to read them.
  const change = (input: Partial<ProjectSettingsData>) =>
    app.kivo(async (kivo, patch) => {
      const { id, settings } = (await kivo.projects.list())[0]!
      return (await kivo.projects.update(id, { settings: { ...settings, ...patch } })).settings
    }, input)
  // Changed past the window's own controls. A mode switch that wrote back an older copy of all
  // settings would lose the 4.
  await change({ maxReviewRounds: 4 })
  await button('Agent').click()
  await button('Enable Agent mode').click()
  await app.page.getByText('Autonomous inside project checkpoints').waitFor()
  expect(await change({})).toMatchObject({ chatMode: 'agent', maxReviewRounds: 4 })
  await button('Consult').click()
  await app.page.getByText('Switched to Consult mode').waitFor()
  expect(await change({})).toMatchObject({ chatMode: 'consult', maxReviewRounds: 4 })
})

test('what waits for approval shows from its beginning, and then leaves the log to the user', async () => {
  const requests = ['One', 'Two', 'Three', 'Four'].map((title) => {
    const action = { kind: 'mcp_add', name: title, transport: 'stdio', command: 'serve', auth: { kind: 'none' } }
    const request = { title, reason: 'You asked for it.', action }
    return { mcp: { server: 'kivo_agent', tool: 'request_approval', arguments: request } }
  })
  const goOn = join(makeFolder(), 'go-on')
  const wait = { run: `until [ -e '${goOn}' ]; do sleep 0.1; done` }
  await app.kivo(async (kivo) => {
    const { id, settings } = (await kivo.projects.list())[0]!
    const chatAgent = { provider: 'codex', model: 'gpt-6.1-sol' } as const
    await kivo.projects.update(id, { settings: { ...settings, chatMode: 'agent', chatAgent } })
  })
  const answer = (text: string) => ({ reply: { reply: text, tasks: [] } })
  // All four requests and the wait belong to one run, so the turn is still going on while the
  // cards are looked at.
  agents.play({ rules: [{ times: 1, do: [...requests, wait], ...answer('Asked.') }, answer('Fine.')] })
  await composer().fill('Count')
  await sendByKey()
  const last = log().getByRole('region', { name: 'Approval: Four' })
  await last.waitFor({ state: 'attached' })
  /** How far below the edge the first card begins that shows. */
  const firstCard = () =>
    log().evaluate((view) => {
      const { top: edge } = view.getBoundingClientRect()
      const cards = [...view.querySelectorAll('[data-status=pending]')].map((card) => card.getBoundingClientRect())
      // Takes the first card that isn't wholly above the log's upper edge. With the edge at 100
      // and the card's top at 108 it gives 8; a negative number means that the card's beginning is
      // scrolled out of sight.
      return cards.find(({ bottom }) => bottom > edge)!.top - edge
    })
  await expect.poll(firstCard).toBe(8)
  await app.page.reload()
  await app.page.getByRole('tab', { name: 'Chat' }).click()
  await last.waitFor({ state: 'attached' })
  await expect.poll(firstCard).toBe(8)
  expect(await last.evaluate(isInSight)).toBe(true)

  await log().evaluate((element) => element.scrollTo(0, element.scrollHeight))
  writeFileSync(goOn, '')
  await reply().getByText('Asked.').waitFor({ state: 'attached' })
  // Had the end of the turn pulled the log back to the first card, this would be 8 again.
  expect(await firstCard()).toBeLessThan(0)

  await log().evaluate((element) => element.scrollTo(0, 0))
  await composer().fill('Not now')
  await sendByKey()
  await reply().getByText('Fine.').waitFor({ state: 'attached' })
  // The user's own message moves the log to its reply, although the four approvals are still
  // waiting.
  expect(await reply().evaluate(isInSight)).toBe(true)
  // The next test presses the only button among the pending approvals, so none of these may
  // remain.
  await app.kivo(async (kivo) => {
    const approvals = await kivo.chat.approvals((await kivo.projects.list())[0]!.id)
    for (const { id } of approvals) await kivo.chat.reject(id)
  })
})

test('an approval far up in another conversation shows at the first press', async () => {
  const action = { kind: 'repo_commit', repo: '.', message: 'Renew', files: ['prices.ts'] }
  const request = { title: 'Renew the prices', reason: 'You asked for it.', action, continueAfter: false }
  const ask = { mcp: { server: 'kivo_agent', tool: 'request_approval', arguments: request } }
  agents.play({ rules: [{ times: 1, do: [ask] }, { reply: { reply: 'Done.', tasks: [] } }] })
  writeFileSync(join(repo, 'prices.ts'), 'export const price = 1\n')
  const chat = await app.kivo(async (kivo) => {
    const { id: project, settings } = (await kivo.projects.list())[0]!
    const chatAgent = { provider: 'codex', model: 'gpt-6.1-sol' } as const
    await kivo.projects.update(project, { settings: { ...settings, chatMode: 'agent', chatAgent } })
    return { project, conversation: (await kivo.chat.createConversation(project, 'Prices')).id }
  })
  const answers = () =>
    app.kivo(async (kivo, { project, conversation }) => {
      const { messages } = await kivo.chat.history(project, conversation)
      return messages.filter(({ role, status }) => role === 'assistant' && status === 'completed').length
    }, chat)
  // The first turn asks for the approval, and the four after it push the card up the log. Each is
  // waited for, so that no two run at once.
  for (let turn = 1; turn <= 5; turn++) {
    await app.kivo((kivo, { project, conversation }) => kivo.chat.send(project, 'Go on', [], conversation), chat)
    await vi.waitFor(async () => expect(await answers()).toBe(turn), PATIENCE)
  }
  await button('New').click()
  await log().getByRole('article').first().waitFor({ state: 'detached' })

  await app.page.getByRole('region', { name: 'Pending approvals' }).getByRole('button').click()
  const card = log().getByRole('region', { name: 'Approval: Renew the prices' })
  // The focus must land on the card itself, not on something within it.
  await card.and(app.page.locator(':focus')).waitFor()
  // By then the log has come to rest.
  await card.and(app.page.locator('.ring-accent')).waitFor({ state: 'detached' })
  expect(await card.evaluate(isInSight)).toBe(true)
})
