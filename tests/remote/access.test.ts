/*
 * Follows requests from a phone over the relay to the desktop's tasks, runs and devices, and back
 * as answers, events and pushes. One core with its database serves all tests of the file, so cards
 * go into a project of the test's own, and each test starts a desktop and pairs a phone with it.
 * `Mirror` builds up the state from what the phone hears, and the tests compare that with the
 * database. The later tests turn to phones that are removed, a desktop that is turned away, sleep
 * and a new identity.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { createTask, createTasks, getTask, listTasks, updateTask } from '../../src/main/db/tasks.ts'
import { chatHistory } from '../../src/main/chat/conversations.ts'
import { getDb } from '../../src/main/db/open.ts'
import { listRunEvents, listRuns } from '../../src/main/db/runs.ts'
import { lookupDevice } from '../../src/main/db/remoteDevices.ts'
import { transferHash } from '../../src/main/remote/relay/chunks.ts'
import { CLOSE } from '../../src/main/remote/relay/protocol.ts'
import type { RunEvent, Task } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { next } from '../support/relay/ends.ts'
import { Mirror } from '../support/relay/mirror.ts'
import { isReadable, textsHeard } from '../support/relay/readable.ts'
import { startDesktop } from '../support/remoteAccess.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)

let desktop: Awaited<ReturnType<typeof startDesktop>>
afterEach(() => desktop.close())

test('a phone creates a card with a picture that comes later, and follows it to Review over a line that breaks', async () => {
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  expect(desktop.heard.pairings).toMatchObject([{ result: 'paired', device: { id: phone.deviceId, online: false } }])
  const { id: projectId } = core.project(makeRepo().path)
  const { relay } = desktop
  const heard = textsHeard(phone)
  const mirror = new Mirror(phone, peer.deviceId)
  const ask = <T>(method: string, params: object): Promise<T> =>
    phone.ask(peer.deviceId, method, params as never) as Promise<T>

  const picture = Buffer.from('a picture')
  const upload = { sha256: transferHash(picture), size: picture.length }
  const image = { name: 'a.png', mimeType: 'image/png', upload }
  // Not awaited, because the command cannot finish before the picture that it names by hash and
  // size. After 200 ms there must still be no card, and the upload of the same bytes then lets it
  // through.
  const created = ask<Task>('tasks.create', { projectId, title: 'Do it', description: '', images: [image] })
  await delay(200)
  expect(listTasks(projectId)).toEqual([])
  await phone.upload(peer.deviceId, 'a.png', 'image/png', picture)
  const { id: taskId } = await created
  expect(readFileSync(getTask(taskId).attachments[0]!.path)).toEqual(picture)

  // The worker waits for a file that does not exist yet, so the test decides when the run goes on.
  // Writing it while both lines are down puts the end of the run into the gap.
  const cut = join(makeFolder(), 'cut')
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ until: cut }, { run: 'echo done > done.txt' }] }] })
  await ask('tasks.start', { projectId, taskId })
  const runEvents = (): readonly RunEvent[] =>
    mirror.events.flatMap(({ type, payload }) => (type === 'runEvent' ? [payload] : []))
  await expect.poll(runEvents).not.toEqual([])
  // Set before the cuts, or both sides could be back at once and miss nothing.
  relay.disturb.unreachable = true
  for (const { deviceId } of [phone, peer]) relay.cut(deviceId)
  writeFileSync(cut, '')
  await core.settled(taskId)
  expect(getTask(taskId)).toMatchObject({ column: 'review', runState: 'waiting' })
  const before = runEvents().length
  relay.disturb.unreachable = false
  desktop.access.networkRestored()
  const happened = listRuns(taskId).flatMap(({ id }) => listRunEvents(id))
  await expect.poll(() => runEvents().length).toBe(happened.length)
  // Some events came before the break and the others after it. Equal ids in equal order show that
  // catching up has neither lost nor repeated one.
  expect(before).toBeLessThan(happened.length)
  expect(runEvents().map(({ id }) => id)).toEqual(happened.map(({ id }) => id))
  expect(mirror.tasks(projectId)).toEqual(listTasks(projectId))
  expect(await ask('chat.history', { projectId })).toEqual(chatHistory(projectId))

  // It had to wait for the line.
  await expect.poll(() => relay.pushes).toMatchObject([{ phone: phone.deviceId }])
  const { hint } = relay.pushes[0]!
  expect(await ask('notifications.get', { hint })).toMatchObject({ kind: 'review_requested', taskId })

  const seen = relay.log.map(({ text }) => text).join('\n')
  // `Do it` has to be among the texts heard, or the empty list below could also mean that nothing
  // was collected.
  expect(heard).toContain('Do it')
  expect([...heard].filter((text) => isReadable(text, seen))).toEqual([])
})

test('a line that breaks between a picture, its command and the answer costs the phone nothing', async () => {
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const { relay } = desktop
  const { id: projectId } = core.project(makeRepo().path)
  const breakLine = async (): Promise<void> => {
    const session = next(phone, 'session')
    relay.cut(phone.deviceId)
    await session
  }
  const picture = await phone.upload(peer.deviceId, 'a.png', 'image/png', Buffer.from('a picture'))
  await breakLine()
  const task = { projectId, title: 'Do it', description: '', images: [picture] }
  // The request id is fixed, so the second call is a repeat of the first and must give back the
  // same task instead of making another.
  const create = (): Promise<unknown> => phone.command(peer.deviceId, 'tasks.create', task as never, 'x'.repeat(22))
  expect(await create()).toMatchObject({ ok: true })
  const [created] = listTasks(projectId)
  expect(created).toMatchObject({ attachments: [{ name: 'a.png', size: 9 }] })

  // With another line comes an inbox without pictures, and the phone has not heard the answer.
  desktop.access.setSettings({ ...desktop.access.getSettings(), enabled: false })
  const session = next(phone, 'session')
  desktop.access.setSettings({ ...desktop.access.getSettings(), enabled: true })
  await session
  expect(await create()).toMatchObject({ ok: true, result: { id: created!.id } })
  expect(listTasks(projectId)).toHaveLength(1)
})

test('a question is pushed to a phone that may not have heard it', async () => {
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const { relay } = desktop
  const { id: projectId } = core.project(makeRepo().path)
  const task = { projectId, title: 'Ask me', description: '' }
  const { id } = (await phone.ask(peer.deviceId, 'tasks.create', task)) as unknown as Task
  const told = next(phone, 'message', ({ message }) => message.kind === 'event' && message.name === 'notification')
  updateTask(id, { runState: 'needs_input' })
  await told
  expect(relay.pushes).toEqual([])
  // While the phone was on the line the event was enough, and no push went out. Now only the
  // phone's line is cut, so the desktop can still have the relay push.
  relay.disturb.unreachable = true
  relay.cut(phone.deviceId)
  await expect.poll(() => relay.pushes).toMatchObject([{ phone: phone.deviceId }])
})

/** 300,000 bytes, in a script whose letters take three each. */
const LARGE = '\u6c34'.repeat(100_000)

