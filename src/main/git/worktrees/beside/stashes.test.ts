import { once } from 'node:events'
import { watch } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fakeGit } from '../../../../../tests/support/fakeGit.ts'
import { makeFolder, makeRepo, makeWorktree, type TestRepo } from '../../../../../tests/support/repos.ts'
import { watchStashes } from './stashes.ts'

process.env['KIVO_USER_DATA'] = makeFolder()

const LINES = Array.from({ length: 20 }, (_, line) => `${line}\n`).join('')

const usersEdit = (repo: TestRepo): void => repo.write({ 'a.txt': `user\n${LINES}`, 'users.txt': 'user\n' })

/** The list as it is known to whoever watches it. */
async function noticed(repo: TestRepo, change: () => void): Promise<void> {
  const watcher = watch(join(repo.path, '.git/logs/refs'))
  const noticing = once(watcher, 'change')
  change()
  await noticing
  watcher.close()
}

/** Every usual way to look whether a test has failed before, beside a user who stashes too. */
test.each<[string, (user: TestRepo, worker: TestRepo) => void | Promise<void>, boolean]>([
  [
    'a worker that had only added files',
    (_, worker) => {
      worker.git('checkout', '--', 'a.txt')
      worker.git('stash')
      worker.git('stash', 'pop')
      worker.write({ 'a.txt': `${LINES}worker\n` })
    },
    true,
  ],
  [
    'a worker that unpacks and drops in two steps, from a branch of its own',
    (_, worker) => {
      worker.git('checkout', '--quiet', '-b', 'mine')
      worker.git('stash')
      worker.git('stash', 'pop')
      worker.git('checkout', '--', 'a.txt')
      worker.git('stash', 'apply')
      worker.git('stash', 'drop')
      worker.write({ 'a.txt': `user\n${LINES}worker\n` })
    },
    true,
  ],
  [
    'a worker during whose tests the user stashes',
    async (user, worker) => {
      user.git('stash', 'pop')
      worker.git('stash', '-u')
      await noticed(user, () => user.git('stash', '-u'))
      worker.git('stash', 'pop')
    },
    true,
  ],
  [
    'a worker that has taken the user’s stash and then stashes again',
    async (user, worker) => {
      user.git('stash', 'pop')
      worker.git('stash', '-u')
      await noticed(user, () => user.git('stash', '-u'))
      worker.git('stash', 'pop')
      await noticed(user, () => worker.git('stash', '-u'))
      worker.git('stash', 'pop')
    },
    true,
  ],
  [
    'a worker during whose tests the user unpacks its stash',
    async (user, worker) => {
      await noticed(user, () => worker.git('stash', '-u'))
      user.git('stash', 'pop')
      worker.git('stash', 'pop')
    },
    true,
  ],
  [
    'a worker whose commits are copied into the list first, under a name of that tool',
    async (user, worker) => {
      user.git('stash', 'pop')
      worker.git('add', '-A')
      await noticed(user, () => worker.git('stash', 'store', '-m', 'Backup', worker.git('stash', 'create')))
      worker.git('commit', '--quiet', '-m', 'Task')
      worker.git('stash', 'drop')
    },
    false,
  ],
  [
    'a worker that stashes nothing while the user unpacks theirs',
    (user) => {
      user.git('stash', 'pop')
    },
    false,
  ],
])('%s ends with its own changes, and so does the user', async (_, meanwhile, stashed) => {
  const user = makeRepo({ 'a.txt': LINES })
  const worker = makeWorktree(user)
  usersEdit(user)
  user.git('stash', '-u')
  const sendBack = await watchStashes(worker.path)
  worker.write({ 'a.txt': `${LINES}worker\n`, 'workers.txt': 'worker\n' })
  await meanwhile(user, worker)
  const notes = await sendBack()

  expect([worker.read('a.txt'), worker.read('workers.txt'), worker.read('users.txt')]).toEqual([
    `${LINES}worker\n`,
    'worker\n',
    null,
  ])
  expect(notes.length > 0).toBe(stashed)
  const subjects = user.git('stash', 'list', '--format=%gs')
  expect(subjects).toMatch(stashed ? /^WIP on main: .*$/ : /^$/)
  if (!stashed) return
  user.git('checkout', '--', '.')
  user.git('clean', '-fdq')
  user.git('stash', 'pop')
  expect([user.read('a.txt'), user.read('users.txt')]).toEqual([`user\n${LINES}`, 'user\n'])
})

test.each(['the user', 'another worker'])(
  'a worker keeps a change that %s has made, too, and stashed for a while',
  async (who) => {
    const user = makeRepo({ 'packages.lock': 'old\n' })
    const worker = makeWorktree(user)
    const owner = who === 'the user' ? user : makeWorktree(user, 'kivo/other-abcde')
    for (const repo of [owner, worker]) repo.write({ 'packages.lock': 'new\n' })
    const sendBack = await watchStashes(worker.path)
    await noticed(user, () => owner.git('stash'))
    owner.git('stash', 'pop')
    expect(await sendBack()).toEqual([])
    expect(worker.read('packages.lock')).toBe('new\n')
    expect(user.git('stash', 'list')).toBe('')
  },
)

