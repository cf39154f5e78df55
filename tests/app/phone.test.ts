/*
 * Drives a task from creation to main through a paired test phone, while the desktop window is
 * watched for the same steps. Pairing comes first, because every later request is addressed to the
 * device id that it returns. The relay, the phone and the home folder outlive the first app, so
 * after the restart a mirror on the phone can show that the pairing still holds and that fresh
 * data arrives.
 */
import { expect, test, vi } from 'vitest'
import { createCrypto } from '../../src/main/remote/relay/crypto.ts'
import type { Json } from '../../src/main/remote/relay/protocol.ts'
import type { KivoApi } from '../../src/shared/api.ts'
import type { DiffSummary, Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp } from '../support/app.ts'
import { openSettings } from '../support/openSettings.ts'
import { startKeychain } from '../support/keychain.ts'
import { PATIENCE } from '../support/patience.ts'
import { next } from '../support/relay/ends.ts'
import { Mirror } from '../support/relay/mirror.ts'
import { TestPhone } from '../support/relay/phone.ts'
import { TestRelay } from '../support/relay/relay.ts'
import { scan } from '../support/relay/scan.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

test('a phone alone takes a card from the idea to main, and follows the desktop over a restart', async () => {
  const relay = await TestRelay.start()
  const agents = standInAgents(makeFolder(), {
    rules: [
      { when: { role: 'worker', text: 'Blue' }, do: [{ run: 'echo blue > door.txt' }] },
      { when: { role: 'worker' }, reply: '<needs_input>Red or blue?</needs_input>' },
    ],
  })
  // Both starts use these same options. The shared home and keychain let the second app find the
  // project and the paired phone of the first.
  const options = {
    home: makeFolder(),
    path: agents.path,
    env: { ...agents.env, DBUS_SESSION_BUS_ADDRESS: await startKeychain(), KIVO_RELAY_URL: relay.url },
  }
  const app = await startApp(options)
  const repo = makeRepo({ 'door.txt': 'grey\n' })
  app.answerDialog(repo.path)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()

  const { page } = app
  let settings = await openSettings(app, 'Remote access')
  await settings.getByRole('switch', { name: 'Enable remote access' }).click()
  await settings.getByRole('status').getByText('connected').waitFor()
  const codes = ['']
  // Asks for a code and scans the picture until it yields one that has not been seen. A failed
  // expectation makes waitFor try again, so a picture that is still the old one only costs another
  // round.
  const newCode = async (): Promise<string> => {
    await settings.getByRole('button', { name: 'Pair phone' }).click()
    const picture = settings.getByAltText('Scan to pair this desktop')
    // The one before may still stand there for a moment.
    await vi.waitFor(async () => {
      const code = await scan(page, (await picture.getAttribute('src'))!)
      expect(codes).not.toContain(code)
      codes.push(code)
    }, PATIENCE)
    return codes.at(-1)!
  }
  // Two codes are collected that must no longer work: the first loses its settings dialog, the
  // second its page. Only a third one, whose dialog stays open, pairs the phone.
  const photographed = [await newCode()]
  await settings.getByRole('button', { name: 'Close settings' }).click()
  await settings.waitFor({ state: 'detached' })
  settings = await openSettings(app, 'Remote access')
  photographed.push(await newCode())
  await page.reload()
  settings = await openSettings(app, 'Remote access')
  const phone = new TestPhone(await createCrypto(), relay.url)
  // The wait for the event is set up before the phone starts, so a quick connection cannot be
  // missed.
  const online = next(phone, 'connected')
  phone.start()
  await online
  for (const code of photographed) await expect(phone.pair(code)).rejects.toThrow('The desktop refused')
  const { deviceId: desktop } = await phone.pair(await newCode())
  await settings.getByText(`Paired Phone ${phone.deviceId.slice(0, 6)} successfully.`).waitFor()
  await settings.getByRole('img', { name: 'Online' }).waitFor()
  await settings.getByRole('button', { name: 'Close settings' }).click()

  const ask = async <T>(method: string, params: object = {}): Promise<T> =>
    (await phone.ask(desktop, method, params as never)) as T
  const [project] = await ask<readonly { readonly id: string }[]>('projects.list')
  const projectId = project!.id
  // The same title is looked for within one named column, so waiting for it there also proves that
  // the card has moved.
  const shown = (column: string) =>
    app.page.getByRole('region', { name: column, exact: true }).getByRole('article', { name: 'Paint the door' })
  const image = await phone.upload(desktop, 'door.png', 'image/png', Buffer.from('a picture'))
  const task = { projectId, title: 'Paint the door', description: 'As in the picture.', images: [image] }
  const { id: taskId, attachments } = await ask<Task>('tasks.create', task)
  // The size is that of the uploaded bytes: 'a picture' has 9 characters of one byte each.
  expect(attachments).toMatchObject([{ name: 'door.png', size: 9 }])
  await shown('Backlog').waitFor()

  // Asks over the relay, not in the window, so each state awaited here is one that the phone
  // itself can see.
  const when = async (runState: Task['runState']): Promise<void> => {
    await vi.waitFor(async () => {
      expect(await ask<Task>('tasks.get', { projectId, taskId })).toMatchObject({ runState })
    }, PATIENCE)
  }
  const notices: Json[] = []
  phone.on('message', ({ message }) => {
    if (message.kind === 'event' && message.name === 'notification') notices.push(message.data)
  })
  await ask('tasks.start', { projectId, taskId })
  await when('needs_input')
  await shown('In Progress').waitFor()
  // The user has seen the question in the window, and is gone by the time that the page has loaded anew.
  await page.addInitScript(() => (document.hasFocus = () => false))
  // An init script acts only on documents loaded after it was added, so the page has to be loaded
  // again before it counts as out of focus.
  await page.reload()
  await shown('In Progress').waitFor()
  // The comment contains 'Blue', which leads the worker to the rule that writes the file instead
  // of the one that asks again.
  await ask('tasks.requestChanges', { projectId, taskId, comment: 'Blue' })
  await when('waiting')
  await shown('Review').waitFor()
  // An array pattern fixes the length as well. One notice means that the question, asked while the
  // window was in use, sent none to the phone, while the review did.
  await expect.poll(() => notices).toMatchObject([{ kind: 'review_requested', taskId }])
  // The file's single line goes from 'grey' to 'blue', which makes one insertion.
  expect(await ask<DiffSummary>('tasks.diffSummary', { projectId, taskId })).toMatchObject({ insertions: 1 })
  expect(await ask('tasks.diff', { projectId, taskId })).toContain('+blue')
  expect(await ask('tasks.apply', { projectId, taskId })).toMatchObject({ ok: true })
  await shown('Done').waitFor()
  expect(repo.read('door.txt')).toBe('blue\n')

  const mirror = new Mirror(phone, desktop)
  await vi.waitUntil(() => mirror.snapshot, PATIENCE)
  // Taken before the quit, because the wait after the restart ends only when the mirror holds
  // something other than this value.
  const before = mirror.snapshot
  expect(await app.quit()).toBe(0)
  const again = await startApp(options)
  // Numbers of another run mean nothing: the phone takes a new copy.
  await vi.waitUntil(() => mirror.snapshot !== before, PATIENCE)
  const rename = (kivo: KivoApi, id: string): Promise<Task> => kivo.tasks.update(id, { title: 'Paint the gate' })
  const renamed = await again.kivo(rename, taskId)
  // Equality with the whole task returned by the rename also shows that the mirror holds that one
  // task and no leftover copy with the old title.
  await vi.waitFor(() => expect(mirror.tasks(projectId)).toEqual([renamed]), PATIENCE)

  phone.stop()
  expect(await again.quit()).toBe(0)
  relay.close()
})
