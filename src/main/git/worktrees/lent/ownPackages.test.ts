/*
 * Runs a made-up generator in a worktree and checks that its output lands among the worktree's own
 * packages, not among the user's. The same steps run once with a real node_modules folder in the
 * main checkout and once with a link in its place.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder, makeRepo, makeWorktree } from '../../../../../tests/support/repos.ts'
import { guardPackages } from './dependencies.ts'

test.each([false, true])(
  'a worktree gets copies when Prisma generates there (packages behind a link: %s)',
  async (isLink) => {
    const main = makeRepo({ 'package.json': '{}', 'web/package.json': '{}', '.gitignore': 'node_modules\n' })
    main.write({
      'node_modules/prisma/index.js': '#!/bin/sh\necho "$1" > "$(dirname "$0")/../made"',
      'node_modules/.bin/other': '',
      'web/node_modules/lib/index.js': '',
    })
    chmodSync(join(main.path, 'node_modules/prisma/index.js'), 0o755)
    // Relative, so that a copied link leads to the copied package. The script finds its target
    // from $0: node_modules/.bin/prisma gives node_modules/.bin/../made.
    symlinkSync('../prisma/index.js', join(main.path, 'node_modules/.bin/prisma'))
    const packages = join(main.path, 'node_modules')
    if (isLink) {
      const elsewhere = join(makeFolder(), "the user's")
      renameSync(packages, elsewhere)
      symlinkSync(elsewhere, packages)
    }
    const worktree = makeWorktree(main)
    await guardPackages(worktree.path, main.path)
    const run = (command: string): void =>
      void execFileSync('node_modules/.bin/prisma', [command], { cwd: worktree.path })
    for (const command of ['generate', 'generate']) run(command)
    expect(readdirSync(join(worktree.path, 'node_modules')).sort()).toEqual(['.bin', 'made', 'prisma'])
    // The command ran at the root only, yet web has its packages too.
    expect(existsSync(join(worktree.path, 'web/node_modules/lib/index.js'))).toBe(true)
    expect(readdirSync(packages).sort()).toEqual(['.bin', 'prisma'])
  },
)
