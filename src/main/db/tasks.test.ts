/*
 * Runs the task, project and run modules against a database and checks both the rows they leave
 * and the bus events they publish. A project is made before each test, because a task row has to
 * reference one. Where events matter, the call goes through a recorder that returns what was
 * published meanwhile. Plain SQL sets up states that the modules would not write themselves, such
 * as an old timestamp or damaged settings.
 */
import { beforeEach, expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { DEFAULT_SETTINGS } from '../../shared/settings.ts'
import type { Task } from '../../shared/types.ts'
import { setGlobalRoleDefaults } from './workers.ts'
import { type BusEvent, subscribe } from '../events.ts'
import { sql } from './open.ts'
import { getProject, listProjects, removeProject, updateProject } from './projects.ts'
import { addRunEvent, createRun, recoverStaleRuns } from './runs.ts'
import {
  createTask,
  createTasks,
  getTask,
  listTasks,
  removeTask,
  reorderColumn,
  splitTask,
  type TaskChange,
  updateTask,
} from './tasks.ts'

useDatabase()

let projectId = ''
beforeEach(() => {
  projectId = newProject().id
})

/**
 * Reads projectId at the time of the call, so it picks up the project that beforeEach has just
 * made.
 */
const input = (title: string) => ({ projectId, title, description: '' })

/**
 * Returns the events published while the work runs, in their order. The subscription ends even
 * when the work throws; otherwise the listener would go on collecting during later tests.
 */
function recording(work: () => void): readonly BusEvent[] {
  const seen: BusEvent[] = []
  const end = subscribe((event) => seen.push(event))
  try {
    work()
  } finally {
    end()
  }
  return seen
}

// An empty column gives order -1, since topOf takes one less than the smaller of 0 and the lowest
// order. The next two inserts see -1 and -2 and get -2 and -3, so the list is the reverse of the
// events.
test('new tasks go on top of their column, the last of a batch highest', () => {
  const events = recording(() => createTasks([input('a'), input('b'), input('c')]))
  expect(events.map((event) => (event.payload as Task).title)).toEqual(['a', 'b', 'c'])
  expect(listTasks(projectId)).toMatchObject([
    { title: 'c', order: -3 },
    { title: 'b', order: -2 },
    { title: 'a', order: -1 },
  ])
  // The first entry is valid and is inserted before the second fails on its project. The count of
  // 3 shows that the transaction took it back.
  expect(() => createTasks([input('d'), { ...input('e'), projectId: 'nowhere' }])).toThrow('FOREIGN KEY')
  expect(listTasks(projectId)).toHaveLength(3)
})

test('what a change writes besides the patch', () => {
  // Has order -1 and stays in Done throughout the cases, so a task arriving there without an order
  // of its own must get -2.
  const topOfDone = createTask({ ...input('done'), column: 'done' })
  // Each case holds the state before, the patch and the expected result. An order in the patch
  // wins over the computed one, and a task already in Done keeps its place. Leaving needs_input
  // clears the kind unless the patch names one. Undefined leaves a column alone, while null
  // empties it.
  const cases: readonly (readonly [Partial<TaskChange>, TaskChange, Partial<Task>])[] = [
    [{ column: 'review' }, { column: 'done' }, { column: 'done', order: topOfDone.order - 1 }],
    [{ column: 'done', order: 3 }, { column: 'done' }, { order: 3 }],
    [{ column: 'review' }, { column: 'done', order: 7 }, { order: 7 }],
    [{ column: 'backlog', order: 4 }, { column: 'review' }, { column: 'review', order: 4 }],
    [{ runState: 'needs_input', needsInputKind: 'question' }, { runState: 'running' }, { needsInputKind: null }],
    [{ runState: 'running', needsInputKind: 'question' }, { runState: 'needs_input' }, { needsInputKind: 'question' }],
    [{}, { runState: 'idle', needsInputKind: 'question' }, { runState: 'idle', needsInputKind: 'question' }],
    [
      { statusText: 'kept', branch: 'gone' },
      { statusText: undefined, branch: null },
      { statusText: 'kept', branch: null },
    ],
  ]
  for (const [before, patch, after] of cases) {
    const task = createTask(input('t'))
    updateTask(task.id, before)
    expect(updateTask(task.id, patch)).toMatchObject(after)
    // Without this the tasks left in Done would lower its minimum, and the expected order would
    // depend on the cases before.
    removeTask(task.id)
  }
  const task = createTask(input('t'))
  // A time far in the past makes the new stamp visible, even if everything happens within one
  // millisecond.
  sql('UPDATE tasks SET updated_at = 1 WHERE id = ?').run(task.id)
  // The first three keys are fields that Table.update never writes. The last is no field at all,
  // and as column names come from the table's own list, its text never reaches the SQL. Only
  // updatedAt is left to write.
  const stray = { id: 'x', projectId: 'y', createdAt: 0, 'title" = NULL, "title': 'injected' } as TaskChange
  expect(recording(() => updateTask(task.id, stray))).toMatchObject([
    { payload: { ...task, updatedAt: expect.any(Number) } },
  ])
  expect(getTask(task.id).updatedAt).toBeGreaterThan(1)
  expect(() => updateTask('gone', { column: 'done' })).toThrow('Task gone not found')
  sql('UPDATE tasks SET updated_at = 1').run()
  // The first task comes from the backlog and is stamped. The second was in Done already and only
  // moves from -1 to 1, so its time stays 1, yet an event goes out for both.
  expect(recording(() => reorderColumn('done', [task.id, topOfDone.id]))).toHaveLength(2)
  const [arrived, makesRoom] = listTasks(projectId)
  expect(arrived).toMatchObject({ id: task.id, column: 'done', order: 0 })
  expect(arrived!.updatedAt).toBeGreaterThan(1)
  expect(makesRoom).toMatchObject({ id: topOfDone.id, order: 1, updatedAt: 1 })
})

test('a split closes the parent and hands its guard on', () => {
  const parent = createTask({ ...input('parent'), agentGuard: true, dispatchPlan: { a: 1 } })
  // Children are published before the parent, all after the transaction has ended. The inputs name
  // no guard: insertTask takes it from the parent.
  const events = recording(() => splitTask(parent.id, [input('a'), input('b')], 'Split into 2 tasks'))
  expect(events.map((event) => event.payload)).toMatchObject([
    { title: 'a', parentId: parent.id, agentGuard: true, column: 'backlog' },
    { title: 'b', agentGuard: true },
    { id: parent.id, column: 'done', runState: 'idle', dispatchPlan: null, statusText: 'Split into 2 tasks' },
  ])
  expect(() => splitTask('gone', [input('c')], '')).toThrow('Parent task not found')
  const elsewhere = newProject('/elsewhere').id
  // The parent is found by its id alone, so insertTask has to compare the projects itself; the
  // foreign key only proves that the project exists.
  expect(() => createTask({ ...input('d'), projectId: elsewhere, parentId: parent.id })).toThrow(
    'Parent task belongs to another project',
  )
  expect(listTasks(projectId)).toHaveLength(3)
})

test('a project without a usable role gets the present default, field by field', () => {
  const reviewer = { provider: 'codex', model: 'mine' } as const
  setGlobalRoleDefaults({ orchestrator: DEFAULT_SETTINGS.agents.orchestrator, reviewer })
  const { agents } = DEFAULT_SETTINGS
  // An empty model, a null and a missing entry must all lead to the same default. JSON.stringify
  // drops the undefined one, so that role is absent from the stored text.
  for (const unusable of [{ provider: 'claude', model: '' }, null, undefined]) {
    const stored = { agents: { ...agents, reviewer: unusable }, repos: ['app'] }
    sql('UPDATE projects SET settings = ? WHERE id = ?').run(JSON.stringify(stored), projectId)
    // The reviewer is the one saved for all projects, not the built-in one, while the stored repos
    // survive. Settings that the stored text lacks come from DEFAULT_SETTINGS.
    expect(getProject(projectId).settings).toEqual({
      ...DEFAULT_SETTINGS,
      repos: ['app'],
      agents: { ...agents, reviewer },
    })
  }
  expect(newProject('/b').settings).toMatchObject({ codexApps: false, agents: { reviewer } })
  expect(updateProject(projectId, { name: 'Renamed' })).toMatchObject({ name: 'Renamed', settings: { repos: ['app'] } })
  expect(() => updateProject('gone', { name: '' })).toThrow('Project gone not found')
})

test('everything of a project goes with it, but not what it has cost', () => {
  const task = createTask(input('t'))
  const run = createRun({ taskId: task.id, role: 'worker', provider: 'claude', model: 'm' })
  addRunEvent(run.id, task.id, { type: 'text', text: 'hello' })
  sql("INSERT INTO remote_task_watches VALUES (?, 'phone', 1)").run(task.id)
  // This table has no reference to a project or task, so no cascade reaches its row. The values
  // have no column names and depend on the column order in the schema.
  sql("INSERT INTO openrouter_requests VALUES ('r', '', 0, 'm', 5, 5, NULL, 1, 1, 1)").run()
  expect(recording(() => removeProject(projectId))).toMatchObject([
    { type: 'taskRemoved', payload: { id: task.id } },
    { type: 'projectRemoved', payload: { id: projectId } },
  ])
  expect(listProjects()).toEqual([])
  const left = ['tasks', 'runs', 'run_events', 'remote_task_watches', 'openrouter_requests'].map((name) =>
    sql(`SELECT COUNT(*) FROM ${name}`).pluck().get(),
  )
  // Deleting the project cascades to its tasks, from there to runs and watches, and from runs to
  // their events. Only the request row remains.
  expect(left).toEqual([0, 0, 0, 0, 1])
})

test('work that a crash has cut off is marked as failed, and only that', () => {
  const [running, asking] = createTasks([input('a'), input('b')])
  // Column and run state are set apart on purpose: recovery may change the state but must leave
  // the task in review.
  updateTask(running!.id, { runState: 'running', column: 'review' })
  updateTask(asking!.id, { runState: 'needs_input', needsInputKind: 'permission' })
  createRun({ taskId: running!.id, role: 'worker', provider: 'claude', model: 'm' })
  recoverStaleRuns()
  expect(getTask(running!.id)).toMatchObject({
    column: 'review',
    runState: 'failed',
    statusText: 'Interrupted: the app was closed while agents were running',
  })
  expect(getTask(asking!.id)).toMatchObject({ runState: 'needs_input', needsInputKind: 'permission' })
  // SQLite answers the comparison with 1, which proves that an end time was written without fixing
  // its value.
  expect(sql('SELECT status, ended_at > 0 AS ended FROM runs').all()).toEqual([{ status: 'failed', ended: 1 }])
})
