import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { allows } from '../../../tests/support/sandbox.ts'
import { projectSandboxProfile } from '../agentGuard/sandboxProfiles.ts'
import { canonicalPath } from '../base/paths.ts'
import { withSandboxTools } from './sandboxTools.ts'

test('sandboxed commands get Apple’s real tools after the user’s own, and a cache for Go that they may write', async () => {
  // Answers only to "--find git"; any other call prints nothing and fails, which would leave PATH
  // without the tools' folder.
  const folder = makeFolder({ xcrun: '#!/bin/sh\n[ "$*" = "--find git" ] && echo /Developer/usr/bin/git\n' })
  chmodSync(join(folder, 'xcrun'), 0o755)
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  const env = await withSandboxTools({ PATH: '/opt/homebrew/bin:/usr/bin:/bin', LANG: 'C' })
  vi.unstubAllEnvs()
  // Apple's folder goes directly before /usr/bin, so Homebrew's programs still win.
  expect(env).toMatchObject({ PATH: '/opt/homebrew/bin:/Developer/usr/bin:/usr/bin:/bin', LANG: 'C' })
  const path = join(canonicalPath(env['GOCACHE']!), 'a')
  expect(allows(projectSandboxProfile(folder), { operation: 'file-write-create', path })).toBe(true)
})
