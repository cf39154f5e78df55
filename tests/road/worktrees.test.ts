import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { migrate } from '../../src/main/db/migrate.ts'
import { getDb } from '../../src/main/db/open.ts'
import { recoverStaleRuns } from '../../src/main/db/runs.ts'
import {
  createTask,
  getTask,
  savedRequest,
  saveRequest,
  saveWorkNote,
  updateTask,
  workNote,
} from '../../src/main/db/tasks.ts'
import { applyToMain } from '../../src/main/git/landing/landing.ts'
import { addBasePlace } from '../../src/main/git/worktrees/basePlace.ts'
import { removeWorktree } from '../../src/main/git/worktrees/remove.ts'
import { createWorktree } from '../../src/main/git/worktrees/worktrees.ts'
import { settleDiscards, settleLandings, settleWorktrees } from '../../src/main/operations/tasks/changes.ts'
import { noteDiscard } from '../../src/main/orchestration/request.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeRepo, openRepo, type TestRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

const GIT = 'git -c user.name=x -c user.email=x'

/** Its branch "other" contradicts what the tasks here write. */
function makeContradictingRepo(): TestRepo {
  const repo = makeRepo({ 'a.txt': 'one\n' })
  repo.git('checkout', '-q', '-b', 'other')
  repo.commit('Other', { 'a.txt': 'other\n' })
  repo.git('checkout', '-q', 'main')
  return repo
}

const REBASE = `${GIT} rebase other; test -d "$(git rev-parse --git-path rebase-merge)"`

test.each([
  ['a rebase that stopped', REBASE],
  ['its branch renamed', 'git branch -m mine'],
  ['no branch', 'git checkout -q --detach'],
  ['a branch of its own and the task’s deleted', 'git checkout -q -B mine && git branch -q -D "$BRANCH"'],
  ['its .git gone', 'rm .git'],
  ['its .git gone and forgotten', 'rm .git && git -C "$REPO" worktree prune'],
  ['a new repository in place of its own', `rm .git && git init -q && git add -A && ${GIT} commit -qm New`],
  ['its folder gone', 'rm -r "$PWD"'],
  ['a file in place of its folder', 'rm -r "$PWD" && echo x > "$PWD"'],
  ['a link to the main checkout in place of its folder', 'rm -r "$PWD" && ln -s "$REPO" "$PWD"'],
])('a worktree with %s can be worked in again, and discarded', async (_state, misdeed) => {
  const repo = makeContradictingRepo()
  core.agents.play({
    rules: [{ when: { role: 'worker' }, do: [{ run: 'echo task > a.txt; echo more >> b.txt' }] }],
  })
  const { id, worktreePath, branch } = await core.run(repo.path, 'Stray')
  const spoil = (): void => {
    const env = { ...process.env, REPO: repo.path, BRANCH: branch ?? '' }
    execFileSync('sh', ['-c', misdeed], { cwd: worktreePath!, env, stdio: 'pipe' })
  }
  spoil()
  await tasks.start(id)
  expect(await core.settled(id)).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  expect(openRepo(worktreePath!).git('show', `${branch}:b.txt`)).toBe('more\nmore')

  spoil()
  await tasks.discard(id)
  expect(getTask(id)).toMatchObject({ statusText: 'Changes discarded', worktreePath: null, branch: null })
  await vi.waitFor(() => expect(readdirSync(join(repo.path, '.kivo/worktrees'))).toEqual([]), PATIENCE)
  expect(repo.git('branch', '--list', 'kivo/*')).toBe('')
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(1)
})

test('what a quit has left of a removed worktree goes at the next start', async () => {
  const repo = makeRepo()
  repo.write({ '.kivo/worktrees/.removed-task/node_modules/x.js': '', '.kivo/worktrees/other/x.js': '' })
  core.project(repo.path, { repos: ['.'] })
  await settleWorktrees([])
  await vi.waitFor(() => expect(readdirSync(join(repo.path, '.kivo/worktrees'))).toEqual(['other']), PATIENCE)
})

