/*
 * Lands small tasks in real repositories with line-end rules, hooks, submodules or filters, and
 * checks what arrives in the main checkout. Fixtures first bring that checkout into an awkward
 * state; `land` then makes a worktree, edits it, takes the diff and squashes the task in. The last
 * test lands nothing: it counts how often git sends a touched file through its filter.
 */
import { readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { makeFolder, makeRepo, openRepo, type TestRepo } from '../../../tests/support/repos.ts'
import { pendingChanges } from './conflicts.ts'
import { applyToMain } from './landing/landing.ts'
import { repoStatus } from './repos.ts'
import { fullDiff } from './taskDiff.ts'
import { createWorktree } from './worktrees/worktrees.ts'

// What people's repositories hold beside their code.

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

const OWN = 'own.txt'
/** Committed before its folder was ignored. */
const IGNORED = 'logs/own.txt'

/** Lands a task that changes these files, and gives what it has brought. */
async function land(
  repo: TestRepo,
  files: Readonly<Record<string, string>>,
  work?: (tree: TestRepo) => void,
): Promise<{ readonly diff: string; readonly brought: unknown }> {
  const { path, branch } = await createWorktree(repo.path, 'task1', 'Work')
  const tree = openRepo(path)
  // Runs before the task's files are written, because a `git checkout -- .` in here could undo
  // them.
  work?.(tree)
  tree.write(files)
  const diff = await fullDiff(repo.path, path)
  const task = { repo: repo.path, worktree: path, branch, title: 'Work', taskId: 'task1' }
  const result = await applyToMain({ ...task, strategy: 'squash' })
  // A refused landing comes back as the result itself, so that a test can match its message.
  const brought = result.ok ? repo.git('show', '--format=', '--name-only').split('\n') : result
  return { diff, brought }
}

/** Git looks into files that may have changed. */
function touch({ path }: TestRepo): void {
  // A time long past differs from the one in the index, so git has to compare the contents again.
  for (const name of ['a.php', 'b.php']) utimesSync(join(path, name), 1e9, 1e9)
}

/** Files that were committed before a rule for their line ends: git shows them as changed in every fresh checkout. */
function withLateRule(): TestRepo {
  const repo = makeRepo({ 'a.php': '1\r\n2\r\n', 'b.php': '1\r\n2\r\n', [OWN]: '1', [IGNORED]: '1' })
  repo.write({ '.gitattributes': '*.php text eol=lf\n', '.gitignore': 'logs\n' })
  // Only the two rule files are staged: adding the PHP files too would store them with the new
  // line ends, and nothing would show as changed.
  repo.git('add', '.gitattributes', '.gitignore')
  repo.git('commit', '--quiet', '-m', 'Rule')
  touch(repo)
  expect(repo.git('status', '--short')).toBe(' M a.php\n M b.php')
  return repo
}

test.each([OWN, IGNORED])(
  'a file that git would store in another form today is no change, neither of the task nor of the user, beside %s',
  async (own) => {
    const repo = withLateRule()
    const { diff, brought } = await land(repo, { [own]: '2' }, touch)
    expect([brought, diff]).toEqual([[own], expect.not.stringContaining('a.php') as string])
  },
)

test('and a task may change it', async () => {
  const repo = withLateRule()
  const { brought } = await land(repo, { 'a.php': '1\n3\n' })
  // `b.php` still shows as changed, so the landing has left the file alone that the task didn't
  // touch.
  expect([brought, repo.read('a.php'), repo.git('status', '--short')]).toEqual([['a.php'], '1\n3\n', ' M b.php'])
})

test('hooks that are hidden from git beside the code stay out of a task', async () => {
  const repo = makeRepo({ [OWN]: '1' })
  // Git resolves a relative path in each checkout, so the worktree has a hooks folder of its own
  // at the same place.
  repo.git('config', 'core.hooksPath', '.hooks/_')
  repo.write({ '.hooks/_/.gitignore': '*', '.hooks/_/post-merge': 'mine' })
  const { brought } = await land(repo, { [OWN]: '2' }, (tree) => tree.write({ '.hooks/_/post-merge': 'another' }))
  expect([brought, repo.read('.hooks/_/post-merge')]).toEqual([[OWN], 'mine'])
})

/** A repository with the submodule "lib", and the one that this comes from. */
function withSubmodule(): readonly [TestRepo, TestRepo] {
  const repo = makeRepo({ [OWN]: '1' })
  const origin = makeRepo({ f: '1' })
  // Git refuses by default to clone a submodule from a local path.
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', origin.path, 'lib')
  repo.commit('Submodule')
  return [repo, origin]
}

test('a task lands although "git checkout" has broken its empty submodules', async () => {
  const [repo] = withSubmodule()
  repo.git('config', 'submodule.recurse', 'true')
  const restore = (tree: TestRepo): void => {
    tree.write({ [OWN]: 'draft' })
    // With `submodule.recurse`, the checkout also enters `lib`, which is empty in a fresh
    // worktree, and fails there.
    expect(() => tree.git('checkout', '--', '.')).toThrow('not a git repository')
  }
  expect(await land(repo, { [OWN]: '2' }, restore)).toMatchObject({ brought: [OWN] })
})

test('a submodule that was not updated since a pull is in the way only of tasks that move it too', async () => {
  const [repo, origin] = withSubmodule()
  const lib = openRepo(join(repo.path, 'lib'))
  const older = lib.git('rev-parse', 'HEAD')
  const newer = origin.commit('Further', { f: '2' })
  lib.git('fetch', '--quiet')
  lib.git('checkout', '--quiet', newer)
  repo.commit('Move it on')
  // Main now records `newer` while its `lib` stands at `older`, as after a pull without an update
  // of the submodule.
  lib.git('checkout', '--quiet', older)
  expect(await land(repo, { [OWN]: '2' })).toMatchObject({ brought: [OWN] })

  // Mode 160000 is a submodule's entry. Writing it straight to the index moves `lib` without a
  // checkout of it in the worktree.
  const { brought } = await land(repo, {}, (tree) => tree.git('update-index', '--cacheinfo', `160000,${older},lib`))
  expect(brought).toMatchObject({ message: expect.stringContaining('git submodule update') as string })
})

test('a large file that a program has touched is not read at every look', async () => {
  const read = join(makeFolder(), 'read')
  const repo = makeRepo({ '.gitattributes': '*.png filter=large\n', 'a.png': '1' })
  // Each run leaves one empty line in `read`, and 0.4 seconds exceed the 300 ms after which a look
  // counts as slow. `cat` passes the content on unchanged.
  repo.git('config', 'filter.large.clean', `echo >> ${read}; sleep 0.4; cat`)
  const tree = openRepo((await createWorktree(repo.path, 'task1', 'Work')).path)
  const touch = ({ path }: TestRepo): void => utimesSync(join(path, 'a.png'), 1e9, 1e9)
  const looks = [
    [repo, () => repoStatus(repo.path)],
    [tree, () => pendingChanges(tree.path)],
  ] as const
  for (const [checkout, look] of looks) {
    touch(checkout)
    // Forgets the runs that came before these looks.
    writeFileSync(read, '')
    for (const _ of [1, 2, 3, 4]) await look()
    // Four looks, two reads: the first is slow, the second reads again but keeps what git learned,
    // and the others find the file known.
    expect(readFileSync(read, 'utf8')).toBe('\n\n')
  }
  touch(repo)
  repo.write({ '.git/index.lock': 'of another git' })
  expect(await repoStatus(repo.path)).toMatchObject({ files: [] })
  // A look must get by with another git's lock in place and leave it there.
  expect(repo.read('.git/index.lock')).toBe('of another git')
})
