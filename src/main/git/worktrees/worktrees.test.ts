import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { beforeAll, describe, expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo, type TestRepo } from '../../../../tests/support/repos.ts'
import { unattendedHooks } from '../hooks/folder.ts'
import { git } from '../run.ts'
import { commitAll, withTempIndex } from '../commitAll.ts'
import { removeWorktree } from './remove.ts'
import { assertWorktree, validateWorktree } from './validate.ts'
import { withWorktreeLock } from './lock.ts'
import { createWorktree, slugify } from './worktrees.ts'

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

/** A repository with the worktree of one task. */
async function taskIn(repo: TestRepo, id = 'task1'): Promise<{ readonly tree: TestRepo; readonly branch: string }> {
  const { path, branch } = await createWorktree(repo.path, id, 'Add dark mode!')
  return { tree: openRepo(path), branch }
}

test.each([
  ['Add dark mode!', 'add-dark-mode'],
  ['Café au lait', 'cafe-au-lait'],
  ['a - b__c', 'a---b-c'],
  ['設定', 'task'],
  [`${'x'.repeat(39)} yz`, 'x'.repeat(39)],
])('%j makes the slug %s', (title, slug) => {
  expect(slugify(title)).toBe(slug)
})

describe('creation', () => {
  test('makes a worktree on a branch of its own, out of git’s sight, and reuses it', async () => {
    const repo = makeRepo({ '.gitignore': '*\n!*/\n!*.ts\n' })
    writeFileSync(join(repo.path, '.git/info/exclude'), 'mine')
    const { tree, branch } = await taskIn(repo, 'ABCDEFG')
    expect(tree.path).toBe(join(repo.path, '.kivo/worktrees/ABCDEFG'))
    expect(branch).toBe('kivo/add-dark-mode-abcde')
    expect(await createWorktree(repo.path, 'ABCDEFG', '', { path: tree.path, branch })).toEqual({
      path: tree.path,
      branch,
    })
    expect(readFileSync(join(repo.path, '.git/info/exclude'), 'utf8')).toBe('mine\n.kivo/\n')
    expect(repo.git('status', '--porcelain')).toBe('')
  })

  test('restores a worktree deleted by hand and leaves one on an unmounted disk registered', async () => {
    const repo = makeRepo()
    const { tree, branch } = await taskIn(repo)
    const mounted = join(makeFolder(), 'other')
    repo.git('worktree', 'add', '--quiet', '--detach', mounted)
    renameSync(mounted, `${mounted}-away`)
    tree.commit('Work', { 'new.txt': '1' })
    renameSync(tree.path, `${tree.path}-gone`)
    // As git's own housekeeping leaves the branches.
    repo.git('pack-refs', '--all')
    await createWorktree(repo.path, 'task1', '', { path: tree.path, branch })
    expect(tree.read('new.txt')).toBe('1')
    expect(repo.git('worktree', 'list')).toContain(mounted)

    await removeWorktree(repo.path, tree.path, branch, true)
    const wayOut = `saved branch ${branch} is missing as well, as in an older copy of the project folder. Choose "Discard`
    await expect(createWorktree(repo.path, 'task1', '', { path: tree.path, branch })).rejects.toThrow(wayOut)
    await expect(assertWorktree(repo.path, tree.path, branch)).rejects.toThrow(wayOut)
  })

  test('makes a worktree anew whose making was cut short', async () => {
    const repo = makeRepo({ 'a.txt': 'a', 'b.txt': 'b' })
    const { tree } = await taskIn(repo)
    tree.write({ 'b.txt': null })
    writeFileSync(join(repo.path, '.git/worktrees/task1/locked'), 'initializing')
    await taskIn(repo)
    expect(tree.read('b.txt')).toBe('b')
  })

  test.each([
    ['runs the user’s hooks and outlives one that fails', '.git/hooks', ''],
    ['runs no hooks among the project’s files, where agents write', 'hooks', null],
  ])('%s', async (_what, folder, ran) => {
    const repo = makeRepo({ 'hooks/a': '' })
    repo.git('config', 'core.hooksPath', folder)
    repo.write({ [`${folder}/post-checkout`]: '#!/bin/sh\ntouch ran\nexit 1\n' })
    chmodSync(join(repo.path, folder, 'post-checkout'), 0o755)
    const { tree } = await taskIn(repo)
    expect(tree.read('ran')).toBe(ran)
  })

  test('finds the same hooks from each checkout of a repository', async () => {
    const [repo, beside] = [makeRepo(), join(makeFolder(), 'beside')]
    repo.git('worktree', 'add', '--quiet', '--detach', beside)
    const hooks = await unattendedHooks(repo.path)
    expect(await unattendedHooks(beside)).toEqual(hooks)
  })

  test('works in a checkout whose .git is a file', async () => {
    const [repo, gitDir] = [makeRepo(), join(makeFolder(), 'store')]
    repo.git('init', '--quiet', '--separate-git-dir', gitDir)
    await taskIn(repo)
    expect(repo.git('status', '--porcelain')).toBe('')
  })

  test('says what to do about a branch that leaves no room for those of tasks', async () => {
    const repo = makeRepo()
    repo.git('branch', 'kivo')
    await expect(taskIn(repo)).rejects.toThrow('`git branch -m kivo my-kivo`')
    repo.git('branch', '-m', 'kivo', 'my-kivo')
    await taskIn(repo)
    await taskIn(repo, 'task2')
  })

  test('says where else the task’s branch is checked out', async () => {
    const repo = makeRepo()
    const { branch } = await taskIn(repo)
    await removeWorktree(repo.path, join(repo.path, '.kivo/worktrees/task1'), branch, false)
    repo.git('checkout', '--quiet', branch)
    await expect(taskIn(repo)).rejects.toThrow(`${branch} is checked out in ${repo.path}. Check out another one there`)
  })
})