test('events too large for one message, or too many, reach the phone when it asks for what it has missed', async () => {
  const { id: projectId } = core.project(makeRepo().path)
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const mirror = new Mirror(phone, peer.deviceId)
  // The mirror has its first state before the large card exists, so the card cannot simply arrive
  // as part of that.
  await expect.poll(() => mirror.snapshot).not.toBeNull()
  createTask({ projectId, title: 'Large', description: LARGE })
  await expect.poll(() => mirror.tasks(projectId)).toEqual(listTasks(projectId))
  // Here the number counts and not the size: 200 cards without a description, made in one go.
  createTasks(Array.from({ length: 200 }, () => ({ projectId, title: 'One of many', description: '' })))
  await expect.poll(() => mirror.tasks(projectId)).toEqual(listTasks(projectId))
})

test('a phone that has missed more than one answer can hold gets the present state', async () => {
  const { id: projectId } = core.project(makeRepo().path)
  const { id } = createTask({ projectId, title: 'Large', description: LARGE })
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const mirror = new Mirror(phone, peer.deviceId)
  await expect.poll(() => mirror.snapshot).not.toBeNull()
  desktop.relay.disturb.unreachable = true
  desktop.relay.cut(phone.deviceId)
  // The phone is away for the whole loop, so all 100 changes fall into one gap, on a card whose
  // description alone takes 300,000 bytes. Only the final state is compared, as the phone need not
  // hear of each step.
  for (let i = 0; i < 100; i += 1) updateTask(id, { statusText: `Step ${i}` })
  desktop.relay.disturb.unreachable = false
  await expect.poll(() => mirror.tasks(projectId)).toEqual(listTasks(projectId))
})

test('large answers travel in parts, several at once, and one that is too large is refused', async () => {
  const { id: projectId } = core.project(makeRepo().path)
  const large = createTasks(Array.from({ length: 4 }, () => ({ projectId, title: 'Large', description: LARGE })))
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  // All four are asked before any answer is awaited, so that their parts can be under way
  // together. `Promise.all` keeps the order of asking, which ties each answer to its own card.
  const asked = large.map(({ id: taskId }) => phone.ask(peer.deviceId, 'tasks.get', { projectId, taskId }))
  expect(await Promise.all(asked)).toEqual(large)
  // With these the list holds 104 descriptions of 300,000 bytes, 31,200,000 in all. The phone must
  // get a refusal that it can read, and not wait for an answer that never comes.
  createTasks(Array.from({ length: 100 }, () => ({ projectId, title: 'One of many', description: LARGE })))
  await expect(phone.ask(peer.deviceId, 'tasks.list', { projectId })).rejects.toThrow('busy: Response too large.')
})

