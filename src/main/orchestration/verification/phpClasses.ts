import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { terminalEnv } from '../../base/env.ts'
import { probe } from '../../base/processes.ts'
import { runGit, splitNul } from '../../git/run.ts'
import { INSTALLED } from '../../git/worktrees/lent/composerPackages.ts'

const LIMIT_MS = 60_000

/**
 * Has Composer note anew in which files a PHP project has its classes and functions. Copied notes are true for the main checkout,
 * and know nothing that a task has added, renamed or moved.
 */
export async function renewAutoloaders(place: string, packageFiles: readonly string[]): Promise<void> {
  const installed = packageFiles
    .filter((file) => basename(file) === 'composer.json')
    .map((file) => join(dirname(file), INSTALLED))
    .filter((file) => existsSync(join(place, file)))
  if (installed.length === 0) return
  // Packages that are committed are the project's own.
  const { stdout } = await runGit(place, ['check-ignore', '-z', '--stdin'], { input: installed.join('\0') })
  for (const file of splitNul(stdout)) {
    const cwd = join(place, file.slice(0, -INSTALLED.length))
    const args = ['dump-autoload', '--no-interaction', '--no-scripts', '--quiet']
    await probe('composer', args, { cwd, env: terminalEnv(), timeoutMs: LIMIT_MS })
  }
}