test('validation tells what is wrong with a folder', async () => {
  const repo = makeRepo()
  const { tree, branch } = await taskIn(repo)
  const foreign = (await taskIn(makeRepo())).tree
  mkdirSync(join(repo.path, 'plain'))
  const detached = join(makeFolder(), 'detached')
  repo.git('worktree', 'add', '--quiet', '--detach', detached)
  const link = join(makeFolder(), 'link')
  symlinkSync(tree.path, link)
  const fault = async (main: string, path: string, expected?: string): Promise<string> => {
    const result = await validateWorktree(main, path, expected)
    return result.ok ? result.branch : result.reason
  }
  expect(await fault(repo.path, link, branch)).toBe(branch)
  expect(await fault(repo.path, tree.path, 'other')).toBe('branch-mismatch')
  expect(await fault(repo.path, detached)).toBe('branch-mismatch')
  expect(await fault(repo.path, foreign.path)).toBe('foreign-repo')
  expect(await fault(repo.path, join(repo.path, 'plain'))).toBe('not-a-worktree')
  expect(await fault(repo.path, repo.path)).toBe('not-a-worktree')
  expect(await fault(repo.path, join(repo.path, 'none'))).toBe('missing')
  expect(await fault(join(repo.path, 'plain'), tree.path)).toBe('repo-missing')
})

