/*
 * Checks what an agent is told of its project and of earlier runs. The first test builds real
 * repositories and database rows, gathers the context from them, then writes it to a private file
 * and reads it back. The history test records runs through the database, since the summary is
 * drawn from stored events and depends on their order and on each run's status.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, it } from 'vitest'
import { newProject, useDatabase } from '../../../../tests/support/database.ts'
import { makeEmptyRepo, makeFolder } from '../../../../tests/support/repos.ts'
import type { StoredEvent } from '../../../shared/types.ts'
import { updateProject } from '../../db/projects.ts'
import { addRunEvent, createRun, updateRun } from '../../db/runs.ts'
import { createTask } from '../../db/tasks.ts'
import { buildProjectToolsContext, safeOrigin, writeProjectToolsContext } from './context.ts'
import { runHistorySummary } from './history.ts'

useDatabase()

it('records the project, its visible repositories and the task, without any credentials', async () => {
  const folder = makeFolder()
  const api = makeEmptyRepo(`${folder}/api`)
  api.commit('First', { 'package.json': '{}' })
  // The password holds an "@" itself: stripping only up to the first one would leave "ss@" in the
  // stored origin.
  api.git('remote', 'add', 'origin', 'https://me:p@ss@git.example/api.git')
  // Without a commit it is still listed, but marked `isNew`.
  makeEmptyRepo(`${folder}/new`)
  makeEmptyRepo(`${folder}/secret`)
  const { id, settings } = newProject(folder)
  const project = updateProject(id, {
    settings: { ...settings, hiddenRepos: ['secret'], repoDescriptions: { api: 'The server' } },
  })
  const parent = createTask({ projectId: id, title: 'Whole', description: 'All of it' })
  const task = createTask({ projectId: id, title: 'Part', description: 'Some', parentId: parent.id, repo: 'api' })

  // Two of these options must vanish from the result: a review is passed on only to reviewers, and
  // plan instructions of mere white space count as none.
  const context = await buildProjectToolsContext(project, {
    cwd: api.path,
    currentRepo: 'api',
    task,
    role: 'worker',
    review: { id: 'not for workers' } as never,
    planInstructions: ' \n',
    acceptanceCriteria: ['It works'],
  })
  const repo = { origin: null, manifests: [], description: '', branch: 'main', hidden: false }
  expect(context).toEqual({
    role: 'worker',
    projectName: 'Demo',
    projectPath: folder,
    isGitRepo: false,
    kind: 'multi',
    repos: [
      {
        ...repo,
        path: 'api',
        origin: 'https://git.example/api.git',
        manifests: ['package.json'],
        description: 'The server',
      },
      { ...repo, path: 'new', isNew: true },
    ],
    hiddenRepos: ['secret'],
    currentRepo: 'api',
    cwd: api.path,
    task: {
      id: task.id,
      title: 'Part',
      description: 'Some',
      attachments: [],
      parentTitle: 'Whole',
      parentDescription: 'All of it',
      acceptanceCriteria: ['It works'],
      history: [],
    },
  })

  const { file, cleanup } = writeProjectToolsContext(context)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(context)
  // The mask drops the file type bits, leaving the permissions: owner only, for the file and its
  // folder.
  expect([file, dirname(file)].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o700])
  cleanup()
  // A second cleanup must do no harm.
  cleanup()
  expect(existsSync(dirname(file))).toBe(false)
})

// Credentials are cut only after a scheme, in either case, and before the first slash. The scp
// form has no scheme, and an "@" in a path is no user name.
it.each([
  ['git@git.example:me/api.git', 'git@git.example:me/api.git'],
  ['SSH://git@git.example/api@2.git', 'SSH://git.example/api@2.git'],
  ['/disk/a@b/api', '/disk/a@b/api'],
])('stores the origin %s as %s', (origin, stored) => {
  expect(safeOrigin(origin)).toBe(stored)
})

/**
 * One short of the 2000 limit, so a two-unit emoji after it straddles the cut.
 */
const long = 'x'.repeat(1999)

it('sums up the latest runs by what their agents and the system have said', () => {
  const task = createTask({ projectId: newProject().id, title: 'Task', description: '' })
  const run = (role: 'worker' | 'reviewer', ...events: readonly StoredEvent[]): void => {
    const { id } = createRun({ taskId: task.id, role, provider: 'claude', model: 'm' })
    for (const event of events) addRunEvent(id, task.id, event)
    updateRun(id, { status: 'succeeded' })
  }
  const result = (text: string): StoredEvent => ({ type: 'result', text, isError: false })
  const system = (text: string): StoredEvent => ({ type: 'system', text })

  // Twelve runs finish and the latest ten are summed up, so these two are only counted.
  run('worker', result('Too long ago'))
  run('worker', result('Too long ago'))
  // The reply holds no JSON, so the system's "Plan:" note wins over it. "Merged" starts like none
  // of the known notes and is passed over.
  run('worker', system('Plan: two steps'), result('Done {'), system('Merged'))
  // A blank result counts as no reply, which lets the agent's plain text stand in.
  run('worker', { type: 'text', text: 'Only words' }, result(' '))
  run('worker', result('{"summary": "Half done", "question": "Which half?"}'))
  // Leaves an empty summary, so the run is counted but gets no entry: ten runs give nine.
  run('worker', system('Unimportant'))
  // The comments share 2000 characters. The first takes 1999, the second has room for one and
  // shrinks to "…", and the third finds nothing left.
  const verdict = { verdict: 'changes', summary: '', comments: [long, '🙂 cut', 'dropped'] }
  // With no result event, the input of this tool call serves as the reply.
  run('reviewer', { type: 'tool', name: 'StructuredOutput', input: JSON.stringify(verdict) })
  run('reviewer', result('Verdict: {"verdict":"approve","summary":"Good"}'))
  for (let count = 0; count < 4; count += 1) run('worker', result(long + '🙂'))
  // Still running, so it is neither counted nor listed.
  createRun({ taskId: task.id, role: 'worker', provider: 'claude', model: 'm' })

  const worker = 'worker (claude/m, succeeded)'
  const reviewer = 'reviewer (claude/m, succeeded)'
  expect(runHistorySummary(task.id)).toEqual({
    totalCompleted: 12,
    entries: [
      { role: worker, summary: 'Plan: two steps' },
      { role: worker, summary: 'Only words' },
      { role: worker, summary: 'Half done\nQuestion: Which half?' },
      // Never half a character.
      { role: reviewer, verdict: 'changes', summary: '', comments: [long, '…'] },
      { role: reviewer, verdict: 'approve', summary: 'Good', comments: [] },
      ...Array.from({ length: 4 }, () => ({ role: worker, summary: `${long}…` })),
    ],
  })
})
