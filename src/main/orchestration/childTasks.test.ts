/*
 * Tests how a worker's requests become tasks and how a parent's files reach its children. Each
 * test starts with a new project that has two empty repositories and a parent task on `web`. Task
 * creation is judged by the stored tasks and by the notes on the parent's run, attachments by the
 * paths that come back.
 */
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeEmptyRepo, makeFolder } from '../../../tests/support/repos.ts'
import type { Project, Task, TaskAttachment } from '../../shared/types.ts'
import { initAttachments, saveAttachments } from '../attachments.ts'
import { createRun, listRunEvents } from '../db/runs.ts'
import { createTask, getTask, listTasks, updateTask } from '../db/tasks.ts'
import {
  createWorkerTasks,
  inheritChildAttachments,
  partitionTaskAttachments,
  prepareChildAttachments,
} from './childTasks.ts'
import type { PipelineControl, TaskRequest } from './types.ts'

const database = useDatabase()
/**
 * The cast hides that only `cancelled` is set; tested code that reads another field finds
 * undefined.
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
  // The expected notes are read from this run, so it must exist before the first request.
  const run = createRun({ taskId: parent.id, role: 'worker', provider: 'claude', model: 'm' })
  const notes = (): readonly string[] =>
    listRunEvents(run.id).flatMap(({ event }) => (event.type === 'system' ? [event.text] : []))
  // One set goes into every request of this run, so titles carry over from one request to the
  // next.
  const titles = new Set<string>()
  const request = (tasks: readonly TaskRequest[] | null, error?: string): Promise<void> =>
    createWorkerTasks(control, parent, project, { markdown: '', tasks, ...(error ? { error } : {}) }, titles)

  await request(null, 'the task list is not valid JSON')
  await request([
    { title: 'Planned', description: 'a', repo: 'api', tier: 'light' },
    { title: 'Loose', description: 'b', repo: 'elsewhere' },
  ])
  // The later task comes first in the list; the parent would be third.
  const [loose, planned] = listTasks(project.id)
  expect(planned).toMatchObject({ title: 'Planned', column: 'backlog', repo: 'api', parentId: parent.id })
  expect(planned?.dispatchPlan).toMatchObject({ assignments: [{ repo: 'api', tier: 'light', instructions: '' }] })
  // The unknown repository gives way to the parent's `web`, and without a tier there is no plan.
  expect(loose).toMatchObject({ title: 'Loose', repo: 'web', dispatchPlan: null })

  // Two tasks exist already, so 18 of these 20 fit: T0 to T17 are created, T18 and T19 are
  // refused.
  await request(Array.from({ length: 20 }, (_, index) => ({ title: `T${index}`, description: '' })))
  // T0 repeats an earlier title and appears in no further note; only Late is reported as not
  // created.
  await request([
    { title: 'T0', description: '' },
    { title: 'Late', description: '' },
  ])
  // The parent and the twenty created tasks.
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
  // A copy, so the shared `control` stays uncancelled for other tests.
  const stopped = { ...control, cancelled: true }
  await expect(createWorkerTasks(stopped, parent, project, { markdown: '', tasks }, new Set())).rejects.toThrow()
  // The one task left is the parent.
  expect(listTasks(project.id)).toHaveLength(1)
})

test('children get copies of the files, and by path what could not be copied', () => {
  initAttachments(join(database(), 'attachments'))
  const upload = (name: string, mimeType: string) => ({ name, mimeType, data: new Uint8Array([1]) })
  // The PDF has no MIME type and must still count as a document.
  const attachments = saveAttachments(parent.id, [upload('a.png', 'image/png'), upload('b.pdf', '')], 'task')
  const [image, document] = attachments.map(({ path }) => path)
  parent = updateTask(parent.id, { attachments })
  const sent = makeFolder({ 'note.md': '', 'x.svg': '' })
  // 'gone.png' was never written, so the lists below must leave it out.
  const extra = ['note.md', 'x.svg', 'gone.png'].map((name) => join(sent, name))

  // 'note.md' goes in three times, twice in the first list and once in the second, and must come
  // out once.
  expect(partitionTaskAttachments(parent, [...extra, extra[0]!], [extra[0]!])).toEqual({
    images: [image, extra[1]],
    documents: [document, extra[0]],
    feedbackImages: [extra[1]],
    feedbackDocuments: [extra[0]],
  })

  // 'x.svg' is not among the prepared files, so the child can get it only by path.
  const prepared = prepareChildAttachments(parent, extra)
  expect(prepared.map(({ path }) => path)).toEqual([image, document, extra[0]])
  const child = createTask({ projectId: project.id, title: 'Child', description: '' })
  // Three files were prepared but two become copies; 'note.md' is handed on by path, as 'x.svg'
  // is.
  expect(inheritChildAttachments(child.id, prepared, extra)).toEqual({ images: [extra[1]], documents: [extra[0]] })
  // The child's id in each path shows that the copies are its own and not the parent's files.
  expect(getTask(child.id).attachments.map(({ path }) => path.includes(child.id))).toEqual([true, true])

  // One more than the limit, each with its own path so that they can't be taken for duplicates.
  const many = Array.from(
    { length: 21 },
    (_, index) => ({ ...attachments[0]!, path: `/${index}` }) satisfies TaskAttachment,
  )
  expect(() => prepareChildAttachments({ attachments: many }, [])).toThrow('A task can have at most 20 attachments.')
})
