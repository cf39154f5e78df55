/*
 * Tests createWorkerTasks against a database and a folder with two repositories, web and api, with
 * the parent task bound to web. The set of titles is shared between the calls of the first test,
 * as it is what makes the limit and the check for repeated titles work across replies.
 */
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../../tests/support/database.ts'
import { makeEmptyRepo, makeFolder } from '../../../../tests/support/repos.ts'
import type { Project, Task } from '../../../shared/types.ts'
import { createRun, listRunEvents } from '../../db/runs.ts'
import { createTask, listTasks } from '../../db/tasks.ts'
import { createWorkerTasks } from './childTasks.ts'
import type { PipelineControl, TaskRequest } from '../types.ts'

useDatabase()
/**
 * A partial control is enough here, as the tests only need to say whether the run was stopped.
 */
const control = { cancelled: false } as PipelineControl

let project: Project
let parent: Task

beforeEach(() => {
  const folder = makeFolder()
  makeEmptyRepo(join(folder, 'web'))
  makeEmptyRepo(join(folder, 'api'))
  project = newProject(folder)
  parent = createTask({ projectId: project.id, title: 'Parent', description: '', repo: 'web' })
})

test('a worker gets its tasks created in Backlog, twenty in one run', async () => {
  const run = createRun({ taskId: parent.id, role: 'worker', provider: 'claude', model: 'm' })
  const notes = (): readonly string[] =>
    listRunEvents(run.id).flatMap(({ event }) => (event.type === 'system' ? [event.text] : []))
  const titles = new Set<string>()
  const request = (tasks: readonly TaskRequest[] | null, error?: string): Promise<void> =>
    createWorkerTasks(control, parent, project, { markdown: '', tasks, ...(error ? { error } : {}) }, titles)

  // Null with an error creates nothing but still leaves a note, the first one expected below.
  await request(null, 'the task list is not valid JSON')
  await request([
    { title: 'Planned', description: 'a', repo: 'api', tier: 'light' },
    { title: 'Loose', description: 'b', repo: 'elsewhere' },
  ])
  // The list gives the later task first. Loose named an unknown repository and so falls back to
  // web, the parent's; without a tier it gets no plan.
  const [loose, planned] = listTasks(project.id)
  expect(planned).toMatchObject({ title: 'Planned', column: 'backlog', repo: 'api', parentId: parent.id })
  expect(planned?.dispatchPlan).toMatchObject({ assignments: [{ repo: 'api', tier: 'light', instructions: '' }] })
  expect(loose).toMatchObject({ title: 'Loose', repo: 'web', dispatchPlan: null })

  // Two titles are taken, so 18 of these 20 fit: T0 to T17 are created, T18 and T19 are refused.
  // In the next call T0 is dropped silently as a repeat, and Late finds no room.
  await request(Array.from({ length: 20 }, (_, index) => ({ title: `T${index}`, description: '' })))
  await request([
    { title: 'T0', description: '' },
    { title: 'Late', description: '' },
  ])
  // The parent and the 20 tasks it may create.
  expect(listTasks(project.id)).toHaveLength(21)
  expect(notes()).toEqual([
    'Task request ignored: the task list is not valid JSON. No tasks were created.',
    'Worker created 2 tasks:\n- Planned (api · light, preplanned)\n- Loose',
    expect.stringMatching(/^Worker created 18 tasks:\n- T0\n/),
    'Task request ignored: a run can create at most 20 tasks. Not created:\n- T18\n- T19',
    'Task request ignored: a run can create at most 20 tasks. Not created:\n- Late',
  ])
})

test('a stopped run creates nothing', async () => {
  const tasks = [{ title: 'One', description: '' }]
  const stopped = { ...control, cancelled: true }
  await expect(createWorkerTasks(stopped, parent, project, { markdown: '', tasks }, new Set())).rejects.toThrow()
  // Only the parent is there: the check throws right before the tasks would be written.
  expect(listTasks(project.id)).toHaveLength(1)
})
