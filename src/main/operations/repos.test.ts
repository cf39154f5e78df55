/*
 * Tests what the application does with the repositories of a project, on real folders and real git
 * checkouts: finding and listing them, reading their state, refusing paths that lead out, and
 * committing what was approved. Each test enters a project in the database and passes its id to
 * the operations. Where order matters, a gate holds git or a deploy command: a shell loop that
 * waits while a file named closed exists, until the test removes it.
 */
import { chmodSync, cpSync, existsSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { fakeGit } from '../../../tests/support/fakeGit.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../../../tests/support/repos.ts'
import { getProject, updateProject } from '../db/projects.ts'
import { listProjectFiles } from '../files/projectFiles.ts'
import { taskTargets } from '../git/repos.ts'
import { subscribe } from '../events.ts'
import { operationContext } from '../base/operationContext.ts'
import { inBackground, processTurn } from '../base/processTurns.ts'
import { assertRepoFile, executeRepoApproval, repos, resolveRepo, statusAll } from './repos.ts'

useDatabase()

/** A project folder with these registered repositories. */
function projectWith(path: string, registered: readonly string[]) {
  // Registers the paths without looking at the disk, so a test can also name a repository that
  // does not exist.
  const project = newProject(path)
  return updateProject(project.id, { settings: { ...project.settings, repos: registered } })
}

test('a project folder that can’t be read is not taken for an empty one', async () => {
  // Not in the folder of the tests, which nobody else may enter.
  const folder = mkdtempSync('/tmp/unreadable-')
  const { id } = newProject(folder)
  chmodSync(folder, 0)
  // Root may read everything.
  const isRoot = process.geteuid!() === 0
  if (isRoot) process.seteuid!(65_534)
  // allSettled never rejects, so the user is switched back and the folder removed whatever comes
  // out. A plain await could leave the later tests running as the other user.
  const asked = await Promise.allSettled([repos.list(id), listProjectFiles(folder, []), taskTargets(folder)])
  if (isRoot) process.seteuid!(0)
  rmSync(folder, { recursive: true })
  const refusal = expect.stringContaining(`The folder ${folder} can't be read.`) as string
  // The expectation is built from the results themselves, so each of the three has to be refused
  // with the same message.
  expect(asked).toMatchObject(asked.map(() => ({ status: 'rejected', reason: { message: refusal } })))
})

test('the list follows the disk, and is stored only when it has changed', async () => {
  const folder = makeFolder()
  makeEmptyRepo(join(folder, 'api'))
  const { id } = newProject(folder)
  let changes = 0
  const end = subscribe((event) => {
    if (event.type === 'projectChanged') changes++
  })
  expect((await repos.list(id)).map(({ path }) => path)).toEqual(['api'])
  await repos.list(id)
  // The first list found api and stored it. The second found the same and must not store or
  // announce it again.
  expect(changes).toBe(1)
  // web lies three levels down, so it takes a depth of 3 to find it.
  makeEmptyRepo(join(folder, 'deep/er/web'))
  expect((await repos.setScanDepth(id, 3)).settings).toMatchObject({ repos: ['api', 'deep/er/web'] })
  repos.setHidden(id, 'api', true)
  // Hiding twice must not enter the path twice, as the check of hiddenRepos below shows.
  repos.setHidden(id, 'api', true)
  expect((await repos.list(id)).map(({ path }) => path)).toEqual(['deep/er/web'])
  expect(getProject(id).settings.hiddenRepos).toEqual(['api'])
  expect(() => repos.setHidden(id, 'other', true)).toThrow('Unknown repository.')
  await expect(repos.setScanDepth(id, 2.5)).rejects.toThrow('Search depth must be a whole number from 1 to 5.')
  end()
})

test('neither a diff nor an agent waits until many repositories have been read', async () => {
  const one = makeRepo({ 'a.txt': 'a\n' })
  one.write({ 'a.txt': 'b\n' })
  const folder = makeFolder()
  const names = Array.from({ length: 60 }, (_, at) => `repo${at}`)
  for (const name of names) cpSync(one.path, join(folder, name), { recursive: true })
  const { id } = projectWith(folder, names)
  const gate = makeFolder({ closed: '' })
  const wait = `touch ${gate}/reached; while [ -e ${gate}/closed ]; do sleep 0.05; done`
  // Only calls with status in their arguments stop at the gate, after leaving the file reached as
  // a sign. All others go straight on to the real git.
  fakeGit(`case "$*" in *status*) ${wait};; esac; exec "$GIT" "$@"`)
  const list = repos.list(id)
  // From here on the list is known to be stuck in a status, so what follows really competes with
  // it.
  await vi.waitUntil(() => existsSync(join(gate, 'reached')), PATIENCE)
  // Both have to finish while the gate is still closed. If either queued behind the 60
  // repositories, this line would never get past.
  await Promise.all([repos.diff(id, 'repo59'), inBackground(processTurn)])
  rmSync(join(gate, 'closed'))
  // Sorted as text and not by number: repo10 comes before repo2.
  expect((await list).map(({ path, files }) => [path, files.length])).toEqual(names.toSorted().map((name) => [name, 1]))
})

test('many repositories are told as each would be by itself, whatever is wrong with some', async () => {
  const folder = makeFolder()
  const names = Array.from({ length: 20 }, (_, at) => `repo ${at}`)
  // Spaces in the folders and line breaks in the file names: output that was split at either would
  // give wrong paths.
  for (const name of names) makeEmptyRepo(join(folder, name)).write({ [`new\n${name}`]: '' })
  const [first, second, third, fourth] = names.map((name) => openRepo(join(folder, name)))
  first!.commit('First')
  first!.git('remote', 'add', 'origin', 'https://example.com/first.git')
  // Makes a staged rename, which git reports with two paths, the new and the old one, in place of
  // one.
  first!.git('mv', 'new\nrepo 0', '0')
  // Three kinds of damage, to .git itself, to its config and to its index. Each may spoil only the
  // answer for its own repository.
  second!.write({ '.git': null })
  third!.write({ '.git/config': '[broken' })
  fourth!.write({ '.git/index': 'broken' })
  const { id } = projectWith(folder, names)
  const found = await statusAll(id)
  // The common answer is measured against asking one by one, so errors have to agree as well, and
  // the order has to be that of the names.
  expect(found).toEqual(await Promise.all(names.map((name) => repos.status(id, name))))
  expect(found.map(({ error }) => error !== undefined).slice(0, 5)).toEqual([false, true, true, true, false])
  expect(found[0]).toMatchObject({ hasOrigin: true, files: [{ path: '0', origPath: 'new\nrepo 0' }] })
})

test('settings changed during a scan are kept', async () => {
  const folder = makeFolder()
  makeEmptyRepo(join(folder, 'api'))
  const { id, settings } = newProject(folder)
  // Not awaited, so the change of settings below happens while the scan is still under way.
  const scan = repos.rescan(id)
  updateProject(id, { settings: { ...settings, maxReviewRounds: 7 } })
  await scan
  // Both have to survive: the scan adds its repos to the settings as they are at the end, not to
  // the copy it started with.
  expect(getProject(id).settings).toMatchObject({ repos: ['api'], maxReviewRounds: 7 })
})

test('a scan that began before the depth was changed does not bring the old list back', async () => {
  const folder = makeFolder()
  makeEmptyRepo(join(folder, 'a/deep/api'))
  const { id } = newProject(folder)
  await repos.setScanDepth(id, 5)
  // The list starts with depth 5, where a/deep/api is found, and the depth drops to 1 meanwhile.
  // If the older scan had the last word, the repository would be back in the list.
  await Promise.all([repos.list(id), repos.setScanDepth(id, 1)])
  expect(getProject(id).settings).toMatchObject({ repoScanDepth: 1, repos: [] })
})

test('paths that lead out of the project or the repository are refused', () => {
  const outside = makeFolder({ 'secret.txt': 'x' })
  const folder = makeFolder({ 'in/file.txt': 'x' })
  symlinkSync(outside, join(folder, 'link'))
  symlinkSync(outside, join(folder, 'in/way'))
  // link is registered, yet leads out of the project. Being registered does not make up for that.
  const { id } = projectWith(folder, ['in', 'link', 'gone'])
  // A registered repository that is missing on disk still resolves to its path; only its place is
  // judged here.
  expect(resolveRepo(id, 'gone').abs).toBe(join(folder, 'gone'))
  expect(() => resolveRepo(id, 'link')).toThrow('Repository is outside the project folder.')
  expect(() => resolveRepo(id, '../x')).toThrow('Repository is outside the project folder.')
  expect(() => resolveRepo(id, 'unknown')).toThrow('Unknown repository.')
  // Must not throw: a file that does not exist yet is fine as long as its place is inside.
  assertRepoFile(id, 'in', 'new/file.txt')
  // way is a link to the outside, which counts even for a file that is not there yet. In git
  // ':(top)x' is no plain name but a pattern that starts at the top of the checkout.
  for (const file of ['way/secret.txt', 'way/new.txt', '../x', '/etc/passwd', ':(top)x']) {
    expect(() => assertRepoFile(id, 'in', file)).toThrow('File is outside the repository.')
  }
})

test('changes of one checkout wait for each other, however it is reached', async () => {
  const repo = makeRepo()
  const folder = makeFolder()
  symlinkSync(repo.path, join(folder, 'same'))
  // Two projects with different paths, one of them through a link, that end at the same checkout.
  const [direct, linked] = [projectWith(repo.path, ['.']), newProject(join(folder, 'same'))]
  updateProject(linked.id, { settings: { ...linked.settings, repos: ['.'] } })
  const gate = makeFolder({ closed: '' })
  // Counts the commits only after the gate has opened. A commit that had not waited would make it
  // 2.
  const deploy = `while [ -e ${gate}/closed ]; do sleep 0.05; done; git log --oneline | wc -l`
  updateProject(direct.id, { settings: { ...getProject(direct.id).settings, deployCommands: { '.': deploy } } })
  repo.write({ 'new.txt': 'x' })
  repo.git('add', '-A')
  const deployed = repos.deploy(direct.id, '.')
  // Started second, so it has to wait until the deployment is through, though it comes from the
  // other project.
  const committed = repos.commit(linked.id, '.', 'Second')
  // They take longer than a commit that does not wait.
  for (let read = 0; read < 10; read += 1) await repos.status(linked.id, '.')
  rmSync(join(gate, 'closed'))
  // Only the commit that makeRepo began with: the second one had not been made while the
  // deployment ran.
  expect((await deployed).message.trim()).toBe('1')
  expect((await committed).ok).toBe(true)
})

test('an approved commit takes exactly the approved files', async () => {
  const repo = makeRepo()
  const { id } = projectWith(repo.path, ['.'])
  repo.write({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' })
  const approve = (files: readonly string[]) =>
    executeRepoApproval(id, { kind: 'repo_commit', repo: '.', message: 'Approved', files }, () => undefined)
  // Staged by somebody else before the approval. It must neither slip into the commit nor lose its
  // place in the index.
  repo.git('add', 'b.txt')
  expect((await approve(['a.txt'])).ok).toBe(true)
  // Approving no files must not turn into a commit of whatever is staged, here b.txt.
  expect((await approve([])).ok).toBe(false)
  expect(repo.git('status', '--porcelain')).toBe('A  b.txt\n?? c.txt')
  expect(repo.git('show', '--name-only', '--format=%s', 'HEAD')).toBe('Approved\n\na.txt')

  // Git commits a merge as a whole.
  repo.git('reset', '--quiet')
  // commit-tree makes a child of HEAD with the same content, and merging it without committing
  // leaves the repository in the middle of a merge with no file changed.
  repo.git('merge', '--quiet', '--no-commit', '--no-ff', repo.git('commit-tree', '-p', 'HEAD', '-m', '', 'HEAD^{tree}'))
  repo.git('add', 'b.txt')
  // Leaving b.txt out is impossible during a merge, so the approval is refused rather than
  // widened.
  expect(await approve(['c.txt'])).toEqual({
    ok: false,
    message: 'Other staged paths are not included in this approval.',
  })
  // Now the approval covers all that is staged. c.txt is not staged yet, which is no obstacle.
  expect((await approve(['b.txt', 'c.txt'])).ok).toBe(true)
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('an approved commit that the project refuses leaves the index as it was', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
  const { id } = projectWith(repo.path, ['.'])
  // The hook fails whenever a.txt differs from HEAD in the index that is committed, so each commit
  // with a change to a.txt is refused.
  repo.write({ 'a.txt': 'staged\n', '.git/hooks/pre-commit': '#!/bin/sh\ngit diff --cached --quiet -- a.txt' })
  chmodSync(join(repo.path, '.git/hooks/pre-commit'), 0o755)
  repo.git('add', 'a.txt')
  // a.txt now has three versions: old in HEAD, staged in the index and new on disk. The commit
  // would take the last, so undoing it has to bring back the second.
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'new\n', 'c.txt': 'new\n' })
  const commit = (...files: string[]) =>
    executeRepoApproval(id, { kind: 'repo_commit', repo: '.', message: 'Approved', files }, () => undefined)
  expect((await commit('a.txt', 'c.txt')).ok).toBe(false)
  // MM means that the index differs from HEAD and the disk from the index. c.txt must be untracked
  // again, not left added.
  expect(repo.git('status', '--porcelain')).toBe('MM a.txt\n M b.txt\n?? c.txt')
  expect(repo.git('show', ':a.txt')).toBe('staged')
  repo.git('reset', '--quiet')
  expect((await commit('a.txt')).ok).toBe(false)
  // The hook lets this one pass, which shows that the refused try before it left nothing of a.txt
  // staged.
  expect((await commit('b.txt')).ok).toBe(true)
  expect(repo.git('status', '--porcelain')).toBe(' M a.txt\n?? c.txt')
})

test('what a hook tidies up in an approved commit is not left staged the other way round', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'log.txt': '' })
  const { id } = projectWith(repo.path, ['.'])
  // With strip git drops lines that begin with #, which would leave nothing of the message '# 1'.
  // The approved words have to be kept all the same.
  repo.git('config', 'commit.cleanup', 'strip')
  // Changes the approved file and adds one that was not in the approval, both while the commit is
  // being made.
  const hook = '#!/bin/sh\necho tidy > a.txt; echo a >> log.txt; git add a.txt log.txt'
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'b\n', '.git/hooks/pre-commit': hook })
  chmodSync(join(repo.path, '.git/hooks/pre-commit'), 0o755)
  repo.git('add', 'b.txt')
  const action = { kind: 'repo_commit', repo: '.', message: '# 1', files: ['a.txt'] } as const
  expect(await executeRepoApproval(id, action, () => undefined)).toMatchObject({ ok: true })
  expect(repo.git('show', '--format=%s', '--name-only')).toBe('# 1\n\na.txt\nlog.txt')
  // If the index kept the versions from before the hook, a.txt and log.txt would show up as staged
  // changes that undo the commit. Only b.txt, staged earlier, may remain.
  expect(repo.git('status', '--porcelain')).toBe('A  b.txt')
})

test('a caller that loses its right while it waits changes nothing', async () => {
  const repo = makeRepo()
  const { id } = projectWith(repo.path, ['.'])
  repo.write({ 'a.txt': 'a' })
  let allowed = true
  const authorize = (): void => {
    if (!allowed) throw new Error('revoked')
  }
  // The right is withdrawn in the callback, after the operation has begun. So asking authorize
  // only at the start would not be enough; it has to be asked again before the commit.
  const approval = operationContext.run({ authorize }, () =>
    executeRepoApproval(id, { kind: 'repo_commit', repo: '.', message: 'x', files: ['a.txt'] }, () => {
      allowed = false
    }),
  )
  await expect(approval).rejects.toThrow('revoked')
  // Still untracked: the file was not even staged on the way.
  expect(repo.git('status', '--porcelain')).toBe('?? a.txt')
})
