import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeEmptyRepo, makeHome } from '../../../tests/support/repos.ts'
import { guardedGitEnv } from './gitEnvironment.ts'

test('git runs no command out of files that look like a repository', () => {
  const home = makeHome()
  const repo = join(home, 'repo')
  makeEmptyRepo(repo)
  const bare = join(repo, 'sub/bare')
  for (const folder of ['objects', 'refs']) mkdirSync(join(bare, folder), { recursive: true })
  const ran = join(home, 'ran')
  writeFileSync(join(bare, 'HEAD'), 'ref: refs/heads/main\n')
  writeFileSync(
    join(bare, 'config'),
    `[core]\n  repositoryformatversion = 0\n  bare = false\n  worktree = ..\n  fsmonitor = "touch ${ran}; false"\n`,
  )
  const status = (folder: string, env: object): number | null =>
    spawnSync('git', ['-C', folder, 'status'], { env: { ...process.env, ...env } }).status

  expect(status(bare, guardedGitEnv())).not.toBe(0)
  expect(existsSync(ran)).toBe(false)
  expect(status(repo, guardedGitEnv({ GIT_CONFIG_PARAMETERS: "'color.ui=never'" }))).toBe(0)
  status(bare, {})
  expect(existsSync(ran)).toBe(true)
})