test('a stash of the user that a worker unpacks with conflicts is taken out of its worktree again', async () => {
  const user = makeRepo({ 'a.txt': '1\n', 'b.txt': '1\n' })
  const worker = makeWorktree(user)
  worker.commit('Task', { 'a.txt': 'task\n' })
  user.write({ 'a.txt': 'mine\n', 'b.txt': 'mine\n' })
  user.git('stash')
  const sendBack = await watchStashes(worker.path)
  worker.write({ 'new.txt': 'worker\n' })
  expect(() => worker.git('stash', 'pop')).toThrow()
  expect(await sendBack()).toEqual([expect.stringContaining('had unpacked your stash "WIP on main')])
  expect(['a.txt', 'b.txt', 'new.txt'].map(worker.read)).toEqual(['task\n', '1\n', 'worker\n'])
  expect([worker.git('status', '--porcelain'), user.git('show', 'stash:a.txt')]).toEqual(['?? new.txt', 'mine'])
})

test.each(['--detach', 'side'])(
  'a stash that the user makes after "git checkout %s" is not the worker’s',
  async (place) => {
    const user = makeRepo({ 'a.txt': 'a\n' })
    user.git('branch', 'side')
    const worker = makeWorktree(user)
    const sendBack = await watchStashes(worker.path)
    vi.stubEnv('GIT_COMMITTER_DATE', '@1000000000 +0000')
    for (const branch of ['side', '-']) worker.git('checkout', '--quiet', branch)
    vi.unstubAllEnvs()
    user.git('checkout', '--quiet', place)
    user.write({ 'a.txt': 'user\n' })
    user.git('stash')
    user.git('checkout', '--quiet', 'main')
    expect([await sendBack(), worker.read('a.txt')]).toEqual([[], 'a\n'])
    expect(user.git('show', 'stash:a.txt')).toBe('user')
  },
)

test('another task’s worktree may be removed while a worker’s stash is looked for there', async () => {
  const user = makeRepo({ 'a.txt': 'a\n' })
  const [worker, other] = [makeWorktree(user), makeWorktree(user, 'kivo/other-abcde')]
  const sendBack = await watchStashes(worker.path)
  worker.write({ 'a.txt': 'worker\n' })
  await noticed(user, () => worker.git('stash'))
  user.git('stash', 'drop')
  fakeGit(`case "$PWD" in '${other.path}') rm -rf "$PWD";; esac; exec "$GIT" "$@"`)
  expect(await sendBack()).toEqual([])
  expect(other.read('a.txt')).toBeNull()
})

test('a worker that was killed while it stashed has its changes once', async () => {
  const worker = makeWorktree(makeRepo({ 'a.txt': LINES, 'b.txt': 'old\n' }))
  const sendBack = await watchStashes(worker.path)
  worker.write({ 'a.txt': `${LINES}worker\n`, 'b.txt': 'new\n' })
  const branch = worker.git('branch', '--show-current')
  worker.git('stash', 'store', '-m', `WIP on ${branch}: x`, worker.git('stash', 'create'))
  worker.git('checkout', '--', 'b.txt')
  await sendBack()
  expect([worker.read('a.txt'), worker.read('b.txt')]).toEqual([`${LINES}worker\n`, 'new\n'])
  expect(worker.git('stash', 'list')).toBe('')
})

test.each(['first', 'last'])(
  'a worker whose stash another has unpacked has its work again when it ends %s',
  async (when) => {
    const user = makeRepo({ 'a.txt': 'a\n' })
    usersEdit(user)
    user.git('stash', '-u')
    const [owner, other] = [makeWorktree(user, 'kivo/owner-abcde'), makeWorktree(user, 'kivo/other-abcde')]
    const endOwner = await watchStashes(owner.path)
    const taken: string[] = []
    const endOther = await watchStashes(other.path, () => taken)
    owner.write({ 'a.txt': 'owner\n' })
    other.write({ 'b.txt': 'other\n' })
    const stash = (): void => void owner.git('stash')
    if (when === 'first') await noticed(user, stash)
    // It can be taken before anybody notices it.
    else stash()
    taken.push(owner.git('rev-parse', 'refs/stash'))
    other.git('stash', 'pop')
    for (const end of when === 'first' ? [endOwner, endOther] : [endOther, endOwner]) await end()
    expect([owner.read('a.txt'), other.read('a.txt'), other.read('b.txt')]).toEqual(['owner\n', 'a\n', 'other\n'])
    expect(user.git('stash', 'list', '--format=%gs')).toMatch(/^WIP on main: .*$/)
  },
)
