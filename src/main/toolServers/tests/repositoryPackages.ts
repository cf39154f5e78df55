import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { readGit, runGit, splitNul } from '../../git/run.ts'
import { copyComposerPackages } from './composerPackages.ts'
import { borrowDependencies, type ReturnDependencies } from './dependencies.ts'

/**
 * Lends a worktree what is installed in the main checkout, for each package of the repository: in a workspace some, or with
 * pnpm all, have a "node_modules" of their own.
 */
export async function borrowAllDependencies(
  worktree: string,
  repoPath: string,
  forMs: number,
): Promise<ReturnDependencies> {
  const patterns = ['package.json', 'composer.json'].map((name) => `:(glob)**/${name}`)
  const files = splitNul(await readGit(worktree, ['ls-files', '-z', '--', ...patterns]).catch(() => ''))
  const installed = async (description: string, packages: string): Promise<readonly string[]> => {
    const folders = files.filter((file) => basename(file) === description).map(dirname)
    const present = (folder: string): boolean =>
      existsSync(join(worktree, folder)) && existsSync(join(repoPath, folder, packages))
    return withIgnored(worktree, folders.filter(present), packages)
  }
  for (const folder of await installed('composer.json', 'vendor')) {
    await copyComposerPackages(join(worktree, folder), join(repoPath, folder))
  }
  const loans = await Promise.all(
    (await installed('package.json', 'node_modules')).map((folder) =>
      borrowDependencies(join(worktree, folder), join(repoPath, folder), forMs, () => true),
    ),
  )
  return async () => {
    await Promise.all(loans.filter((loan) => loan !== undefined).map((giveBack) => giveBack()))
  }
}

/** Asks git once for all of them: a large workspace has hundreds. */
async function withIgnored(worktree: string, folders: readonly string[], packages: string): Promise<readonly string[]> {
  if (folders.length === 0) return []
  const packagesOf = (folder: string): string => `${join(folder, packages)}/`
  const input = folders.map(packagesOf).join('\0')
  const ignored = splitNul((await runGit(worktree, ['check-ignore', '-z', '--stdin'], { input })).stdout)
  return folders.filter((folder) => ignored.includes(packagesOf(folder)))
}