describe('committing', () => {
  test('takes everything, without hooks, key or e-mail address', async () => {
    const repo = makeRepo()
    const { tree } = await taskIn(repo)
    repo.git('config', 'commit.gpgSign', 'true')
    repo.git('config', 'core.hooksPath', 'hooks')
    repo.git('config', 'core.autocrlf', 'input')
    repo.git('config', 'core.safecrlf', 'true')
    tree.write({ 'windows.txt': '1\r\n' })
    const ran = join(makeFolder(), 'ran')
    for (const hook of ['hooks/prepare-commit-msg', 'hooks/post-index-change']) {
      tree.write({ [hook]: `#!/bin/sh\ntouch ${ran}\nexit 1\n`, 'é.txt': '1' })
      chmodSync(join(tree.path, hook), 0o755)
    }
    await withTempIndex(tree.path, () => Promise.resolve())
    expect(await commitAll(tree.path, 'kivo: work')).toBe(true)
    expect(existsSync(ran)).toBe(false)
    expect(await commitAll(tree.path, 'kivo: nothing')).toBe(false)
    tree.write({ 'undone.txt': 'staged\n' })
    tree.git('add', 'undone.txt')
    tree.write({ 'undone.txt': null })
    expect(await commitAll(tree.path, 'kivo: undone')).toBe(false)
    expect(tree.git('log', '--format=%s', '-1')).toBe('kivo: work')
    expect(tree.git('status', '--porcelain')).toBe('')
  })

  test('refuses a merge with conflict markers and concludes a resolved one', async () => {
    const repo = makeRepo({ 'a.txt': '1\n' })
    const { tree } = await taskIn(repo)
    tree.commit('Theirs', { 'a.txt': '2\n' })
    repo.commit('Ours', { 'a.txt': '3\n' })
    expect(() => tree.git('merge', 'main')).toThrow()
    await expect(commitAll(tree.path, 'merge')).rejects.toMatchObject({ files: ['a.txt'] })
    expect(tree.git('status', '--porcelain')).toBe('UU a.txt')
    tree.write({ 'a.txt': '2\n' })
    expect(await commitAll(tree.path, 'merge')).toBe(true)
    expect(tree.git('rev-list', '--parents', '-1', 'HEAD').split(' ')).toHaveLength(3)
  })

  test.each([true, false])('refuses a repository made inside the worktree (with a commit: %s)', async (committed) => {
    const { tree } = await taskIn(makeRepo())
    const inner = openRepo(join(tree.path, 'sub/app'))
    tree.write({ 'sub/app/a.txt': '1' })
    inner.git('init', '--quiet')
    if (committed) inner.commit('First')
    await expect(commitAll(tree.path, 'work')).rejects.toThrow('sub/app/ is a git repository of its own')
    expect(tree.git('diff', '--cached', '--name-only')).toBe('')
  })
})

test('a temporary index holds everything and leaves index and repository alone', async () => {
  const { tree } = await taskIn(makeRepo({ 'a.txt': '1\n' }))
  tree.write({ 'a.txt': '2\n', 'new.txt': '' })
  const state = (): string => tree.git('status', '--porcelain') + tree.git('count-objects')
  const before = state()
  const names = await withTempIndex(tree.path, (env) => git(tree.path, ['diff', '--cached', '--name-only'], { env }))
  expect(names).toBe('a.txt\nnew.txt\n')
  expect(state()).toBe(before)
})

test('a temporary index of a worktree that has come to rest shows each later edit', async () => {
  const { tree } = await taskIn(makeRepo({ a: '1\n', b: '1\n' }))
  const changed = (): Promise<string> =>
    withTempIndex(tree.path, (env) => git(tree.path, ['diff', '--cached', '--name-only'], { env }))
  await delay(1100)
  expect(await changed()).toBe('')
  tree.write({ a: '2\n' })
  expect(await changed()).toBe('a\n')
  tree.git('add', 'a')
  tree.write({ a: '1\n', b: '2\n' })
  expect(await changed()).toBe('b\n')
})

test('a temporary index hides no edit that git knows only by its time', async () => {
  const repo = makeRepo({ a: '1' })
  const { tree } = await taskIn(repo)
  repo.git('config', 'core.trustctime', 'false')
  const writeAtOnce = (text: string): void => {
    tree.write({ a: text })
    utimesSync(join(tree.path, 'a'), 1e9, 1e9)
  }
  writeAtOnce('1')
  tree.git('update-index', '--refresh')
  writeAtOnce('2')
  utimesSync(tree.git('rev-parse', '--git-path', 'index'), 1e9, 1e9)
  const names = await withTempIndex(tree.path, (env) => git(tree.path, ['diff', '--cached', '--name-only'], { env }))
  expect(names).toBe('a\n')
})

