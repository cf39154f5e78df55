/*
 * These checks cover the folders that get write protection, the wrapping of a command by platform,
 * and the rewording of the sandbox's launch error.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { makeFolder, makeRepo } from '../../../tests/support/repos.ts'
import { inReadOnlySandbox, missingProgramText, readOnlySandboxPaths } from './readOnlySandbox.ts'

it('protects a linked worktree together with the git folders it belongs to', () => {
  const repo = makeRepo()
  const worktree = join(makeFolder(), 'tree')
  repo.git('worktree', 'add', '--quiet', worktree)
  const git = join(repo.path, '.git')
  expect(readOnlySandboxPaths(worktree)).toEqual([worktree, join(git, 'worktrees', 'tree'), git])
  // A plain repository keeps its git folder inside the working folder, so one path covers both.
  expect(readOnlySandboxPaths(repo.path)).toEqual([repo.path])
})

it('wraps a tool on macOS only, and reports a missing one as a plain start does', () => {
  const tool = { command: 'agy', args: ['-p'] }
  // Passing the platform lets both branches run on whatever system hosts the tests.
  expect(inReadOnlySandbox(tool, '/a "b"', 'linux')).toEqual(tool)
  expect(inReadOnlySandbox(tool, '/a "b"', 'darwin')).toEqual({
    command: 'sandbox-exec',
    args: ['-p', '(version 1)\n(allow default)\n(deny file-write* (subpath "/a \\"b\\""))', 'agy', '-p'],
  })
  const stderr = "sandbox-exec: execvp() of 'agy' failed: No such file or directory"
  expect(missingProgramText('agy', stderr)).toBe('Failed to start agy: spawn agy ENOENT')
  // The program's name is part of the match, so another program's failure yields nothing.
  expect(missingProgramText('cursor-agent', stderr)).toBeUndefined()
})
