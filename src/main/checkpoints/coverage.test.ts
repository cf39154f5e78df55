/*
 * Takes checkpoints of real folders and repositories and checks what a bundle covers, what it bars
 * to the agent and what the user is told. Most tests make a project, call createCheckpoints,
 * change files as an agent would and then ask diffSinceCheckpoint. They share one storage folder,
 * so bundles of earlier tests still lie in it when a later one looks there. The tests at the end
 * call single functions for paths and ids with fixed values.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeEmptyRepo, makeFolder } from '../../../tests/support/repos.ts'
import { updateProject } from '../db/projects.ts'
import { agentEnters, agentLeaves } from '../git/plantedSettings.ts'
import { createCheckpoints } from './create.ts'
import { diffSinceCheckpoint } from './diff.ts'
import { isSafeRelPosixPath } from './replaceFile.ts'
import { createdAtFromCheckpointId } from './storage.ts'
import { boundUncoveredPaths, whyNothingIsCovered } from './uncovered.ts'

const data = makeFolder()
// Imports run before this line, so the storage folder has to be worked out when a checkpoint is
// made and not when a module loads. The expected forbiddenRoots below depend on that.
process.env['KIVO_USER_DATA'] = data
useDatabase()

test('covers registered repositories and loose files, and bars the rest to the agent', async () => {
  const root = makeFolder({ 'a.txt': 'a', '.claude/settings.json': '{}' })
  // Only a is to be covered: a/inner lies inside it, hidden is hidden by the settings, and gone is
  // deleted before the checkpoint.
  const repos = ['a', 'a/inner', 'hidden', 'vendor/unknown', 'gone']
  for (const name of repos) makeEmptyRepo(join(root, name)).commit('First', { f: '1' })
  // Of the three links only this one, which leads out of the project, is expected among the
  // uncovered paths. The entry "broken" there is the folder made below, not the dangling link
  // a/broken.
  symlinkSync('/usr', join(root, 'a/outside'))
  symlinkSync('nowhere', join(root, 'a/broken'))
  symlinkSync('f', join(root, 'a/covered'))
  const project = newProject(root)
  // The list is as old as the last look at it.
  const settings = { ...project.settings, repos: ['gone'], hiddenRepos: ['hidden'] }
  rmSync(join(root, 'gone'), { recursive: true })
  mkdirSync(join(root, 'broken/.git'), { recursive: true })
  agentEnters(root, [])
  // Made between agentEnters and agentLeaves, so the setting counts as the agent's work and the
  // repository is refused.
  makeEmptyRepo(join(root, 'planted')).git('config', 'core.fsmonitor', 'run-me')
  agentLeaves(root, [join(root, 'planted')])
  const bundle = await createCheckpoints(updateProject(project.id, { settings }))
  expect(bundle.coverage).toEqual({
    roots: [root],
    repos: [join(root, 'a')],
    forbiddenRoots: [join(data, 'checkpoints')],
    uncoveredPaths: ['.claude', 'a/inner', 'a/outside', 'broken', 'hidden', 'planted', 'vendor/unknown'].map((path) =>
      join(root, path),
    ),
    looseSnapshot: true,
  })
  const { warnings, changes } = await diffSinceCheckpoint(bundle)
  // Exactly two warnings: hidden and nested repositories are barred without a word.
  const told = [/no access to "broken"/, /no access to "planted".*could start any program: see core.fsmonitor/]
  expect([warnings, changes]).toEqual([told.map((text) => expect.stringMatching(text) as string), []])
})

// The first pattern ignores the folder as a whole, the second each entry in it.
test.each(['.claude/', '.claude/*'])('the empty folder that an agent tool leaves is no news: %s', async (ignored) => {
  const repo = makeEmptyRepo()
  repo.commit('First', { '.gitignore': `${ignored}\n` })
  const bundle = await createCheckpoints(newProject(repo.path))
  mkdirSync(join(repo.path, '.claude/.cc-writes'), { recursive: true })
  expect(await diffSinceCheckpoint(bundle)).toMatchObject({ warnings: [], changes: [] })
  repo.write({ '.claude/settings.json': '{}' })
  expect((await diffSinceCheckpoint(bundle)).warnings).toEqual([expect.stringContaining('.claude')])
})

test('too many loose files bar all of them, keep no copies, and are told', async () => {
  const project = newProject(makeFolder({ a: '1', b: '2', c: '3' }))
  const bundle = await createCheckpoints(project, { maxLooseFiles: 2 })
  const { checkpoints, loose, warnings } = bundle
  // The incomplete snapshot is still found under loose, but is no checkpoint that could be undone.
  expect(checkpoints).toEqual([])
  expect(loose).toMatchObject({ complete: false, limitExceeded: 'files', fileCount: 2 })
  expect(existsSync(join(loose!.storageDir, 'blobs'))).toBe(false)
  expect(warnings).toEqual([expect.stringContaining('(files)')])
  expect(whyNothingIsCovered(bundle)).toContain('no git repository and has more than 2,000 files. Make it a repository')
})

test('large loose files are barred to the agent, and Undo leaves them where they are; all others go back', async () => {
  const root = makeFolder({ backup: 'x'.repeat(90), log: 'x'.repeat(60), script: 'mine', 'z/notes': 'mine' })
  // With a limit of 50, the files of 90 and 60 bytes stay out and the two of 4 bytes are kept.
  // Unlike too many files, this leaves the snapshot complete.
  const bundle = await createCheckpoints(newProject(root), { maxLooseBytes: 50 })
  expect(bundle.coverage).toMatchObject({
    looseSnapshot: true,
    uncoveredPaths: [join(root, 'backup'), join(root, 'log')],
  })
  // Neither a deleted backup nor an added moved is expected among the changes, just the warning.
  renameSync(join(root, 'backup'), join(root, 'moved'))
  for (const path of ['log', 'script', 'z/notes', 'new']) writeFileSync(join(root, path), 'theirs')
  const { warnings, changes } = await diffSinceCheckpoint(bundle)
  expect(warnings).toEqual(['Undo will leave large files where they are now: moved.'])
  expect(changes.map(({ path }) => path)).toEqual(['new', 'script', 'z/notes'])
})

test('a repository in the middle of something is barred to the agent, and when it is the only one, nothing is left behind', async () => {
  const root = makeFolder()
  const [a, b] = ['a', 'b'].map((name) => makeEmptyRepo(join(root, name)))
  b!.commit('First', { f: '1', '.git/BISECT_LOG': '' })
  const { coverage, warnings } = await createCheckpoints(newProject(root))
  expect([coverage.repos, coverage.uncoveredPaths]).toEqual([[a!.path], [b!.path]])
  expect(warnings).toEqual([expect.stringMatching(/no access to "b".*unfinished git operation/)])

  rmSync(a!.path, { recursive: true })
  // Earlier bundles lie here, so the listing is compared and not expected to be empty.
  const before = readdirSync(join(data, 'checkpoints'))
  await expect(createCheckpoints(newProject(root))).rejects.toThrow('repository "b": unfinished git operation')
  expect(readdirSync(join(data, 'checkpoints'))).toEqual(before)
})

test('the list for the guard is shortened to folders, but never to the project', () => {
  const many = Array.from({ length: 2001 }, (_, n) => `/p/x/${n}`)
  expect(boundUncoveredPaths([...many, '/p/y'], ['/p'])).toEqual(['/p/x', '/p/y'])
  // Here the common folder is itself a root, so nothing can be shortened.
  expect(() => boundUncoveredPaths(many, ['/p/x'])).toThrow('Too many uncovered paths (2001 > 2000)')
})

test('Undo takes only stored paths that name a file of the project', () => {
  // The name ..a passes because it merely begins with dots, while a/../b has a real step up.
  const unsafe = ['', 'a/../b', './a', 'a//b', '/a', 'a/', 'C:x', 'x/.git/config', 'x/.GIT/config', '.kivo/t']
  expect(['a/b.txt', '..a', ...unsafe].filter(isSafeRelPosixPath)).toEqual(['a/b.txt', '..a'])
})

// The part before the first dash is the time in milliseconds, written in base 36.
test.each([
  ['0loyw3v28-0001-aabbccddeeff', 1_700_000_000_000],
  ['-0001', null],
  ['0LOYW3V28-1', null],
  ['0-1', null],
])('an id tells its time: %s', (id, time) => expect(createdAtFromCheckpointId(id)).toBe(time))