test('a task begins where its user was when they started it, also when they go on elsewhere at once', async () => {
  const repo = makeRepo({ 'a.txt': 'main\n' })
  repo.git('checkout', '-q', '-b', 'stable')
  repo.commit('Stable', { 'a.txt': 'stable\n' })
  repo.git('checkout', '-q', 'main')
  core.agents.play({
    rules: [
      { when: { role: 'title' }, do: [{ until: join(repo.path, '.git/titled') }] },
      { when: { role: 'worker' }, do: [{ run: 'cat a.txt > b.txt' }] },
    ],
  })
  const project = core.project(repo.path)
  const { id } = await tasks.create({ projectId: project.id, title: '', description: 'Copy it' })
  const { startedAt } = await tasks.start(id)
  // Git notes such moves by the second.
  await vi.waitUntil(() => Date.now() - startedAt > 1000, PATIENCE)
  repo.git('checkout', '-q', 'stable')
  repo.write({ '.git/titled': '' })
  await core.settled(id)
  expect((await tasks.diffSummary(id)).files.map(({ path }) => path)).toEqual(['b.txt'])
  repo.git('checkout', '-q', 'main')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(repo.read('b.txt')).toBe('main\n')
})

test('a worker may ask in the middle of a rebase, and goes on from its commits', async () => {
  const repo = makeContradictingRepo()
  const begin = `echo task > a.txt && ${GIT} commit -qam Mine; ${REBASE}`
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ run: begin }], reply: '<needs_input>Ours or theirs?</needs_input>' },
    ],
  })
  const { id, statusText } = await core.run(repo.path, 'Rebase')
  expect(statusText).toBe('Ours or theirs?')
  expect(core.timeline(id)[1]?.notes.join()).toContain('An unfinished rebase was aborted')
  await tasks.requestChanges(id, 'Ours')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(repo.read('a.txt')).toBe('task\n')
})

test('commits that a worker leaves outside the task are not taken for its result', async () => {
  const repo = makeContradictingRepo()
  const begin = `git checkout -q other && echo x > x && git add x && ${GIT} commit -qm Stray`
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, do: [{ run: begin }] }] })
  const { id, runState, statusText } = await core.run(repo.path, 'Elsewhere')
  expect(runState).toBe('failed')
  expect(statusText).toMatch(/^The worker had left the task's branch for other and committed there\./)
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
})

test.each(['pop', 'drop', 'clear'])('a worker that stashes nothing and says "%s" takes nothing', async (then) => {
  const repo = makeRepo({ 'a.txt': 'one\n' })
  repo.write({ 'a.txt': 'half done\n' })
  repo.git('stash')
  const run = `echo x > b.txt; git stash; git stash ${then}`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  const { id } = await core.run(repo.path, 'Look')
  expect((await tasks.diffSummary(id)).files.map(({ path }) => path)).toEqual(['b.txt'])
  expect(repo.git('stash', 'list', '--format=%gs')).toMatch(/^WIP on main: /)
  const notes = core.timeline(id).find(({ role }) => role === 'worker')?.notes
  expect(notes?.[0]).toMatch(/^The worker had taken your stash "WIP on main: /)
})

test('what a worker has stashed is in its worktree again when it is stopped, and when another takes over', async () => {
  const repo = makeRepo({ 'a.txt': 'one\n' })
  const begin = { run: 'echo two > a.txt; git stash; touch "$(git rev-parse --git-common-dir)/stashed"' }
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, do: [begin, { hang: true }] }] })
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Stop', description: 'Do it.' })
  await tasks.start(id)
  await expect.poll(() => repo.read('.git/stashed')).toBe('')
  await tasks.cancel(id)
  const { worktreePath } = await core.settled(id)
  expect([openRepo(worktreePath!).read('a.txt'), repo.git('stash', 'list')]).toEqual(['two\n', ''])

  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, do: [begin], end: 'quota' }] })
  const taken = await core.run(repo.path, 'Take over')
  expect((await tasks.diffSummary(taken.id)).files.map(({ path }) => path)).toEqual(['a.txt', 'stand-in.txt'])
})

test('agents hear of a repository inside the user’s own, and no file lands in it', async () => {
  const repo = makeRepo()
  makeEmptyRepo(join(repo.path, 'shop')).commit('Template', { 'src/app.css': 'a' })
  core.agents.play({
    rules: [{ when: { role: 'worker' }, do: [{ write: { path: 'shop/src/wishlist.js', text: '1' } }] }],
  })
  const { id } = await core.run(repo.path, 'Wishes')
  for (const { args } of core.played(repo.path).filter(({ tool }) => tool === 'claude')) {
    expect(args.join(' ')).toContain('projects of their own: shop.')
  }
  expect(await tasks.apply(id)).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^The task brings files into shop, which is a git repository of its own/) as string,
  })
  expect(repo.git('status', '--porcelain')).toBe('?? shop/')
})

