/*
 * Sends requests of a paired phone through the dispatcher and compares the answers with what the
 * database then holds. A table of refusals fixes the order in which a request is checked; the
 * other tests follow changes and queries that got past the first checks. Some of them alter the
 * phone's rights while a request is under way, since dispatch looks at those again after the work.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { type PairedPhone, pairPhone } from '../../../tests/support/remote.ts'
import { getProject, updateProject } from '../db/projects.ts'
import { createRun } from '../db/runs.ts'
import { createTask, getTask } from '../db/tasks.ts'
import { withTaskLock } from '../base/locks.ts'
import { dispatch } from './dispatcher.ts'
import { localRevoke } from './revocation.ts'

useDatabase()

/** Two projects of which the phone sees both, with a task in each. */
function twoProjects() {
  const [mine, other] = [newProject(), newProject('/projects/other')]
  // The tasks come back in the order of the projects, so task belongs to mine and foreign to
  // other.
  const [task, foreign] = [mine, other].map(({ id }) => createTask({ projectId: id, title: 'T', description: 'D' }).id)
  return { projectId: mine.id, otherId: other.id, task: task!, foreign: foreign! }
}

type World = ReturnType<typeof twoProjects>

// Some rows break two rules at once to fix which is told first: a removed phone asking for an
// unknown operation hears that it is unauthorized, and an empty taskId is refused before the
// missing commandId. The row for documents.list fails with something other than a ServiceError, so
// remoteError gives its fixed text instead of the real one.
test.each<[string, (phone: PairedPhone, world: World) => unknown, string]>([
  [
    'a removed phone, whatever it asks',
    ({ id, ask }) => (localRevoke(id), ask('constructor')),
    'unauthorized: Unknown',
  ],
  ['a name that every object has', ({ ask }) => ask('__proto__'), 'invalid_request: Unknown or unavailable operation.'],
  ['another one', ({ ask }) => ask('constructor'), 'invalid_request: Unknown or unavailable operation.'],
  ['a blank name', ({ ask }) => ask(' '), 'invalid_request: Invalid string.'],
  [
    'a change by a phone that may only read, before its parameters',
    ({ ask, limit }) => (limit({ can_control: 0 }), ask('tasks.update')),
    'forbidden: Device lacks the required permission.',
  ],
  ['no parameters', ({ ask }) => ask('tasks.update', null), 'invalid_request: Expected an object.'],
  ['an unknown key', ({ ask }) => ask('tasks.get', { projectId: 7, all: true }), 'invalid_request: Unknown parameter.'],
  [
    'bad parameters before a missing command id',
    ({ id }) => dispatch({ deviceId: id, op: 'tasks.cancel', params: { taskId: '' } }),
    'invalid_request: Invalid string.',
  ],
  [
    'a change without a command id',
    ({ id }, { projectId, task }) =>
      dispatch({ deviceId: id, op: 'tasks.cancel', params: { projectId, taskId: task } }),
    'invalid_request: A mutation requires commandId.',
  ],
  [
    'a project out of sight',
    ({ ask, limit }, { projectId }) => (limit({ project_ids: '[]' }), ask('tasks.list', { projectId })),
    'forbidden: Project is outside the device scope.',
  ],
  ['a project that is gone', ({ ask }) => ask('tasks.list', { projectId: 'x' }), 'not_found: Project x not found'],
  [
    'a task that is gone',
    ({ ask }, { projectId }) => ask('tasks.get', { projectId, taskId: 'x' }),
    'not_found: Task x not found',
  ],
  [
    'a task of another project',
    ({ ask }, { projectId, foreign }) => ask('tasks.cancel', { projectId, taskId: foreign }),
    'forbidden: Task does not belong to this project.',
  ],
  [
    'a run of another task',
    ({ ask }, { projectId, task, foreign }) => {
      // The run exists and the phone may see its project, so the refusal comes from the run not
      // belonging to the task named beside it.
      const { id: runId } = createRun({ taskId: foreign, role: 'worker', provider: 'claude', model: 'm' })
      return ask('tasks.events', { projectId, taskId: task, runId })
    },
    'not_found: Run not found in this task.',
  ],
  [
    'a file of another task',
    ({ ask }, { projectId, task }) => ask('tasks.attachmentData', { projectId, taskId: task, attachmentId: 'x' }),
    'not_found: Attachment not found in this task.',
  ],
  [
    'whatever else has gone wrong, without its words',
    ({ ask }, { projectId }) => ask('documents.list', { projectId }),
    'internal: The operation failed. Refresh the state before retrying.',
  ],
])('refuses %s', async (_what, request, expected) => {
  const response = await request(pairPhone(), twoProjects())
  const { error } = response as { readonly error: { readonly code: string; readonly message: string } }
  expect(`${error.code}: ${error.message}`).toContain(expected)
})

test('what a change leaves out stays as it was', async () => {
  const { projectId, task } = twoProjects()
  await pairPhone().get('tasks.update', { projectId, taskId: task, patch: { title: 'New' } })
  expect(getTask(task)).toMatchObject({ title: 'New', description: 'D' })
})

test('a change that was made is told as made, also when it takes away what it was made on', async () => {
  const { id: projectId, settings } = newProject()
  // Showing the hidden repository takes its last mention out of the settings, so it can't be found
  // afterwards, yet the answer must be ok. The second request has a command id of its own and
  // counts as a new change, which fails as nothing is left to show.
  updateProject(projectId, { settings: { ...settings, repos: ['.'], hiddenRepos: ['gone'] } })
  const show = { projectId, repoPath: 'gone', hidden: false }
  const phone = pairPhone()
  const first = await phone.ask('projects.setRepoHidden', show, 'c')
  expect(first).toMatchObject({ ok: true, result: { repos: [{ path: '.' }] } })
  expect(getProject(projectId).settings.hiddenRepos).toEqual([])
  expect((await phone.ask('projects.setRepoHidden', show, 'other')).ok).toBe(false)
})

test.each<[string, (phone: PairedPhone) => void, string]>([
  ['is removed', ({ id }) => localRevoke(id), 'unauthorized'],
  ['may only read', ({ limit }) => limit({ can_control: 0 }), 'forbidden'],
  ['may not see the project', ({ limit }) => limit({ project_ids: '[]' }), 'forbidden'],
])('a phone that %s while its command waits changes nothing', async (_what, change, code) => {
  const { projectId, task } = twoProjects()
  const phone = pairPhone()
  const patch = { title: 'Too late' }
  // Holding the task's lock keeps the update waiting after its first checks, so the phone's rights
  // can change in between.
  const response = await withTaskLock(task, async () => {
    const waiting = phone.ask('tasks.update', { projectId, taskId: task, patch })
    await Promise.resolve()
    change(phone)
    // The promise is wrapped in an object because an async function waits for a promise that it
    // returns: the lock would be held until the update ends, while the update waits for the lock.
    return { waiting }
  })
  expect(await response.waiting).toMatchObject({ ok: false, error: { code } })
  // The refusal alone proves little, as dispatch checks the rights after the work, too; the old
  // title shows that nothing was written.
  expect(getTask(task).title).toBe('T')
})

test('a query whose answer was read under other rights is not given', async () => {
  const { projectId, task } = twoProjects()
  const phone = pairPhone()
  const answer = phone.ask('tasks.conflicts', { projectId, taskId: task })
  // The project stays within the phone's reach, so requireProject lets it pass; it is the changed
  // text of deviceScope that holds back the answer.
  phone.limit({ project_ids: JSON.stringify([projectId]) })
  expect(await answer).toMatchObject({ error: { message: 'Device permissions changed. Refresh the state.' } })
})
