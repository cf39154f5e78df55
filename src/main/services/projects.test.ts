/*
 * Runs the project service on real folders, git repositories and terminals, with a test database.
 * The tests follow a project from its creation out of a folder, through changed settings, to its
 * removal with tasks, terminals and checkpoints. The last two cover the file search: what is
 * listed, and how often git is asked.
 */
import { chmodSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { useDatabase } from '../../../tests/support/database.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../../../tests/support/repos.ts'
import { initAttachments } from '../attachments.ts'
import { createCheckpoints } from '../checkpoints/create.ts'
import { pruneCheckpoints } from '../checkpoints/prune.ts'
import { getProject, removeProject } from '../db/projects.ts'
import { createTask, listTasks } from '../db/tasks.ts'
import { listProjectFiles } from '../files/projectFiles.ts'
import { hasTerminal, ensureTerminal, terminalsEnded } from '../terminal/terminals.ts'
import { createFromPath, projects } from './projects.ts'

const dataFolder = useDatabase()

test('a folder becomes a project once, with its repositories, also those further down', async () => {
  const folder = makeFolder()
  // '2026/anna' lies two levels down, which makes the stored scan depth 2. 'api/inner/theme' lies
  // three levels down, inside another repository, and is not among the results.
  for (const path of ['api', 'api/inner/theme', '2026/anna']) makeEmptyRepo(join(folder, path))
  const project = await createFromPath(folder)
  expect(project.settings).toMatchObject({ repos: ['2026/anna', 'api'], repoScanDepth: 2 })
  expect(await createFromPath(folder)).toEqual(project)
  expect(projects.list()).toHaveLength(1)
  expect((await createFromPath('/')).name).toBe('/')
})

test('which repositories there are is not for the settings to say', async () => {
  const { id, settings } = await createFromPath(makeRepo().path)
  // Of these changes only maxReviewRounds may survive. The three repository fields must keep their
  // stored values, and the path in the patch must be ignored.
  const sent = { ...settings, repos: ['else'], hiddenRepos: ['.'], repoScanDepth: 5, maxReviewRounds: 1 }
  const patch = { name: 'New', settings: sent, path: '/elsewhere' }
  const { settings: saved } = projects.update(id, patch)
  expect(saved).toEqual({ ...settings, maxReviewRounds: 1 })
  expect(getProject(id)).toMatchObject({ name: 'New', path: expect.not.stringContaining('elsewhere') as string })
  const unknown = { ...settings, extra: 1 }
  expect(() => projects.update(id, { settings: unknown })).toThrow('Invalid project settings.')
})

test('a removed project takes its tasks and terminals along', async () => {
  initAttachments(join(dataFolder(), 'attachments'))
  vi.stubEnv('SHELL', '/bin/sh')
  const { id, path } = await createFromPath(makeRepo().path)
  const task = createTask({ projectId: id, title: 'T', description: '' })
  // Written out by hand, these ids must match the ones that the service builds for the project and
  // its task.
  const terminals = [`project:${id}`, `worktree:${task.id}`]
  for (const terminal of terminals) ensureTerminal(terminal, path)
  projects.remove(id)
  // Both terminals must be gone as soon as remove returns, although it does not wait for other
  // work.
  expect(terminals.map(hasTerminal)).toEqual([false, false])
  expect(listTasks(id)).toEqual([])
  await terminalsEnded()
})

test('a removed project leaves no copies of its files in the repository', async () => {
  vi.stubEnv('KIVO_USER_DATA', makeFolder())
  const repo = makeRepo()
  repo.write({ 'private.txt': 'note' })
  const { id } = await createFromPath(repo.path)
  const other = await createFromPath(makeRepo().path)
  // The second project is there to show that the cleanup spares the checkpoints of projects that
  // remain.
  for (const project of [id, other.id]) await createCheckpoints(project)
  const refs = (): string => repo.git('for-each-ref', 'refs/kivo')
  expect(refs()).not.toBe('')
  projects.remove(id)
  // The refs go in the background after remove has returned, hence the polling.
  await vi.waitUntil(() => refs() === '', PATIENCE)
  expect(openRepo(other.path).git('for-each-ref', 'refs/kivo')).not.toBe('')

  const { id: again } = await createFromPath(repo.path)
  // Now the project is taken out of the database directly, past the service, so its refs stay
  // behind until pruneCheckpoints finds them without an owner.
  await createCheckpoints(again)
  // As after a quit in that moment.
  removeProject(again)
  expect(await pruneCheckpoints()).toMatchObject({ errors: [] })
  expect(refs()).toBe('')
})

test('files are found across repositories, without what git ignores', async () => {
  const repo = makeRepo({ '.gitignore': 'build\n', 'src/main.ts': '', 'build/main.js': '' })
  makeEmptyRepo(join(repo.path, 'sub')).write({ 'main.go': '' })
  symlinkSync('src', join(repo.path, 'way'))
  const files = await listProjectFiles(repo.path, ['.', 'sub'])
  // The nested repository appears as 'sub/' and its files carry that prefix. The link 'way' is
  // listed as an entry of its own and not followed, or src/main.ts would turn up twice.
  expect(files).toEqual(['.gitignore', 'src/main.ts', 'sub/', 'sub/main.go', 'way'])
  const loose = makeFolder({ 'notes/main.md': '', '.hidden/x': '', 'node_modules/x': '' })
  repo.git('clone', '--quiet', '--bare', '.', join(loose, 'main.git'))
  symlinkSync(repo.path, join(loose, 'link'))
  // Without repositories, hidden folders, node_modules and the bare repository are left out, and
  // the link is again not followed.
  expect(await listProjectFiles(loose, [])).toEqual(['link', 'notes/main.md'])
})

test('fast typing asks git once', async () => {
  const { id } = await createFromPath(makeRepo({ 'main.ts': '' }).path)
  const bin = makeFolder()
  const journal = join(bin, 'journal')
  // Puts a script named git first in the PATH, which notes its arguments and then runs the real
  // one. The old PATH is written into the script, because with the new one it would find and start
  // itself again.
  writeFileSync(join(bin, 'git'), `#!/bin/sh\necho "$*" >> ${journal}\nPATH=${process.env['PATH']} exec git "$@"\n`)
  chmodSync(join(bin, 'git'), 0o755)
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`)
  // The three searches start together, before a listing can be ready, so they have to share one
  // that is under way.
  const answers = await Promise.all(['m', 'ma', 'mai'].map((query) => projects.searchFiles(id, query)))
  expect(answers).toEqual([['main.ts'], ['main.ts'], ['main.ts']])
  // A later search must still use the same listing, and a limit that is not a number must do no
  // harm.
  await projects.searchFiles(id, 'main', Number.NaN)
  vi.unstubAllEnvs()
  // Counts the listings across all four searches.
  expect(readFileSync(journal, 'utf8').match(/ls-files/g)).toHaveLength(1)
})