test('a locked index is told before any agent works, and the file to delete first', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id, worktreePath } = await core.run(repo.path, 'Locked')
  const lock = openRepo(worktreePath!).git('rev-parse', '--absolute-git-dir') + '/index.lock'
  execFileSync('touch', [lock])
  const before = core.played(repo.path).length
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toMatch(
    /^A git command that was broken off has left a lock behind\. Delete it and start the task again: /,
  )
  expect(core.played(repo.path)).toHaveLength(before)
  rmSync(lock)
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  expect(existsSync(lock)).toBe(false)
})

test('a discard that was cut short is finished at the next start, and a folder deleted by hand is none', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const [cut, kept] = [await core.run(repo.path, 'Cut'), await core.run(repo.path, 'Kept')]
  for (const { worktreePath } of [cut, kept]) rmSync(worktreePath!, { recursive: true })
  noteDiscard(cut.id, true)
  await settleDiscards()
  expect(getTask(cut.id)).toMatchObject({ statusText: 'Changes discarded', worktreePath: null })
  expect(getTask(kept.id).worktreePath).toBe(kept.worktreePath)
  expect(repo.git('branch', '--list', 'kivo/*')).toContain(kept.branch)
  expect(repo.git('branch', '--list', 'kivo/*')).not.toContain(cut.branch)
})

test('a task whose repository is gone keeps its status at the next start', async () => {
  const project = core.project(join(makeRepo().path, 'gone'))
  const { id } = createTask({ projectId: project.id, title: 'Paint', description: 'Do it.' })
  updateTask(id, { repo: '.', worktreePath: join(project.path, '.kivo/worktrees', id), statusText: 'Looks good' })
  await settleLandings()
  expect(getTask(id).statusText).toBe('Looks good')
})

test.each(['apply', 'start'] as const)('a task that landed unrecorded is done at the next %s', async (next) => {
  const repo = makeRepo()
  core.agents.play({})
  const { id, title, worktreePath, branch } = await core.run(repo.path, 'Full')
  const work = { repo: repo.path, worktree: worktreePath!, branch: branch! }
  const landed = await applyToMain({ ...work, title, taskId: id, strategy: 'squash' })
  await removeWorktree(repo.path, worktreePath, branch, true)
  const before = core.played(repo.path).length
  expect(await tasks[next](id)).toMatchObject(next === 'apply' ? landed : { runState: 'idle' })
  expect(getTask(id)).toMatchObject({ column: 'done', worktreePath: null })
  expect(core.played(repo.path)).toHaveLength(before)
})

test('worktrees that a killed core was making go with their card, which may have another title by then', async () => {
  const repo = makeRepo()
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Paint', description: 'Do it.' })
  updateTask(id, { repo: '.', runState: 'running' })
  await createWorktree(repo.path, id, 'Paint')
  await addBasePlace(repo.path, id, 'HEAD')
  // The next start is killed before it comes to that.
  recoverStaleRuns()
  await settleWorktrees(recoverStaleRuns())
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(2)

  await tasks.update(id, { title: 'Oil' })
  await tasks.start(id)
  expect(await core.settled(id)).toMatchObject({ runState: 'waiting' })
  await tasks.remove(id)
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(1)
  expect(repo.git('branch', '--format=%(refname:short)')).toBe('main')
})

test.each(['this', 'an earlier'])(
  'what checks were writing when %s version was killed is no part of the task',
  async (version) => {
    const repo = makeRepo({ 'a.txt': 'a\n' })
    const settings = { verifyCommands: { '.': 'echo formatted > a.txt; echo x > report' } }
    const { id } = createTask({
      projectId: core.project(repo.path, settings).id,
      title: 'Paint',
      description: 'Do it.',
    })
    await tasks.start(id)
    await core.when(id, ({ statusText }) => statusText?.startsWith('Verifying · ') ?? false)
    const note = workNote(id)
    const worktree = openRepo((await core.settled(id)).worktreePath!)
    expect(worktree.git('status', '--porcelain')).toBe('')

    if (version === 'this') saveWorkNote(id, note)
    else saveRequest(id, { ...(savedRequest(id) as object), checking: true })
    migrate(getDb())
    worktree.write({ 'a.txt': 'formatted\n', report: 'x\n' })
    // Also for a card that was moved elsewhere while they ended.
    await settleWorktrees([])
    expect(worktree.git('status', '--porcelain')).toBe('')
    const [, kept] = /the worktree is as it was .* kept in commit (\w+)/.exec(JSON.stringify(core.timeline(id)))!
    expect(worktree.git('show', `${kept}:report`)).toBe('x')

    // The user's own work in the worktree is none of theirs.
    worktree.write({ 'a.txt': 'mine\n' })
    await settleWorktrees([id])
    expect(worktree.read('a.txt')).toBe('mine\n')
  },
)
