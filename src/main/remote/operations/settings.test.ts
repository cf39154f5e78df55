/*
 * Checks what phones can change in the settings of a project and in those shared by all projects.
 * The first test sends a patch and compares both the answer and the stored settings, so that
 * changes to fields it didn't name would show. The table after it lists refused requests with
 * their messages and expects the project to stay the same. The last test does this for workers and
 * budget, then stores valid values and reads them back.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../../tests/support/database.ts'
import { pairPhone } from '../../../../tests/support/remote.ts'
import { makeFolder } from '../../../../tests/support/repos.ts'
import type { Project } from '../../../shared/types.ts'
import { getProject, updateProject } from '../../db/projects.ts'

useDatabase()

const agent = { provider: 'claude', model: 'claude-opus-5-5' } as const

function projectWithRepos(): Project {
  const project = newProject(makeFolder({ 'docs/plan.md': '# Plan\n', 'notes.txt': 'x' }))
  // The leading blank of ' The site' has to survive a patch that doesn't name web, since only
  // changed descriptions are trimmed.
  const repoDescriptions = { web: ' The site', api: 'Serves' }
  // api is both registered and hidden, and still has to appear once in the answer.
  const more = { repos: ['web', 'api', '.'], hiddenRepos: ['api'], docsDir: 'plans', repoDescriptions }
  return updateProject(project.id, { settings: { ...project.settings, ...more, deployCommands: { web: 'ship' } } })
}

test('a phone changes what it names of a project, and nothing else', async () => {
  const { id: projectId, settings } = projectWithRepos()
  const phone = pairPhone()
  // Covers the special cases of a patch: a name to trim, null for a default, one agent of several,
  // 0 as a real value, a blank description that removes the stored one, and a new one.
  const patch = {
    name: ' New ',
    docsDir: null,
    chatAgent: agent,
    agents: { reviewer: agent },
    maxReviewRounds: 0,
    repoDescriptions: { api: ' ', '.': ' All of it ' },
  }
  expect(await phone.get('projects.updateSettings', { projectId, patch })).toMatchObject({
    name: 'New',
    docsDir: null,
    chatAgent: agent,
    maxReviewRounds: 0,
    repos: [
      { path: '.', hidden: false, description: 'All of it', hasDeploy: false },
      { path: 'api', hidden: true, description: '', hasDeploy: false },
      { path: 'web', hidden: false, description: ' The site', hasDeploy: true },
    ],
  })
  // null removes docsDir from the stored settings, so the expected value is built without it.
  const { docsDir: _gone, ...others } = settings
  // Only the reviewer differs among the agents, and api has lost its description instead of
  // keeping an empty one.
  expect(getProject(projectId).settings).toEqual({
    ...others,
    chatAgent: agent,
    agents: { ...settings.agents, reviewer: agent },
    maxReviewRounds: 0,
    repoDescriptions: { web: ' The site', '.': 'All of it' },
  })
  await phone.get('projects.updateSettings', { projectId, patch: { chatAgent: null } })
  // Null is not stored: the key is left out, and the answer to a phone turns that back into null.
  expect(getProject(projectId).settings.chatAgent).toBeUndefined()
})

// The messages are matched as parts of the error text, some of them with the error code in front.
// The name constructor exists on every plain object, so that row fails if repositories are looked
// up as object keys. notes.txt does exist in the project and is still forbidden, while a missing
// file inside the documents folder gives not_found.
test.each<[string, object, string]>([
  ['projects.updateSettings', { patch: { docsDir: 'a/../..' } }, 'Use a relative folder without .. or .git paths.'],
  ['projects.updateSettings', { patch: { name: '  ' } }, 'Name must not be empty.'],
  ['projects.updateSettings', { patch: { maxReviewRounds: 11 } }, 'Review rounds must be 0 to 10.'],
  [
    'projects.updateSettings',
    { patch: { repoDescriptions: { constructor: 'x' } } },
    'not_found: Repository not found.',
  ],
  ['projects.updateSettings', { patch: { deployCommands: { '.': 'x' } } }, 'Unknown parameter.'],
  [
    'projects.updateSettings',
    { patch: { agents: { reviewer: { ...agent, model: 'no such; model' } } } },
    'invalid_request: Invalid project settings.',
  ],
  ['projects.setRepoHidden', { repoPath: 'other', hidden: true }, 'not_found: Repository not found.'],
  ['documents.read', { path: 'notes.txt' }, 'forbidden: Document path is not allowed.'],
  ['documents.read', { path: '../x.md' }, 'forbidden: Document path is not allowed.'],
  ['documents.read', { path: 'plans/none.md' }, 'not_found: Document not found.'],
])('%s with %j changes nothing and says why', async (op, params, message) => {
  const project = projectWithRepos()
  await expect(pairPhone().get(op, { projectId: project.id, ...params })).rejects.toThrow(message)
  // Compares the whole project, so a patch that was stored in part before it failed would be
  // noticed.
  expect(getProject(project.id)).toEqual(project)
})

test('settings for all projects are checked where they are kept', async () => {
  const phone = pairPhone()
  await expect(phone.get('settings.setWorkers', { workers: [] })).rejects.toThrow('invalid_request: Invalid worker')
  // 51 workers already fail the check of the parameters, while the empty list above passes that
  // one and is refused with invalid_request.
  await expect(phone.get('settings.setWorkers', { workers: Array(51).fill(agent) })).rejects.toThrow('Invalid array.')
  await expect(phone.get('settings.setBudget', { limitUsd: 0.001 })).rejects.toThrow('invalid_request: Weekly limit')
  await phone.get('settings.setWorkers', { workers: [agent] })
  await phone.get('settings.setBudget', { limitUsd: 5 })
  // Reads back through the phone, which shows that the refused values left nothing behind and the
  // valid ones were kept.
  expect(await phone.get('settings.get')).toMatchObject({ workers: [agent], openrouterBudget: { limitUsd: 5 } })
})
