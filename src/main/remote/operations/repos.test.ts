/*
 * Runs the repository operations as a paired phone against real git repositories in temporary
 * projects. The tests cover which file paths are refused, the usual way from staging to
 * discarding, and a phone that is removed while its commit waits. Each test builds its own project
 * with makeProject and then compares git's state and the files with what the phone was told.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../../tests/support/database.ts'
import { pairPhone } from '../../../../tests/support/remote.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../../../../tests/support/repos.ts'
import { subscribe } from '../../events.ts'
import { updateProject } from '../../db/projects.ts'
import { localRevoke } from '../revocation.ts'

useDatabase()

/** A repository with another one inside it, and a link that leads out. */
function makeProject(deploy = '') {
  // Ignoring api keeps the inner repository out of the outer one's status.
  const repo = makeRepo({ '.gitignore': 'api\n', 'a.txt': 'a\n', 'b.txt': 'b\n' })
  makeEmptyRepo(join(repo.path, 'lib/api')).commit('Initial commit', { 'x.txt': 'x\n' })
  // The path out/secret.txt looks as if it were inside the repository, but the link leads to
  // another folder.
  symlinkSync(makeFolder({ 'secret.txt': 'x' }), join(repo.path, 'out'))
  repo.write({ 'a.txt': 'changed\n', '.kivo/x': 'ours\n', 'lib/api/x.txt': 'changed\n' })
  const project = newProject(repo.path)
  const deployCommands = deploy ? { deployCommands: { '.': deploy } } : {}
  updateProject(project.id, { settings: { ...project.settings, repos: ['.', 'lib/api'], ...deployCommands } })
  return { repo, params: { projectId: project.id, repoPath: '.' } }
}

// The first four rows leave the repository or use git's own path syntax. The others stay inside
// but reach the .kivo folder, the inner repository, a folder that holds it, or the repository as a
// whole.
test.each([
  ['../a.txt', 'File is outside the repository.'],
  ['/etc/passwd', 'File is outside the repository.'],
  [':(top)a.txt', 'File is outside the repository.'],
  ['out/secret.txt', 'File is outside the repository.'],
  ['.KIVO/x', 'File path is not allowed.'],
  ['x/../.kivo/x', 'File path is not allowed.'],
  ['lib/api', 'File path is not allowed.'],
  ['lib/api/x.txt', 'File path is not allowed.'],
  ['lib', 'File path is not allowed.'],
  ['.', 'File path is not allowed.'],
])('no phone can stage, unstage or discard %s', async (file, message) => {
  const { repo, params } = makeProject()
  const before = repo.git('status', '--porcelain')
  const phone = pairPhone()
  for (const op of ['repos.stage', 'repos.unstage', 'repos.discard']) {
    // a.txt alone would be allowed. Sending it first shows that one refused path stops the whole
    // list.
    const response = await phone.ask(op, { ...params, files: ['a.txt', file] })
    expect(response).toEqual({ ok: false, error: { code: 'forbidden', message } })
  }
  expect(repo.git('status', '--porcelain')).toBe(before)
  // The status shows only which files differ, and leaves out the ignored inner repository, so the
  // contents are compared as well.
  expect(repo.read('a.txt')).toBe('changed\n')
  expect(repo.read('lib/api/x.txt')).toBe('changed\n')
})

test('a phone stages, commits and takes back changes', async () => {
  const { repo, params } = makeProject()
  const phone = pairPhone()
  const files = ['a.txt']
  // Staging accepts 'all', but discarding wants the files by name.
  await expect(phone.get('repos.discard', { ...params, files: 'all' })).rejects.toThrow('Invalid array.')
  await expect(phone.get('repos.stage', { ...params, files: [] })).rejects.toThrow('Select at least one file.')
  expect(await phone.get('repos.stage', { ...params, files })).toEqual({ ok: true, message: 'Staged.' })
  expect(await phone.get('repos.commit', { ...params, message: 'From afar' })).toMatchObject({ ok: true })
  repo.write({ 'b.txt': 'changed\n' })
  expect(await phone.get('repos.diff', { ...params, opts: { file: 'b.txt' } })).toContain('+changed')
  expect(await phone.get('repos.discard', { ...params, files: ['b.txt'] })).toMatchObject({ ok: true })
  // b.txt is back at its committed text, and the commit made before it is still the latest.
  expect([repo.read('b.txt'), repo.git('log', '-1', '--format=%s')]).toEqual(['b\n', 'From afar'])
})

test('a phone that is removed while its commit waits behind a deployment commits nothing', async () => {
  // The deployment runs until a file named done appears, so the test decides when it ends.
  const { repo, params } = makeProject('echo deploying; while [ ! -e done ]; do sleep 0.05; done')
  repo.git('add', 'a.txt')
  const phone = pairPhone()
  // Resolves with the first output of the script, which proves that the deployment is running
  // before the commit is asked for.
  const begun = new Promise<void>((resolve) => {
    const end = subscribe((event) => {
      if (event.type !== 'deployOutput') return
      end()
      resolve()
    })
  })
  // Another phone deploys, so that removing the first one doesn't touch the deployment.
  const deployed = pairPhone().get('repos.deploy', params)
  await begun
  // Not awaited: the commit can't finish before the deployment does, and the phone has to be
  // removed in between.
  const committed = phone.ask('repos.commit', { ...params, message: 'Too late' })
  localRevoke(phone.id)
  repo.write({ done: '' })
  expect(await deployed).toMatchObject({ ok: true })
  expect(await committed).toMatchObject({ ok: false, error: { code: 'unauthorized' } })
  // a.txt was staged, so a commit that did go through would show up in this log.
  expect(repo.git('log', '--format=%s')).toBe('Initial commit')
})
