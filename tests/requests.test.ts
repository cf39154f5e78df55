/*
 * Puts requests to `serve` directly and checks what comes back, with the handlers of `registerIpc`
 * working on a started core. Answers arrive through the callback given to `serve`, events through
 * the channels that `joinChannels` adds, and tasks are read from the database to see what a
 * refused request has left of them.
 */
import { afterAll, expect, test } from 'vitest'
import { createTask, getTask } from '../src/main/db/tasks.ts'
import { registerIpc } from '../src/main/ipc/register.ts'
import { joinChannels, serve } from '../src/platform/channels.ts'
import { IPC } from '../src/shared/api.ts'
import { startCore } from './support/core.ts'
import { makeRepo } from './support/repos.ts'

const core = startCore()
afterAll(core.close)
registerIpc()

const newTask = (): string =>
  createTask({ projectId: core.project(makeRepo().path).id, title: 'Old', description: '' }).id

test('every window hears of a change before the one that asked for it gets its answer', async () => {
  const id = newTask()
  const heard: unknown[] = []
  const leave = ['first', 'second'].map((window) =>
    joinChannels({ deliver: ([kind, channel]) => void heard.push([window, kind, channel]) }),
  )
  const request = ['request', 7, IPC.tasksUpdate, [id, { title: 'New', column: 'done', worktreePath: '/' }]] as const
  let answer: unknown
  await serve({ windowId: 1 }, request, (message) => {
    // Events and the answer land in one array, so its order is the order of arrival. The payload
    // is kept apart for the last check.
    heard.push(message.slice(0, 2))
    answer = message[2]
  })
  for (const end of leave) end()
  expect(heard).toEqual([
    ['first', 'event', 'ev:taskChanged'],
    ['second', 'event', 'ev:taskChanged'],
    ['answer', 7],
  ])
  // What a window may not change stays as it was.
  expect(answer).toMatchObject({ id, title: 'New', column: 'backlog', worktreePath: null })
})

// The expected texts count arguments from 1 after the channel and go into nested values with dots:
// `argument 2.0.name` is the `name` of the first file in the second argument.
test.each<[string, (taskId: string) => readonly unknown[], string]>([
  [
    'a column that no board shows',
    (id) => [IPC.tasksMove, id, 'later', [id]],
    'tasks:move" can\'t work with its argument 2',
  ],
  ['a title that is no text', (id) => [IPC.tasksUpdate, id, { title: 7 }], 'argument 2.title'],
  ['a file without a name', (id) => [IPC.tasksAddAttachments, id, [{ mimeType: '' }]], 'argument 2.0.name'],
  ['nothing at all', () => [IPC.projectsUpdate], 'argument 1'],
])('%s is refused in a sentence and changes nothing', async (_what, request, expected) => {
  const id = newTask()
  const before = getTask(id)
  const [channel, ...args] = request(id) as readonly [string, ...unknown[]]
  let answer: readonly unknown[] = []
  await serve({ windowId: 1 }, ['request', 1, channel, args], (message) => (answer = message))
  expect(answer).toEqual(['failure', 1, expect.stringContaining(expected)])
  expect(getTask(id)).toEqual(before)
})
