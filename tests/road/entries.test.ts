/*
 * Puts the guarded task operations through the cases where they must refuse and those where they
 * must act. One core serves all the tests and is closed after the last. Calls made on behalf of an
 * agent go through asAgent, which supplies the context they need, while tasks.start and createTask
 * stand for what happens without an agent. Each refusal is followed by a look at the stored task
 * or by the same call under better conditions, so that a refusal with side effects would show.
 */
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { createTask, getTask, updateTask } from '../../src/main/db/tasks.ts'
import { operationContext } from '../../src/main/base/operationContext.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import {
  createGuardedTask,
  executeGuardedTask,
  executeTaskApproval,
  updateGuardedTask,
} from '../../src/main/operations/tasks/entries.ts'
import { startCore } from '../support/core.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)

/**
 * Passes by returning; a check that refuses does so by throwing, as in the last test.
 */
const valid = (): void => undefined
const asAgent = <T>(fn: () => Promise<T>): Promise<T> => operationContext.run({ authorize: valid }, fn)

test('an agent creates and edits guarded tasks only, and only while it is authorised', async () => {
  const project = core.project(makeFolder())
  const input = { projectId: project.id, title: 'New', description: 'More', mode: 'implement', start: false } as const
  // The input and the check are the same as in the next call, so the rejection can come only from
  // the absent operation context.
  await expect(createGuardedTask(input, valid)).rejects.toThrow('Agent task execution requires authorization')
  const { task } = await asAgent(() => createGuardedTask(input, valid))
  expect(task).toMatchObject({ agentGuard: true, column: 'backlog' })

  const { id } = createTask({ projectId: project.id, title: 'Mine', description: '' })
  // A blank title in the patch leaves 'Mine' standing while the description is replaced. The edit
  // also puts the guard on a task that was created without one.
  const edit = { projectId: project.id, taskId: id, patch: { title: ' ', description: 'Edited' } }
  expect(await asAgent(() => updateGuardedTask(edit, valid))).toMatchObject({
    title: 'Mine',
    description: 'Edited',
    agentGuard: true,
  })
  // A comment of blanks counts as no comment at all.
  const silent = { projectId: project.id, taskId: id, operation: 'requestChanges', comment: ' ' } as const
  await expect(asAgent(() => executeGuardedTask(silent, valid))).rejects.toThrow(
    'A task answer or steering comment is required',
  )
})

test('an agent does not take over a task that runs without a guard', async () => {
  // Without a condition the rule holds for any agent, so the task is still running when the
  // agent's request arrives.
  core.agents.play({ rules: [{ do: [{ hang: true }] }] })
  const project = core.project(makeRepo().path)
  const { id } = createTask({ projectId: project.id, title: 'Mine', description: '' })
  await tasks.start(id)
  const request = { projectId: project.id, taskId: id, operation: 'steer', comment: 'Hello' } as const
  await expect(asAgent(() => executeGuardedTask(request, valid))).rejects.toThrow(
    'Stop the active unguarded task before restarting it with protection',
  )
  expect(getTask(id).agentGuard).toBe(false)
})

test('a guarded task restarts its children guarded, and none that runs without a guard', async () => {
  core.agents.play({ rules: [{ do: [{ hang: true }] }] })
  const folder = makeFolder()
  // The child names 'api' as its repo, so a repository has to be there with a first commit.
  makeEmptyRepo(join(folder, 'api')).commit('Initial commit', { 'a.txt': 'a\n' })
  const project = core.project(folder)
  const input = { projectId: project.id, description: '', column: 'in_progress' } as const
  const parent = createTask({ ...input, title: 'Parent' })
  const child = createTask({ ...input, title: 'Child', parentId: parent.id, repo: 'api' })
  // The guard is set on the parent alone and after both were created, so the child is still
  // unguarded.
  updateTask(parent.id, { agentGuard: true })

  // The child goes first: the parent must find it already running unguarded, and fail instead of
  // taking it over.
  await tasks.start(child.id)
  await tasks.start(parent.id)
  expect(await core.settled(parent.id)).toMatchObject({
    runState: 'failed',
    statusText: 'Stop the active unguarded child task before restarting it',
  })
  await tasks.cancel(child.id)
  expect(await core.settled(child.id)).toMatchObject({ agentGuard: false })

  await tasks.start(parent.id)
  expect(await core.settled(parent.id)).toMatchObject({ column: 'done', runState: 'idle' })
  // The child's agent hangs, so it is still running here: the parent has reached done without
  // waiting for it.
  expect(getTask(child.id)).toMatchObject({ agentGuard: true, runState: 'running' })
})

test('an approved action runs only while its approval stands', async () => {
  core.agents.play({})
  const task = await core.run(makeRepo().path, 'Land')
  const refuse = vi.fn(() => {
    throw new Error('The approval is stale.')
  })
  const action = { kind: 'task_apply', taskId: task.id } as const
  // The error of the check comes through unchanged, and the task stays in review, so nothing has
  // landed. The same action then succeeds with a check that passes.
  await expect(executeTaskApproval(action, refuse)).rejects.toThrow('The approval is stale.')
  expect(getTask(task.id).column).toBe('review')
  expect(await executeTaskApproval(action, valid)).toMatchObject({ ok: true })
  expect(getTask(task.id).column).toBe('done')
})