describe('removal', () => {
  test('during a commit never touches the main checkout', async () => {
    const files = Object.fromEntries(Array.from({ length: 3000 }, (_, n) => [`d${n % 50}/${n}.txt`, `${n}\n`]))
    const repo = makeRepo(files)
    const { tree, branch } = await taskIn(repo)
    tree.write(Object.fromEntries(Object.keys(files).map((path) => [path, 'changed\n'])))
    repo.write({ 'd0/0.txt': 'the user’s own', 'own.txt': '1' })
    const state = (): string => repo.git('log', '--format=%H') + repo.git('status', '--porcelain')
    const before = state()
    await Promise.all([
      commitAll(tree.path, 'kivo: late'),
      removeWorktree(repo.path, tree.path, branch, true),
      commitAll(tree.path, 'kivo: too late').catch(() => undefined),
    ])
    expect(state()).toBe(before)
    expect(existsSync(tree.path)).toBe(false)
    expect(repo.git('branch', '--list', 'kivo/*')).toBe('')
  })

  test.each(['repo', 'a:b'])('git answers for no main checkout %s when a worktree has lost its .git', async (name) => {
    const repo = makeEmptyRepo(join(makeFolder(), name))
    repo.commit('First')
    const { tree } = await taskIn(repo)
    tree.write({ '.git': null })
    await expect(git(tree.path, ['add', '-A'])).rejects.toThrow('is no worktree of')
  })

  test('waits for no deletion, and the task starts again meanwhile', async () => {
    const repo = makeRepo()
    const { tree, branch } = await taskIn(repo)
    tree.write({ 'node_modules/x/x.js': '' })
    const tools = makeFolder({
      find: '#!/bin/sh\nuntil [ -e "$0.on" ]; do sleep 0.05; done\nexec /usr/bin/find "$@"\n',
    })
    chmodSync(join(tools, 'find'), 0o755)
    vi.stubEnv('PATH', `${tools}:${process.env['PATH']}`)
    await removeWorktree(repo.path, tree.path, branch, true)
    const again = await taskIn(repo)
    const present = (): readonly string[] => readdirSync(join(repo.path, '.kivo/worktrees')).sort()
    expect(present()).toEqual([expect.stringMatching(/^\.removed-task1-/), 'task1'])
    writeFileSync(join(tools, 'find.on'), '')
    await vi.waitFor(() => expect(present()).toEqual(['task1']), PATIENCE)
    expect(again.tree.read('README.md')).toBe('A repository\n')
    vi.unstubAllEnvs()
  })

  test('succeeds while a process still writes there, and the task starts again', async () => {
    const repo = makeRepo()
    const { tree, branch } = await taskIn(repo)
    const write = 'i=0; echo; while [ $i -lt 20000 ]; do i=$((i+1)); mkdir -p "$PWD/out"; : > f$i || exit; done'
    const writer = spawn('sh', ['-c', write], { cwd: tree.path, stdio: ['ignore', 'pipe', 'ignore'] })
    // Not before what it has started, which would put the folder back.
    const writerEnded = once(writer, 'close')
    await once(writer.stdout, 'data')
    await removeWorktree(repo.path, tree.path, branch, true)
    writer.kill()
    await writerEnded
    expect((await taskIn(repo)).tree.read('README.md')).toBe('A repository\n')
    await vi.waitFor(() => expect(readdirSync(join(repo.path, '.kivo/worktrees'))).toEqual(['task1']), PATIENCE)
  })
})

test('the worktree lock is one queue for all names of a worktree, open only to its holder', async () => {
  const { tree } = await taskIn(makeRepo())
  const link = join(makeFolder(), 'link')
  symlinkSync(tree.path, link)
  const order: string[] = []
  const [released, release] = signal()
  const [queued, queue] = signal()
  let stray: Promise<unknown> | undefined
  const first = withWorktreeLock(tree.path, async () => {
    await withWorktreeLock(link, () => order.push('again'))
    // Outlives the hold, so it has to queue like anybody else.
    stray = released.then(() => {
      const turn = withWorktreeLock(link, () => order.push('stray'))
      queue()
      return turn
    })
    order.push('first')
    throw new Error('failed')
  })
  const second = withWorktreeLock(link, async () => {
    await queued
    order.push('second')
  })
  await expect(first).rejects.toThrow('failed')
  release()
  await second
  await stray
  expect(order).toEqual(['again', 'first', 'second', 'stray'])
})

function signal(): readonly [Promise<void>, () => void] {
  let send = (): void => undefined
  const arrived = new Promise<void>((resolve) => (send = resolve))
  return [arrived, () => send()]
}
