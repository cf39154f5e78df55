/*
 * Measures what surrounds a project's checks: running verify commands in a worktree, lending it
 * packages and searching long output for a failure. measured does each action twice and times the
 * second. The actions share one repository and worktree and run in order, so each meets what the
 * one before it left.
 */
import { join } from 'node:path'
import { runVerifyCommands } from '../src/main/orchestration/verification/verification.ts'
import { borrowDependencies } from '../src/main/git/worktrees/lent/dependencies.ts'
import { extractFailureDetails } from '../src/main/commands/outputs/extractors.ts'
import { makeRepo, makeWorktree } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const FILES = 5000
const PACKAGES = 1000

/** What the project's checks cost besides the checks themselves. */
export async function rows(): Promise<readonly BenchRow[]> {
  const numbered = (count: number, path: (index: number) => string): Record<string, string> =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [path(index), `${index}\n`]))
  const repo = makeRepo({ ...numbered(FILES, (index) => `src/${index}.js`), '.gitignore': 'node_modules/\n' })
  // Written after the repository was made, and ignored by git, so the new worktree begins without
  // these packages.
  repo.write(numbered(PACKAGES, (index) => join('node_modules', `package-${index}`, 'index.js')))
  const { path: cwd } = makeWorktree(repo)
  // Returns a function, so the command runs only when measured calls it.
  const run = (command: string) => () => runVerifyCommands({ cwd, commands: [{ command }] })
  // About 40 bytes a line, 2 MB in all, and no line tells of a failure.
  const output = Array.from({ length: 50_000 }, (_, index) => `  step ${index} of the build has gone well`).join('\n')
  return [
    await measured(`Checks of ${FILES} files, a command that does nothing`, run('true')),
    await measured(
      `Checks of ${FILES} files, a command that rewrites them all`,
      run('for f in src/*; do echo x > $f; done'),
    ),
    await measured(`Lending ${PACKAGES} packages to a worktree and taking them back`, async () => {
      const giveBack = await borrowDependencies(cwd, repo.path, 60_000)
      // Without something to give back, only the lending is timed.
      await giveBack?.()
    }),
    await measured('Finding the failure in 2 MB of output', () => extractFailureDetails(output)),
  ]
}

async function measured(name: string, action: () => unknown): Promise<BenchRow> {
  // Not timed, to keep first-use costs out.
  await action()
  const start = performance.now()
  await action()
  return { name, value: Math.round(performance.now() - start), unit: 'ms' }
}
