/*
 * Runs the scan, the choice of task targets, the descriptions and the status reading against
 * folders and git repositories set up on disk for each test. Where only the scan or a path check
 * matters, empty ".git" entries are enough; where git itself has to answer, a test builds a
 * repository and changes it step by step. Such steps depend on their order, since later
 * expectations read what earlier commands left behind. The origins that repos.ts remembers and the
 * process's environment and platform outlive a single call, so tests that touch them rely on a
 * strict sequence and put back what they replaced.
 */
import { chmodSync, mkdirSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ignoresCase, makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../../../tests/support/repos.ts'
import { isRepositoryRoot } from './run.ts'
import { describeRepos, nestedRepos, repoRoot, repositoryAround, repoStatus, scanRepos, taskTargets } from './repos.ts'

/** Any entry named ".git" marks a repository for the scan. */
function workspace(...repos: readonly string[]): string {
  // For "." the join gives plain ".git", which marks the workspace folder itself.
  return makeFolder(Object.fromEntries(repos.map((path) => [join(path, '.git'), ''])))
}

test('the scan finds repositories down to the depth, also inside others, and skips foreign ones', async () => {
  const folder = workspace('app', 'app/plugins/x', 'Zoo', 'a/b/c', '.hidden/r', 'node_modules/r', 'vendor/r', '.')
  // If links were followed, "link/c" would turn up at level 2, a second name for "a/b/c".
  symlinkSync(join(folder, 'a/b'), join(folder, 'link'))
  expect(await scanRepos(folder)).toEqual(['.', 'app', 'Zoo'])
  // The walk stops where the level equals the depth, which a fraction never does. Left at 2.7, the
  // scan would run on to "a/b/c" and "app/plugins/x" at level 3.
  expect(await scanRepos(folder, 2.7)).toEqual(['.', 'app', 'Zoo'])
  expect(await scanRepos(folder, 9)).toEqual(['.', 'a/b/c', 'app', 'app/plugins/x', 'Zoo'])
  // A folder that cannot be read counts as empty, so the scan gives no error here.
  expect(await scanRepos(join(folder, 'none'))).toEqual([])
})

test('a bare repository makes no checkout of its folder, its worktrees are some', async () => {
  const folder = makeFolder({ '.git': 'gitdir: ./.bare\n' })
  const bare = openRepo(join(folder, '.bare'))
  makeRepo().git('clone', '--quiet', '--bare', '.', bare.path)
  bare.git('worktree', 'add', '--quiet', '../main')
  // Without a branch of its own this worktree still has to count: the scan goes by the ".git"
  // entry, not by what is checked out.
  bare.git('worktree', 'add', '--quiet', '--detach', '../feature')
  expect(await scanRepos(folder)).toEqual(['feature', 'main'])
  expect(await taskTargets(folder)).toEqual({ kind: 'multi', repos: ['feature', 'main'] })
  expect(await Promise.all([folder, join(folder, 'main')].map(isRepositoryRoot))).toEqual([false, true])
})

test.runIf(ignoresCase)('on a Mac the scan names repositories as git does', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  // The name goes in as "u" with a combining diaeresis and has to come out as the single letter.
  // Compared as strings the two differ, so paths from the scan would not match those that git
  // prints.
  expect(await scanRepos(workspace('Mu\u0308ller/app'), 2)).toEqual(['M\u00fcller/app'])
  vi.restoreAllMocks()
})

test('tasks work in the project’s own repository, or else in the outermost ones that are shown', async () => {
  const folder = workspace('app', 'app/x', 'web')
  expect(await taskTargets(folder, { depth: 2 })).toEqual({ kind: 'multi', repos: ['app', 'web'] })
  // Inner repositories are dropped before hidden ones. The other way round, hiding "app" would
  // bring up "app/x" as a target.
  expect(await taskTargets(folder, { hidden: ['app'], depth: 2 })).toEqual({ kind: 'multi', repos: ['web'] })
  const repo = makeRepo({ 'app/.gitkeep': '' })
  makeEmptyRepo(join(repo.path, 'app'))
  expect(await taskTargets(repo.path)).toEqual({ kind: 'single', repo: '.' })
  // The prefix ends in a slash, which keeps "apple" from passing for something inside "app".
  expect(nestedRepos('app', ['.', 'app', 'app/x', 'apple'])).toEqual(['x'])
  expect(nestedRepos('.', ['.', 'app', 'app/x'])).toEqual(['app', 'app/x'])
})

