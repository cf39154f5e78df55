/*
 * Changes tasks in the database and records what a running notifier sends to the phones that watch
 * them. A connected phone in use gets an event, another is woken by a push, and the hint in either
 * lets the phone ask what happened. The clock is fake, so the tests step through the waits by
 * hand. What a task was before startDesktop counts as known already and is not told.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { type PairedPhone, pairPhone, RELAY } from '../../../tests/support/remote.ts'
import { watchTask } from '../db/remoteWatches.ts'
import { createRun, updateRun } from '../db/runs.ts'
import { createTask, updateTask } from '../db/tasks.ts'
import { type Notifier, startNotifier } from './notifications.ts'
import { localRevoke } from './revocation.ts'
import { clearChatOrigin, setChatOrigin, watchChatTask } from './watches.ts'

useDatabase()
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  notifier.stop()
  vi.useRealTimers()
})

/**
 * Set by startDesktop, which each test has to call, as the hook after it stops this notifier.
 */
let notifier: Notifier

/** A desktop that tells its phones, and what has left it. */
function startDesktop() {
  const desktop = { userActive: false, online: true, connected: false }
  const events: { readonly phone: string; readonly hint: string; readonly kind: string }[] = []
  const pushes: { readonly phone: string; readonly hint: string }[] = []
  const line = {
    relayUrl: RELAY,
    // Asked anew at each call, so a test can change the desktop's flags while the notifier runs.
    isConnected: () => desktop.online,
    hasSession: () => desktop.connected,
    event: async (phone: string, _name: string, data: object) =>
      events.push({ phone, ...data } as (typeof events)[number]) > 0,
    push: async (phone: string, hint: string) => pushes.push({ phone, hint }),
  }
  // With the last push infinitely far back, the first one need not wait.
  notifier = startNotifier(line, { lastSent: -Infinity, waiting: new Map() }, () => desktop.userActive)
  return { desktop, events, pushes }
}

function newTask(watcher?: PairedPhone, parentId: string | null = null): string {
  const { id } = createTask({ projectId: newProject().id, title: 'T', description: '', parentId })
  if (watcher) watchTask(id, watcher.id)
  return id
}

const settle = (id: string): unknown => updateTask(id, { column: 'review', runState: 'waiting' })

test('pushes keep their distance, and the last one tells of the newest task', async () => {
  const phone = pairPhone()
  const [first, second, third] = [newTask(phone), newTask(phone), newTask(phone)]
  const { pushes } = startDesktop()
  settle(first)
  await vi.advanceTimersByTimeAsync(0)
  settle(second)
  await vi.advanceTimersByTimeAsync(2000)
  settle(third)
  // Nobody watches this task, so it must not take the third one's place in the waiting push.
  settle(newTask())
  // 2000 and 3199 make 5199 ms since the first push, still too soon for another. The one that
  // waits tells of the third task and drops the second.
  await vi.advanceTimersByTimeAsync(3199)
  expect(pushes).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(pushes).toHaveLength(2)
  const told = await Promise.all(pushes.map(({ hint }) => phone.get('notifications.get', { hint })))
  expect(told).toMatchObject([
    { kind: 'review_requested', taskId: first },
    { kind: 'review_requested', taskId: third },
  ])
  const foreign = pairPhone().get('notifications.get', { hint: pushes[0]!.hint })
  await expect(foreign).rejects.toThrow('not_found: Notification not found.')
})

test('a clock that is set back holds up no push', async () => {
  const phone = pairPhone()
  const [first, second] = [newTask(phone), newTask(phone)]
  const { pushes } = startDesktop()
  settle(first)
  await vi.advanceTimersByTimeAsync(0)
  // The first push now seems to lie an hour ahead; a wait reckoned from its time alone would last
  // over an hour.
  vi.setSystemTime(Date.now() - 3_600_000)
  settle(second)
  await vi.advanceTimersByTimeAsync(6000)
  expect(pushes).toHaveLength(2)
})

