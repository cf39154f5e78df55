/*
 * Takes one project through a whole day in a single test: a question becomes cards, two kinds of
 * workers do them, an approval commits, a turn is undone, a schedule fires, a paired phone lands a
 * card, and a backup brings it all back. Scripted agents, a local model service and a local relay
 * run beside the app, which learns of them through its path and environment. The parts depend on
 * this order, since the final comparison covers the traces that the earlier ones left.
 */
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { KivoApi } from '../../src/shared/api.ts'
import type { AgentConfig } from '../../src/shared/types.ts'
import { createCrypto } from '../../src/main/remote/relay/crypto.ts'
import { standInAgents, type Step } from '../support/agents/standIns.ts'
import { restartBy, startApp, type App } from '../support/app.ts'
import { startKeychain } from '../support/keychain.ts'
import { openSettings } from '../support/openSettings.ts'
import { leadApplicationTo } from '../support/openrouter/application.ts'
import { KEY } from '../support/openrouter/key.ts'
import { startService, type Service } from '../support/openrouter/service.ts'
import { PATIENCE } from '../support/patience.ts'
import { next } from '../support/relay/ends.ts'
import { TestPhone } from '../support/relay/phone.ts'
import { TestRelay } from '../support/relay/relay.ts'
import { scan } from '../support/relay/scan.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const HOSTED: AgentConfig = { provider: 'openrouter', model: 'anthropic/stand-in', label: 'Hosted', tier: 'standard' }
// Claude Code's guard leaves links to the user.
const TOOL: AgentConfig = { provider: 'codex', model: 'gpt-6.1-sol', label: 'Command line', tier: 'standard' }

const home = makeFolder()
const agents = standInAgents(home)
const repo = makeRepo({ 'door.txt': 'grey\n', 'hinge.txt': 'dry\n', 'log.txt': '' })
let service: Service
let relay: TestRelay
let app: App
beforeAll(async () => {
  ;[service, relay] = await Promise.all([startService(), TestRelay.start()])
  // The services above have to run first, because their port and address go into the environment
  // that the app is started with.
  const DBUS_SESSION_BUS_ADDRESS = await startKeychain()
  const env = { ...agents.env, ...(await leadApplicationTo(service.port)), DBUS_SESSION_BUS_ADDRESS }
  app = await startApp({ home, path: agents.path, env: { ...env, KIVO_RELAY_URL: relay.url } })
})
afterAll(async () => {
  // The app goes first, so it doesn't lose its services while it still runs.
  await app.quit()
  await service.close()
  relay.close()
})

/** What must not get lost: everything that was written, decided, set and paid. */
async function readDay(): Promise<object> {
  const { chat, openrouter, projects, remoteAccess, tasks } = (globalThis as unknown as { kivo: KivoApi }).kivo
  const [project] = await projects.list()
  const { id } = project!
  const conversations = await chat.conversations(id)
  return {
    project,
    tasks: await tasks.list(id),
    messages: await Promise.all(conversations.map(async (one) => (await chat.history(id, one.id)).messages)),
    approvals: await chat.approvals(id),
    schedules: await chat.schedules(id),
    spentUsd: (await openrouter.budget()).spentUsd,
    phones: (await remoteAccess.listDevices()).map(({ id, name }) => ({ id, name })),
  }
}

/** As the date-and-time field takes it, whose smallest step for whoever types is a minute. It must not be over when the form is sent. */
function soon(): string {
  const now = new Date()
  now.setMilliseconds(500)
  // toISOString prints UTC, so the offset is taken off first to get local time. Two hours ahead of
  // UTC the offset is -120: 10:00:00.500 UTC plus ten seconds and 120 minutes prints as
  // 12:00:10.500Z, and the slice drops the Z, which the field doesn't accept.
  return new Date(now.getTime() + 10_000 - now.getTimezoneOffset() * 60_000).toISOString().slice(0, -1)
}