test('a folder belongs to the repository further up that has files of it', async () => {
  const repo = makeRepo({ 'packages/ui/index.ts': '' })
  // Written but not committed: the folder lies below a checkout, yet HEAD lists nothing of it, so
  // that checkout does not count as its own.
  repo.write({ 'code/notes/today.md': '' })
  expect(await repositoryAround(join(repo.path, 'packages/ui'))).toBe(repo.path)
  for (const other of [join(repo.path, 'code/notes'), makeFolder()])
    expect(await repositoryAround(other)).toBe(undefined)
})

test('a task’s repository stays inside the project', () => {
  const folder = workspace('app')
  expect(repoRoot(folder, 'app')).toBe(join(folder, 'app'))
  // No binding means ".", and this workspace has a mark only in "app".
  expect(() => repoRoot(folder, null)).toThrow('the project folder is not a git repository')
  expect(() => repoRoot(folder, '@workspace')).toThrow('Workspace files have no git repository or worktree.')
  expect(() => repoRoot(folder, '../app')).toThrow('path must stay inside the project folder.')
})

test('repositories are described by manifest or README, with or without commits', async () => {
  const folder = makeFolder({
    'app/package.json': JSON.stringify({ description: ' ', name: 'the-app' }),
    'app/Dockerfile': '',
    'app/App.xcodeproj/x': '',
    'web/package.json': 'broken',
    'web/README.md': `# Web\n\n${'x'.repeat(300)}`,
  })
  const web = makeEmptyRepo(join(folder, 'web'))
  web.git('remote', 'add', 'origin', 'git@host:web')
  makeEmptyRepo(join(folder, 'app')).commit('First')
  expect(await describeRepos(folder, ['web', 'app'])).toEqual([
    {
      path: 'web',
      branch: 'main',
      origin: 'git@host:web',
      hasCommits: false,
      manifests: ['package.json'],
      description: `${'x'.repeat(199)}…`,
    },
    {
      path: 'app',
      branch: 'main',
      origin: null,
      hasCommits: true,
      manifests: ['package.json', 'Dockerfile', 'App.xcodeproj'],
      description: 'the-app',
    },
  ])
})

test('each of many repositories is told with its own origin', async () => {
  const folder = makeFolder()
  // Seventeen over eight groups makes three to a group, the sixth holding two and the last two
  // none. Every third repository lacks an origin, so each filled group begins with one; an answer
  // lost there would shift the others onto the wrong names.
  const names = Array.from({ length: 17 }, (_, at) => `repo ${at}`)
  const expected = names.map((name, at) => (at % 3 === 0 ? null : `git@host:${name}`))
  for (const [at, name] of names.entries()) {
    const { git } = makeEmptyRepo(join(folder, name))
    if (expected[at]) git('remote', 'add', 'origin', expected[at])
  }
  expect((await describeRepos(folder, names)).map(({ origin }) => origin)).toEqual(expected)
})

test('a git that could not answer is asked for the origin again, one that answered is not', async () => {
  const repo = makeRepo()
  const origin = async (): Promise<string | null | undefined> => (await describeRepos(repo.path, ['.']))[0]?.origin
  // Status 128 is neither success nor the 2 that stands for a missing remote, so it must not be
  // remembered as "no origin".
  const broken = makeFolder({ git: '#!/bin/sh\nexit 128\n' })
  chmodSync(join(broken, 'git'), 0o755)
  const withoutGit = async (): Promise<string | null | undefined> => {
    vi.stubEnv('PATH', `${broken}:${process.env['PATH']}`)
    // The stub has to stay until the answer is there, as git is started only along the way.
    return origin().finally(() => vi.unstubAllEnvs())
  }
  repo.git('remote', 'add', 'origin', 'git@host:app')
  expect(await withoutGit()).toBeNull()
  expect(await origin()).toBe('git@host:app')
  // The broken git is not asked: the config file has kept its size and time, so the remembered
  // address holds.
  expect(await withoutGit()).toBe('git@host:app')
  // This rewrites the config file, and the changed state makes the remembered address void.
  repo.git('remote', 'remove', 'origin')
  expect(await origin()).toBeNull()
})

