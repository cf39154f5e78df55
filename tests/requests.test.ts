import { afterAll, expect, test } from 'vitest'
import { createTask } from '../src/main/db/tasks.ts'
import { registerIpc } from '../src/main/ipc/register.ts'
import { joinChannels, serve } from '../src/platform/channels.ts'
import { IPC } from '../src/shared/api.ts'
import { startCore } from './support/core.ts'
import { makeRepo } from './support/repos.ts'

const core = startCore()
afterAll(core.close)

test('every window hears of a change before the one that asked for it gets its answer', async () => {
  registerIpc()
  const { id } = createTask({ projectId: core.project(makeRepo().path).id, title: 'Old', description: '' })
  const heard: unknown[] = []
  const leave = ['first', 'second'].map((window) =>
    joinChannels({ deliver: ([kind, channel]) => void heard.push([window, kind, channel]) }),
  )
  const request = ['request', 7, IPC.tasksUpdate, [id, { title: 'New', column: 'done', worktreePath: '/' }]] as const
  let answer: unknown
  await serve({ windowId: 1 }, request, (message) => {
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
