import { execFileSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeFolder, makeRepo } from '../../../tests/support/repos.ts'
import { stashEntries } from './stash.ts'

test('the last stash may go while the list is read', async () => {
  const repo = makeRepo({ a: '1' })
  repo.write({ a: '2' })
  repo.git('stash')
  expect(await stashEntries(repo.path)).toHaveLength(1)
  // Once git has seen that there is a list, it starts another git to print it.
  const real = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim()
  const folder = makeFolder({ git: `#!/bin/sh\nrm -f '${repo.path}/.git/refs/stash'\nexec '${real}' "$@"\n` })
  chmodSync(join(folder, 'git'), 0o755)
  vi.stubEnv('GIT_EXEC_PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await stashEntries(repo.path)).toEqual([])
})