test('one day with kIVO', { timeout: 400_000 }, async () => {
  const { page } = app
  const button = (name: string | RegExp, within: Page | Locator = page): Locator =>
    within.getByRole('button', { name, exact: true })
  const card = (column: string, name: string): Locator =>
    page.getByRole('region', { name: column, exact: true }).getByRole('article', { name })
  const openTab = (name: string): Promise<void> => page.getByRole('tab', { name }).click()

  app.answerDialog(repo.path)
  await button('Add project folder').first().click()
  await app.kivo(
    async (kivo, { key, workers, chatAgent }) => {
      // In this order the key is there when the models are fetched, and they are fetched before
      // one is enabled. The hosted worker must stay second in the list, as its model is taken from
      // index 1.
      await kivo.openrouter.saveKey({ key })
      await kivo.openrouter.refreshModels()
      await kivo.openrouter.setEnabledModels({ models: [workers[1]!.model] })
      await kivo.workers.set(workers)
      const { id, settings } = (await kivo.projects.list())[0]!
      const agents = { ...settings.agents, reviewer: chatAgent }
      await kivo.projects.update(id, { settings: { ...settings, chatAgent, agents } })
    },
    { key: KEY, workers: [TOOL, HOSTED], chatAgent: TOOL },
  )

  // A question becomes two cards.
  const tasks = ['Paint the door', 'Oil the hinge'].map((title) => ({ title, description: 'As told.' }))
  agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: 'Paint first, then oil.', tasks } }] })
  await openTab('Chat')
  // Counts the replies beforehand and returns the one at that index: with two present, the new one
  // is nth(2). The locator keeps pointing at this reply when others follow. Send coming back means
  // that the turn is over.
  const tell = async (text: string): Promise<Locator> => {
    const replies = page.getByRole('log').getByRole('article', { name: 'Assistant' })
    const before = await replies.count()
    await page.getByRole('combobox', { name: 'Message' }).fill(text)
    // Unlike the key it waits until the settings are saved.
    await button('Send').click()
    await replies.nth(before).waitFor()
    await button('Send').waitFor()
    return replies.nth(before)
  }
  const advice = await tell('What does the house need? Put it on the board.')
  await advice.getByText('Paint first, then oil.').waitFor()
  await advice.getByRole('region', { name: 'Created tasks' }).getByText('Oil the hinge').waitFor()

  // A command-line agent does one, a hosted model the other.
  agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: 'echo blue > door.txt' }] }] })
  // The first answer calls a tool, and the second, asked for once the tool has run, ends the work
  // with text.
  service.play([
    { calls: [{ name: 'Write', args: { file_path: 'hinge.txt', content: 'oiled\n' } }] },
    { text: 'Oiled.' },
  ])
  await openTab('Tasks')
  const drawer = page.getByRole('complementary', { name: 'Task details' })
  for (const [title, worker] of [
    ['Paint the door', /^Command line/],
    ['Oil the hinge', /^Hosted/],
  ] as const) {
    await card('Backlog', title).click()
    await button('Run with a specific worker', drawer).click()
    await page.getByRole('menuitem', { name: worker }).click()
    // Each card is waited for in Review before the next is begun, so the drawer is used for one
    // card at a time.
    await card('Review', title).waitFor()
  }
  await card('Review', 'Paint the door').click()
  await button(/^Apply to main/, drawer).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Apply to main' }).click()
  await page.getByRole('dialog').getByText('Applied to main as').waitFor()
  await page.keyboard.press('Escape')
  await card('Done', 'Paint the door').waitFor()
  expect(repo.read('door.txt')).toBe('blue\n')

  // The chat's agent commits with an approval.
  await openTab('Chat')
  await button('Agent').click()
  await button('Enable Agent mode').click()
  const write = (text: string): Step => ({ write: { path: 'log.txt', text } })
  const action = { kind: 'repo_commit', repo: '.', message: 'Keep a log', files: ['log.txt'] }
  const request = { title: 'Commit the log', reason: 'You asked for it.', action, continueAfter: false }
  const ask: Step = { mcp: { server: 'kivo_agent', tool: 'request_approval', arguments: request } }
  // The change is written before the request, so that the commit has something in it.
  agents.play({ rules: [{ do: [write('Painted.\n'), ask] }] })
  await tell('Keep a log and commit it')
  const approval = page.getByRole('region', { name: 'Approval: Commit the log' })
  await button('Approve', approval).click()
  await approval.getByText('Succeeded').waitFor()
  // Prints the subject, an empty line and the files of the newest commit, so it also proves that
  // nothing but log.txt went in.
  expect(repo.git('log', '-1', '--format=%s', '--name-only')).toBe('Keep a log\n\nlog.txt')

  // What it does next is undone.
  agents.play({ rules: [{ do: [write('Nonsense\n')] }] })
  const nonsense = await tell('Write more')
  expect(repo.read('log.txt')).toBe('Nonsense\n')
  await button(/^Undo/, nonsense).click()
  await button('Restore files').click()
  await nonsense.getByText(/^Undone/).waitFor()
  // Clean means back to the committed `Painted.`, not to the empty file that the day began with.
  expect(repo.git('status', '--short')).toBe('')

  // A schedule fires.
  agents.play({ rules: [{ reply: { reply: 'All is well.', tasks: [] } }] })
  await button(/^Schedules/).click()
  await button('New schedule').click()
  const form = page.getByRole('form', { name: 'Create schedule' })
  await form.getByLabel('Schedule title').fill('Look around')
  await form.getByLabel('Schedule prompt').fill('Is all well?')
  await form.getByLabel('Schedule cadence').selectOption('once')
  // Computed in the page, so that its clock and time zone are those of the field.
  await form.getByLabel('Run at date and time').fill(await page.evaluate(soon))
  await button('Create schedule', form).click()
  const isAnswered = (): Promise<boolean> =>
    app.kivo(async ({ chat, projects }) => {
      const { id } = (await projects.list())[0]!
      const conversations = await chat.conversations(id)
      const histories = await Promise.all(conversations.map((one) => chat.history(id, one.id)))
      return histories.some(({ messages }) => messages.some(({ content }) => content === 'All is well.'))
    })
  // The core looks every half a minute.
  await vi.waitFor(async () => expect(await isAnswered()).toBe(true), { timeout: 120_000, interval: 500 })

  // The phone lands the second card.
  const settings = { enabled: true, terminal: false, relay: 'default', customUrl: null } as const
  await app.kivo((kivo, wanted) => kivo.remoteAccess.setSettings(wanted), settings)
  const state = (): Promise<string> => app.kivo(async (kivo) => (await kivo.remoteAccess.getStatus()).state)
  await vi.waitFor(async () => expect(await state()).toBe('connected'), PATIENCE)
  const { qrDataUrl } = await app.kivo((kivo) => kivo.remoteAccess.startPairing())
  const phone = new TestPhone(await createCrypto(), relay.url)
  // The listener is set up before the phone starts, so the event can't be missed.
  const online = next(phone, 'connected')
  phone.start()
  await online
  // The phone learns of the desktop only through the QR code that the app made for pairing, and
  // each request after that names the desktop it is for.
  const { deviceId: desktop } = await phone.pair(await scan(page, qrDataUrl))
  const [{ id: projectId }] = (await phone.ask(desktop, 'projects.list')) as [{ id: string }]
  const listed = (await phone.ask(desktop, 'tasks.list', { projectId })) as { id: string; title: string }[]
  const taskId = listed.find(({ title }) => title === 'Oil the hinge')!.id
  expect(await phone.ask(desktop, 'tasks.apply', { projectId, taskId })).toMatchObject({ ok: true })
  phone.stop()
  await openTab('Tasks')
  await card('Done', 'Oil the hinge').waitFor()
  expect(repo.read('hinge.txt')).toBe('oiled\n')

  // The day survives its loss.
  const day = await page.evaluate(readDay)
  // Pins down that the day holds the phone just paired and no other, and an amount spent. Without
  // it, two days that both lack them would pass as equal.
  expect(day).toMatchObject({ spentUsd: expect.any(Number), phones: [{ id: phone.deviceId }] })
  const archive = join(home, 'day.tar.gz')
  const dialog = await openSettings(app, 'Backup & restore')
  app.answerDialog(archive)
  await button('Create backup…', dialog).click()
  await page.getByText(`${archive} (`).waitFor()
  // With the project removed, what is found of it after the restart has to come from the backup.
  await app.kivo((kivo, id) => kivo.projects.remove(id), projectId)
  app.answerDialog(archive)
  await button('Restore from backup…', dialog).click()
  // The app restarts here, so the returned page takes the place of `page` for all that follows.
  const restored = await restartBy(button('Restore and restart', dialog), home, app.process)
  expect(await restored.evaluate(readDay)).toEqual(day)
  await restored.getByRole('region', { name: 'Done' }).getByRole('article', { name: 'Oil the hinge' }).waitFor()
  await restored.getByRole('tab', { name: 'Chat' }).click()
  await restored.getByRole('log').getByText('Paint first, then oil.').waitFor()
})
