/*
 * Runs the store against a fake core and checks what it shows when answers, refusals and announced
 * changes cross each other. Before a test, the store module is loaded anew and `kivo` is replaced
 * by a copy whose `taskChanged` listeners the test holds itself. A test then calls `announce` to
 * play the part of the core, and swaps single task methods to choose when they answer or fail.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeKivo } from '../../dev/fakeKivo.ts'
import type { KivoApi } from '../../../shared/api.ts'
import type { Task } from '../../../shared/types.ts'

type Listener = (task: Task) => void

/**
 * Stays unpatched, so that a replaced `list` can still ask it without calling itself.
 */
let core: KivoApi
let announce: Listener
let useStore: (typeof import('./useStore.ts'))['useStore']

beforeEach(async () => {
  // Without this the import below would give the store of the test before, whose `init` has
  // already run and would load nothing again.
  vi.resetModules()
  const listeners = new Set<Listener>()
  announce = (task) => listeners.forEach((listener) => listener(task))
  core = createFakeKivo({ empty: false })
  globalThis.kivo = { ...core, on: { ...core.on, taskChanged: (listener) => (listeners.add(listener), () => {}) } }
  ;({ useStore } = await import('./useStore.ts'))
})

/**
 * Starts from the untouched `core.tasks`, so a second call drops what the first one replaced.
 */
function replaceTasks(methods: Partial<KivoApi['tasks']>): void {
  globalThis.kivo = { ...globalThis.kivo, tasks: { ...core.tasks, ...methods } }
}

async function backlog(): Promise<readonly Task[]> {
  const tasks = await core.tasks.list('ferry')
  return tasks.filter(({ column }) => column === 'backlog')
}

test('a change that is announced while the lists are on their way is not lost', async () => {
  const [task] = await backlog()
  // The record is read before the announcement and returned after it, so the answer is already
  // stale when it arrives.
  replaceTasks({
    list: async (projectId) => {
      const listed = await core.tasks.list(projectId)
      announce({ ...task!, title: 'Newer' })
      return listed
    },
  })
  const { init } = useStore.getState()
  await Promise.all([init(), init()])
  expect(useStore.getState()).toMatchObject({ ready: true, activeProjectId: 'ferry' })
  expect(useStore.getState().tasks[task!.id]?.title).toBe('Newer')
})

test('a refused move shows the order of the core, but never over a newer record', async () => {
  await useStore.getState().init()
  const [first, second, third] = await backlog()
  // Replaced only after `init`, so that the first load announces nothing.
  replaceTasks({
    move: () => Promise.reject(new Error('Column has changed.')),
    list: async (projectId) => {
      announce({ ...second!, title: 'Newer' })
      return core.tasks.list(projectId)
    },
  })
  // Not awaited yet: the new order has to show before the refusal is dealt with.
  const moved = useStore.getState().moveTask(third!.id, 'review', [third!.id, second!.id, first!.id])
  expect(useStore.getState().tasks[third!.id]).toMatchObject({ column: 'review', order: 0 })
  await moved
  const { tasks } = useStore.getState()
  expect([tasks[first!.id], tasks[third!.id]]).toEqual([first, third])
  expect(tasks[second!.id]).toEqual({ ...second, title: 'Newer' })
})

test('without an answer a refused move puts back what nobody has changed since', async () => {
  await useStore.getState().init()
  const [first, second] = await backlog()
  replaceTasks({
    move: () => Promise.reject(new Error('Column has changed.')),
    list: () => {
      announce({ ...second!, title: 'Newer' })
      return Promise.reject(new Error('Closing'))
    },
  })
  await useStore.getState().moveTask(first!.id, 'review', [first!.id, second!.id])
  const { tasks } = useStore.getState()
  expect(tasks[first!.id]).toEqual(first)
  expect(tasks[second!.id]?.title).toBe('Newer')
})

test('a worktree has one terminal tab, and closing it shows the terminal of the project', async () => {
  const tasks = await core.tasks.list('ferry')
  const task = tasks.find(({ worktreePath }) => worktreePath !== null)!
  const { openWorktreeTerminal, closeTerminal } = useStore.getState()
  openWorktreeTerminal(task)
  openWorktreeTerminal(task)
  // The expectations below hold only if this call leaves the tabs and the active one alone.
  openWorktreeTerminal(tasks[0]!)
  const id = `worktree:${task.id}`
  expect(useStore.getState()).toMatchObject({ activeTerminalId: { ferry: id }, terminalOpen: true })
  expect(useStore.getState().extraTerminals['ferry']).toHaveLength(1)
  closeTerminal('ferry', id)
  expect(useStore.getState()).toMatchObject({
    extraTerminals: { ferry: [] },
    activeTerminalId: { ferry: 'project:ferry' },
  })
})