test('after a restore, which brings old numbers back, the phone hears the next event', async () => {
  desktop = await startDesktop()
  const { phone } = await desktop.pair()
  const { id: projectId } = core.project(makeRepo().path)
  const created = next(phone, 'message', ({ message }) => message.kind === 'event' && message.name === 'taskChanged')
  for (let i = 0; i < 20; i += 1) createTask({ projectId, title: 'T', description: '' })
  await created
  // Sets the counter back, as an old copy of the database would. The 20 cards have raised the
  // numbers that the phone knows, so the next event can carry a lower one and must still get
  // through.
  getDb().prepare('UPDATE remote_devices SET event_seq = 0').run()
  const again = next(phone, 'message', ({ message }) => message.kind === 'event' && message.name === 'desktop.status')
  desktop.access.retry()
  await again
})

test('a phone that is removed while the relay is out of reach stays out', async () => {
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const { relay, access, heard } = desktop
  // Without an answer to its sign-in the desktop stays at `reconnecting`, so the removal below
  // cannot be passed on yet.
  relay.disturb.silent.add('auth')
  relay.cut(peer.deviceId)
  await expect.poll(() => heard.statuses.at(-1)).toBe('reconnecting')
  access.removeDevice(phone.deviceId)
  expect(heard.devices.map(({ id }) => id)).not.toContain(phone.deviceId)
  // The removed phone leaves the list but keeps its row, which records what the relay still has to
  // be told. The flag falls only after a connection on which the phone was turned out.
  expect(lookupDevice(phone.deviceId)).toMatchObject({ relayRevokePending: true })
  relay.disturb.silent.clear()
  const told = next(phone, 'disconnected')
  access.retry()
  expect(await told).toBe(CLOSE.revoked)
  await expect.poll(() => lookupDevice(phone.deviceId)?.relayRevokePending).toBe(false)
})

test('a phone that the relay had noted, and a killed desktop had not, loses its place at the relay', async () => {
  desktop = await startDesktop()
  const { phone } = await desktop.pair()
  // Makes the row look as if the desktop had died before it noted the pairing, and as if that were
  // long ago. The next connection must then revoke the phone instead of taking it for paired.
  getDb().prepare('UPDATE remote_devices SET paired_at = NULL, created_at = 0').run()
  const told = next(phone, 'disconnected')
  desktop.access.retry()
  expect(await told).toBe(CLOSE.revoked)
  await expect.poll(() => lookupDevice(phone.deviceId)?.relayRevokePending).toBe(false)
})

test('a desktop that the relay has turned away asks again only when the user wants it to', async () => {
  desktop = await startDesktop()
  const { desktop: peer } = await desktop.pair()
  const { relay, access, heard, connected } = desktop
  // A hundred copies of the error must lead to a single `identity_revoked`, as the last three
  // statuses below show.
  for (let i = 0; i < 100; i += 1) relay.inject(peer.deviceId, { v: 1, type: 'error', code: 'DEVICE_REVOKED' })
  relay.cut(peer.deviceId, CLOSE.replaced)
  await expect.poll(() => heard.statuses.at(-1)).toBe('replaced')
  expect(heard.statuses.slice(-3)).toEqual(['connected', 'identity_revoked', 'replaced'])
  const before = relay.connected
  // Neither waking up nor a network that is back counts as the user's wish, so status and
  // connections stay as they were until `retry`.
  access.wake()
  access.networkRestored()
  expect([heard.statuses.at(-1), relay.connected]).toEqual(['replaced', before])
  access.retry()
  await connected()
  expect(heard.statuses.slice(-2)).toEqual(['connecting', 'connected'])
})

test('a computer that sleeps has no line, and gets it back when it wakes', async () => {
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const { relay, access, heard, connected } = desktop
  const gone = next(phone, 'presence', ({ online }) => !online)
  access.sleep()
  await gone
  // Both signals can come while the computer sleeps, and neither may open the line. That takes
  // `wake`, and an `unlock` after it leaves the connection as it is.
  access.networkRestored()
  access.unlock()
  expect([heard.statuses.at(-1), relay.isOnline(peer.deviceId)]).toEqual(['disabled', false])
  access.wake()
  await connected()
  access.unlock()
  expect(heard.statuses.at(-1)).toBe('connected')
})

test('with a new identity every phone has to pair again, and without secure storage all stays as it was', async () => {
  desktop = await startDesktop()
  const { phone, desktop: peer } = await desktop.pair()
  const { access, heard, storage, connected } = desktop
  // Keeps the errors of the reset that has to fail out of the output. It is undone before the
  // second reset, so that errors there are seen.
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  storage.isAvailable = false
  await access.resetIdentity()
  log.mockRestore()
  expect(heard.statuses.at(-1)).toBe('secure_storage_unavailable')
  // A reset that cannot store its new keys must not have revoked anybody, or the phone would be
  // lost with nothing gained.
  expect(lookupDevice(phone.deviceId)?.revokedAt).toBeNull()
  storage.isAvailable = true
  await access.resetIdentity()
  await connected()
  expect(lookupDevice(phone.deviceId)?.revokedAt).not.toBeNull()
  // Another device id shows that the identity is really new, and that a phone can pair with it
  // straight away.
  expect((await desktop.pair()).desktop.deviceId).not.toBe(peer.deviceId)
})
