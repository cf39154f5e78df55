import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readGit, runGit, splitNul } from '../../git/run.ts'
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
  const files = await readGit(worktree, ['ls-files', '-z', '--', ':(glob)**/package.json']).catch(() => '')
  const installed = splitNul(files)
    .map(dirname)
    .filter((folder) => existsSync(join(worktree, folder)) && existsSync(join(repoPath, folder, 'node_modules')))
  const loans = await Promise.all(
    (await withIgnoredPackages(worktree, installed)).map((folder) =>
      borrowDependencies(join(worktree, folder), join(repoPath, folder), forMs, () => true),
    ),
  )
  return async () => {
    await Promise.all(loans.filter((loan) => loan !== undefined).map((giveBack) => giveBack()))
  }
}

/** Asks git once for all of them: a large workspace has hundreds. */
async function withIgnoredPackages(worktree: string, folders: readonly string[]): Promise<readonly string[]> {
  if (folders.length === 0) return []
  const packagesOf = (folder: string): string => `${join(folder, 'node_modules')}/`
  const input = folders.map(packagesOf).join('\0')
  const ignored = splitNul((await runGit(worktree, ['check-ignore', '-z', '--stdin'], { input })).stdout)
  return folders.filter((folder) => ignored.includes(packagesOf(folder)))
}
