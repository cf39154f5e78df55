/*
 * Each test puts a real worktree on the branch kivo/task, moves it away with git commands as a
 * worker might, then calls returnToBranch and reads the outcome back through git. The returned
 * note and astray flag are checked against the branch's log, the worktree's status and its files.
 * Work that git could overwrite must remain readable from a commit named in the note.
 */
import { expect, test } from 'vitest'
import { makeRepo, makeWorktree } from '../../../tests/support/repos.ts'
import { returnToBranch } from './taskBranch.ts'

const BROUGHT_BACK = 'its work was brought back'
const ASTRAY = 'committed there'

// Columns: title, commands that leave the branch, expected part of the note, newest subject on
// kivo/task afterwards. In the first four rows HEAD stays on the commit "Task", so "Work" builds
// on it and the branch takes it. The last two arrive at develop's commit, which main lacks, so the
// branch stays at "Task".
test.each<[string, readonly (readonly string[])[], string, string]>([
  ['a branch of its own', [['checkout', '-b', 'mine']], BROUGHT_BACK, 'Work'],
  ['no branch', [['checkout', '--detach']], BROUGHT_BACK, 'Work'],
  ['the task’s branch under another name', [['branch', '-m', 'mine']], BROUGHT_BACK, 'Work'],
  [
    'a branch in place of the task’s',
    [
      ['checkout', '-b', 'mine'],
      ['branch', '-D', 'kivo/task'],
    ],
    BROUGHT_BACK,
    'Work',
  ],
  ['a branch with other commits', [['checkout', 'develop']], ASTRAY, 'Task'],
  ['a branch that began elsewhere', [['checkout', '-b', 'mine', 'develop']], ASTRAY, 'Task'],
])('work on %s', async (_place, leave, note, last) => {
  const repo = makeRepo()
  repo.git('checkout', '-b', 'develop')
  repo.commit('Not for this task', { 'develop.txt': 'x\n' })
  repo.git('checkout', 'main')
  const worktree = makeWorktree(repo, 'kivo/task')
  worktree.commit('Task', { 'task.txt': 'x\n' })
  for (const command of leave) worktree.git(...command)
  worktree.commit('Work', { 'work.txt': 'x\n' })
  // Left uncommitted, since the way back must carry such files along in every row.
  worktree.write({ 'more.txt': 'x\n' })

  expect(await returnToBranch(repo.path, worktree.path, 'kivo/task')).toMatchObject({
    note: expect.stringContaining(note) as string,
    astray: note === ASTRAY,
  })
  expect(repo.git('log', '--format=%s', '-1', 'kivo/task')).toBe(last)
  expect(worktree.git('status', '--porcelain', '--branch')).toBe('## kivo/task\n?? more.txt')
})

test('work on a branch from a main that has moved on', async () => {
  const repo = makeRepo()
  const worktree = makeWorktree(repo, 'kivo/task')
  repo.commit('Meanwhile')
  // This moves HEAD from "Initial commit" to "Meanwhile", so the branch was not left in place. The
  // work still counts as the task's, because its starting point is on main and kivo/task is an
  // ancestor of it.
  worktree.git('checkout', '-b', 'mine', 'main')
  worktree.commit('Work', { 'work.txt': 'x\n' })
  expect(await returnToBranch(repo.path, worktree.path, 'kivo/task')).toMatchObject({ astray: false })
  expect(repo.git('log', '--format=%s', 'kivo/task')).toBe('Work\nMeanwhile\nInitial commit')
})

test('a rebase that stopped is aborted, and what its files held can be found again', async () => {
  const repo = makeRepo({ 'a.txt': '1\n' })
  const worktree = makeWorktree(repo, 'kivo/task')
  worktree.commit('Work', { 'a.txt': '2\n' })
  repo.commit('Meanwhile', { 'a.txt': '3\n' })
  expect(() => worktree.git('rebase', 'main')).toThrow()
  // Only a.txt is tracked, so the abort resets it and its text needs a commit; new.txt simply
  // stays in the folder.
  worktree.write({ 'a.txt': 'both\n', 'new.txt': 'x\n' })

  const back = await returnToBranch(repo.path, worktree.path, 'kivo/task')
  expect(back).toMatchObject({
    astray: false,
    note: expect.stringMatching(/^An unfinished rebase was aborted/) as string,
  })
  expect(worktree.git('status', '--porcelain', '--branch')).toBe('## kivo/task\n?? new.txt')
  expect(worktree.read('a.txt')).toBe('2\n')
  const [, kept] = /kept in commit (\w+)/.exec(back?.note ?? '') ?? []
  expect(repo.git('show', `${kept}:a.txt`)).toBe('both')
})

test('a branch that was begun without any commit is left, and its files can be found again', async () => {
  const repo = makeRepo()
  const worktree = makeWorktree(repo, 'kivo/task')
  worktree.commit('Work', { 'work.txt': 'x\n', 'index.html': 'task\n' })
  worktree.git('checkout', '--quiet', '--orphan', 'pages')
  worktree.git('rm', '--quiet', '-rf', '.')
  // Untracked here but tracked on kivo/task, so only a forced checkout gets past it, and that
  // overwrites it.
  worktree.write({ 'index.html': 'page\n' })

  const back = await returnToBranch(repo.path, worktree.path, 'kivo/task')
  expect(worktree.git('status', '--porcelain', '--branch')).toBe('## kivo/task')
  expect([worktree.read('work.txt'), worktree.read('index.html')]).toEqual(['x\n', 'task\n'])
  const [, kept] = /kept in commit (\w+)/.exec(back?.note ?? '') ?? []
  expect(repo.git('show', `${kept}:index.html`)).toBe('page')
})