test('nothing counts as pushed to a branch that the server does not have', async () => {
  const clone = openRepo(makeFolder())
  clone.git('clone', '--quiet', makeEmptyRepo().path, '.')
  // Git names the upstream here but gives no counts of commits ahead and behind, and without those
  // the upstream is told as null.
  clone.commit('First')
  expect(await repoStatus(clone.path)).toMatchObject({ upstream: null, hasOrigin: true })
})

test('the status tells every kind of change and leaves nested repositories out', async () => {
  const repo = makeRepo({ 'old name': '1\n2\n3\n', both: '1\n', é: '1', gone: '1' })
  repo.git('checkout', '--quiet', '-b', 'side')
  repo.commit('Side', { both: '2\n' })
  repo.git('checkout', '--quiet', 'main')
  repo.commit('Main', { both: '3\n' })
  repo.git('branch', '--set-upstream-to=side')
  // The merge has to fail: both sides changed the same line, which leaves the conflict and the
  // open merge expected below.
  expect(() => repo.git('merge', 'side')).toThrow()
  repo.git('mv', 'old name', 'new name')
  repo.write({ é: '2', gone: null, 'd/new é': '', '.kivo/x': '' })
  for (const path of ['nested', 'unknown']) makeEmptyRepo(join(repo.path, path))
  openRepo(join(repo.path, 'nested')).write({ file: '' })

  // The fingerprint hangs on file times, so it is taken out before the exact comparison.
  const { files, contents: _contents, ...status } = await repoStatus(repo.path, 'web/app', ['nested'])
  expect(status).toEqual({
    merging: true,
    path: 'web/app',
    absPath: repo.path,
    name: 'app',
    branch: 'main',
    detached: false,
    upstream: 'side',
    ahead: 1,
    behind: 1,
    hasCommits: true,
    hasOrigin: false,
  })
  const flags = files.map((file) =>
    [
      `${file.index}${file.worktree} ${file.path}`,
      file.origPath && `from ${file.origPath}`,
      file.staged && 'staged',
      file.unstaged && 'unstaged',
      file.untracked && 'untracked',
      file.conflicted && 'conflicted',
    ].filter(Boolean),
  )
  // Git's own order is kept: changed entries, then unmerged, then untracked ones. A conflicted
  // file never counts as staged, though its index letter is not a dot.
  expect(flags).toEqual([
    ['.D gone', 'unstaged'],
    ['R. new name', 'from old name', 'staged'],
    ['.M é', 'unstaged'],
    ['UU both', 'unstaged', 'conflicted'],
    ['.? d/new é', 'unstaged', 'untracked'],
    ['.? unknown/', 'unstaged', 'untracked'],
  ])
})

test('the status tells when a diff has to be read again', async () => {
  const repo = makeRepo({ a: '1' })
  const contents = async (): Promise<string | undefined> => (await repoStatus(repo.path)).contents
  const seen = [await contents()]
  const changes = [{ a: '2' }, { a: '3' }, { new: '1' }, { new: '2' }]
  // From "2" to "3" both git's answer and the size stay the same; only the file's times tell the
  // two apart. The index serves as a distinct time in seconds.
  for (const [second, files] of changes.entries()) {
    repo.write(files)
    // Some systems count the time in steps that are longer than a quick machine takes for two changes.
    for (const name of Object.keys(files)) utimesSync(join(repo.path, name), second, second)
    seen.push(await contents())
  }
  repo.git('add', '-A')
  seen.push(await contents())
  // One reading at the start, one after each of the four changes and one after staging: six, all
  // different.
  expect(new Set(seen).size).toBe(changes.length + 2)
  expect(await contents()).toBe(seen.at(-1))
})

test('the status of a fresh, a detached and a missing repository', async () => {
  const fresh = makeEmptyRepo()
  expect(await repoStatus(fresh.path)).toMatchObject({ branch: 'main', hasCommits: false, detached: false, files: [] })
  fresh.commit('First')
  fresh.git('checkout', '--quiet', '--detach')
  expect(await repoStatus(fresh.path)).toMatchObject({ branch: null, hasCommits: true, detached: true })
  // Git would answer in here for the repository above, but only a root is accepted.
  mkdirSync(join(fresh.path, 'sub'))
  expect(await repoStatus(join(fresh.path, 'sub'))).toMatchObject({
    error: 'Not a git repository (anymore).',
    files: [],
  })
})
