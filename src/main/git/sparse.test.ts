import { expect, test } from 'vitest'
import { makeFolder, makeRepo, openRepo } from '../../../tests/support/repos.ts'
import { applyToMain } from './landing/landing.ts'
import { mergeMainIntoWorktree } from './landing/mergeMain.ts'
import { discard, stage } from './repoActions.ts'
import { diffSummary } from './taskDiff.ts'
import { commitAll } from './commitAll.ts'
import { createWorktree } from './worktrees/worktrees.ts'

test('what is written outside the folders of a sparse checkout counts like everything else', async () => {
  process.env['KIVO_USER_DATA'] = makeFolder()
  const repo = makeRepo({ 'in/a': '1\n', 'out/b': '1\n', 'out/c': '1\n', 'out/d': '1\n' })
  repo.git('sparse-checkout', 'set', '--cone', 'in')
  const { path: worktree, branch } = await createWorktree(repo.path, 'abcdefghij', 'Work')
  const task = openRepo(worktree)

  task.write({ 'in/a': '2\n', 'out/b': 'task\n', 'out/c': 'task\n', 'new/e': '1\n' })
  const { files } = await diffSummary(repo.path, worktree)
  expect(files.map(({ path }) => path)).toEqual(['in/a', 'new/e', 'out/b', 'out/c'])
  expect(await commitAll(worktree, 'Work')).toBe(true)
  expect(task.git('status', '--porcelain')).toBe('')

  repo.write({ 'out/b': 'main\n' })
  await stage(repo.path, 'all')
  repo.git('rm', '--quiet', '--sparse', '--cached', 'out/c')
  repo.git('commit', '--quiet', '-m', 'Main')
  expect(await mergeMainIntoWorktree(repo.path, worktree)).toEqual(['out/b', 'out/c'])
  expect(task.read('out/b')).toMatch(/^<<<<<<< [^]*main/m)
  expect(task.read('out/c')).toBe('task\n')
  task.write({ 'out/b': 'both\n' })
  await expect(commitAll(worktree, 'Merge')).rejects.toMatchObject({ files: ['out/c'] })
  task.git('add', '--sparse', 'out/c')
  expect(await commitAll(worktree, 'Merge')).toBe(true)

  const options = { repo: repo.path, worktree, branch, title: 'Work', taskId: 'abcdefghij' }
  expect(await applyToMain({ ...options, strategy: 'squash' })).toMatchObject({ ok: true })
  expect(repo.git('ls-tree', '-r', '--name-only', 'HEAD').split('\n')).toEqual([
    'in/a',
    'new/e',
    'out/b',
    'out/c',
    'out/d',
  ])
  expect(repo.git('show', 'HEAD:out/b')).toBe('both')

  repo.write({ 'far/f': '1\n' })
  await stage(repo.path, ['far/f'])
  expect(await discard(repo.path, ['far/f'])).toMatchObject({ ok: true })
  expect(repo.git('status', '--porcelain')).toBe('')
})