test('a phone in use hears at once, one in the pocket is woken, and a user at the desktop needs neither', async () => {
  const phone = pairPhone()
  const [first, second, third] = [newTask(phone), newTask(phone), newTask(phone)]
  const { desktop, events, pushes } = startDesktop()
  desktop.connected = true
  settle(first)
  // The session still stands, but a phone in the background is sent a push instead of an event.
  await phone.get('notifications.presence', { foreground: false })
  settle(second)
  await vi.advanceTimersByTimeAsync(0)
  expect([events.length, pushes.length]).toEqual([1, 1])
  desktop.userActive = true
  settle(third)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([events.length, pushes.length]).toEqual([1, 1])
})

test('a phone that was told and is gone before it has said anything is woken', async () => {
  const phone = pairPhone()
  const { desktop, events, pushes } = startDesktop()
  desktop.connected = true
  const tell = async (): Promise<void> => {
    settle(newTask(phone))
    await vi.advanceTimersByTimeAsync(0)
  }
  await tell()
  // A word from the phone after the event settles it, so its leaving brings no push.
  notifier.heard(phone.id)
  notifier.left(phone.id)
  await tell()
  // A minute without its leaving settles the event just as well.
  await vi.advanceTimersByTimeAsync(60_000)
  notifier.left(phone.id)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([events.length, pushes.length]).toEqual([2, 0])
  await tell()
  // Leaving right after being told brings a push with the hint of that same event, and leaving
  // twice brings no second one.
  notifier.left(phone.id)
  notifier.left(phone.id)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(pushes).toEqual([{ phone: phone.id, hint: events[2]!.hint }])
})

test('while the relay is out of reach, pushes wait for it', async () => {
  const phone = pairPhone()
  const { desktop, pushes } = startDesktop()
  desktop.online = false
  settle(newTask(phone))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(pushes).toEqual([])
  desktop.online = true
  // No time passes after this call, so the waiting push has to leave at once and not at some later
  // try.
  notifier.resume()
  await vi.advanceTimersByTimeAsync(0)
  expect(pushes).toHaveLength(1)
})

test('a state is told once when it begins, and not when it held before', () => {
  const phone = pairPhone()
  const task = newTask(phone)
  updateTask(task, { runState: 'failed' })
  const { desktop, events } = startDesktop()
  desktop.connected = true
  updateTask(task, { title: 'Still failed' })
  updateTask(task, { runState: 'running' })
  const run = createRun({ taskId: task, role: 'worker', provider: 'claude', model: 'm' })
  // The failed run and the failed task that follows it make one event, not two.
  updateRun(run.id, { status: 'failed' })
  updateTask(task, { runState: 'failed' })
  updateTask(task, { runState: 'needs_input' })
  expect(events.map(({ kind }) => kind)).toEqual(['task_failed', 'input_required'])
})

test('a phone hears of what has come of its tasks and its chat, until it is removed', () => {
  const phone = pairPhone()
  const { desktop, events } = startDesktop()
  desktop.connected = true
  const projectId = newProject().id
  const make = (parentId: string | null): string => createTask({ projectId, title: 'T', description: '', parentId }).id
  const parent = make(null)
  watchTask(parent, phone.id)
  // The watch on the parent reaches the task two levels below it.
  settle(make(make(parent)))
  setChatOrigin('reply', phone.id)
  const fromChat = make(null)
  watchChatTask('reply', fromChat)
  // Clearing the origin does not undo the watch already set, so fromChat is still told of.
  clearChatOrigin('reply')
  watchChatTask('reply', make(null))
  settle(fromChat)
  expect(events).toHaveLength(2)
  localRevoke(phone.id)
  // The same id pairs again, yet the watches from before its removal stay gone.
  pairPhone(phone.id)
  updateTask(parent, { column: 'done' })
  expect(events).toHaveLength(2)
})
